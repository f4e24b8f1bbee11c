/*
 * Names privileges and decides whether one includes another.
 */
#include "matter/dm/access.h"

#include "base/text.h"

namespace tarnwel::dm {

std::string String(Privilege privilege) {
    switch (privilege) {
        case Privilege::None: break;
        case Privilege::View: return "View";
        case Privilege::ProxyView: return "ProxyView";
        case Privilege::Operate: return "Operate";
        case Privilege::Manage: return "Manage";
        case Privilege::Administer: return "Administer";
    }
    return Format("Privilege({})", static_cast<uint8_t>(privilege));
}

bool Grants(Privilege held, Privilege needed) {
    // Needing None means that nobody may, so even Administer fails. A held value above Administer
    // is no privilege at all and grants nothing, although it compares as greater.
    if (needed == Privilege::None || held > Privilege::Administer) return false;
    if (needed == Privilege::ProxyView) return held == needed || held == Privilege::Administer;
    return needed <= held;
}

}  // namespace tarnwel::dm
