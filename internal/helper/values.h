#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "internal/helper/numbers.h"
#include "internal/helper/source.h"
#include "internal/helper/weather.h"

namespace tarnwel::helper {

// The values for comparisons and made-up sensors. The values change without notice. So all
// followers are updated together: every ten seconds, and at once when a setting changes.
class values {
public:
    values(core& shared, numbers& numbers, weather& weather);

    void SetHome(HomeValue home);
    void Held() const TARNWEL_THREAD(assert_capability(shared.mutex)) {}  // see kind::Held

    // The source's value, if known.
    std::optional<double> Of(const alternatives& from, const Moment& now) const
        REQUIRES(shared.mutex);

    using Update = std::function<void(const Moment& now, change& after)>;
    void Follow(Update update);  // call it before the first tick; `update` runs with the mutex held
    void Tick(const Moment& now, change& after) REQUIRES(shared.mutex);
    bool NeedsTicks() const;
    void UpdateAll(const Moment& now, change& after) REQUIRES(shared.mutex);

private:
    std::optional<Reading> read(const source& from, const Moment& now) const REQUIRES(shared.mutex);

    core& shared;
    numbers& numberKind;
    weather& weatherKind;
    HomeValue home GUARDED_BY(shared.mutex);
    std::vector<Update> followers;
    std::optional<MonoTime> updated GUARDED_BY(shared.mutex);
};

}  // namespace tarnwel::helper
