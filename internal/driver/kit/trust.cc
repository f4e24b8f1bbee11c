#include "internal/driver/kit/trust.h"

namespace tarnwel::driver {

tls::Trust PinnedOrSaved(tls::Pin& pin, std::function<std::string()> saved) {
    auto trust = pin.Trust();
    trust.Check = [isPinned = std::move(trust.Check),
                   saved = std::move(saved)](const std::vector<Bytes>& chain) {
        auto checked = isPinned(chain);
        if (checked || !saved) return checked;
        const auto newer = saved();
        if (!newer.empty() && tls::Pin(newer).Trust().Check(chain)) return Result<void>();
        return checked;
    };
    return trust;
}

}  // namespace tarnwel::driver
