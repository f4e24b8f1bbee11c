#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "internal/helper/numbers.h"
#include "internal/helper/source.h"
#include "internal/helper/weather.h"

namespace tarnwel::helper {

// The values that comparisons and made-up sensors reckon with. They change without telling: so
// whoever depends on them is brought up to date every ten seconds, and at once when its settings
// change, always together with all others.
class values {
public:
    values(core& shared, numbers& numbers, weather& weather);

    void SetHome(HomeValue home);
    void Held() const TARNWEL_THREAD(assert_capability(shared.mutex)) {}  // see kind::Held

    // The source's value, if anybody knows it.
    std::optional<double> Of(const alternatives& from, const Moment& now) const
        REQUIRES(shared.mutex);

    using Update = std::function<void(const Moment& now, change& after)>;
    void Follow(Update update);  // before the first tick; called with the mutex held
    void Tick(const Moment& now, change& after) REQUIRES(shared.mutex);
    bool NeedsTicks() const;
    void UpdateAll(const Moment& now, change& after) REQUIRES(shared.mutex);

private:
    std::optional<Reading> read(const source& from, const Moment& now) const REQUIRES(shared.mutex);
    void followClock(const Moment& now) REQUIRES(shared.mutex);

    core& shared;
    numbers& numberKind;
    weather& weatherKind;
    HomeValue home GUARDED_BY(shared.mutex);
    std::vector<Update> followers;
    std::optional<Moment> updated GUARDED_BY(shared.mutex);
    // When the clock was last set forward, by the time that it showed, and how far. Readings from
    // before bear dates that are too old by that.
    WallTime clockSet GUARDED_BY(shared.mutex);
    Duration behind GUARDED_BY(shared.mutex){};
};

}  // namespace tarnwel::helper
