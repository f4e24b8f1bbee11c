#include "internal/driver/kit/saved_tv.h"

#include "base/text.h"
#include "internal/driver/kit/host.h"

namespace tarnwel::driver::tv {

std::string DoubtMAC(std::string_view typed, std::string_view ip, std::string_view reported) {
    const auto mac = net::MAC(typed);
    const auto seen = NeighborMAC(ip);
    const std::string other(seen.empty() ? reported : seen);
    if (other.empty() || mac == seen || mac == reported) return "";
    return Format(
        "The TV's MAC address seems to be {}, not {}. If Home can't turn the TV on, add it again "
        "with that one.",
        other, mac);
}

}  // namespace tarnwel::driver::tv
