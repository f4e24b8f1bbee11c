#include "internal/driver/kit/trust.h"

namespace tarnwel::driver {

tls::Trust PinnedOrSaved(tls::Pin& pin, std::function<std::string()> saved) {
    auto trust = pin.Trust();
    trust.Check = [isPinned = std::move(trust.Check),
                   saved = std::move(saved)](const std::vector<Bytes>& chain) {
        const auto checked = isPinned(chain);
        const auto newer = checked || !saved ? "" : saved();
        return newer.empty() ? checked : tls::Pin(newer).Trust().Check(chain);
    };
    return trust;
}

}  // namespace tarnwel::driver
