#pragma once

#include <memory>
#include <optional>

#include "base/wait.h"
#include "internal/helper/forecast.h"
#include "internal/helper/kind.h"
#include "internal/helper/last_answer.h"
#include "internal/helper/source.h"
#include "matter/cluster/sensors.h"

namespace tarnwel::helper {

// The weather outside: the temperature, and two contacts, which open before rain and before a night
// with frost. A forecast is valid for two hours.
class weather final : public recordKind<Weather> {
public:
    explicit weather(core& shared);
    Result<void> Add(const AddEndpoint& add, const Moment& start) override;
    void Show(Snapshot& to, const Moment& now) REQUIRES(shared.mutex) override;

    // Fetches forecasts until the context ends: every half hour, and after a change of the
    // settings. After a failure it tries again in a minute, and then with growing pauses.
    void Run(const Context& context, http::Client& client);

    std::optional<Reading> Temperature(const Moment& now) const REQUIRES(shared.mutex);
    // Updates the endpoints.
    void Report(const Moment& now, change& after) REQUIRES(shared.mutex);

private:
    Weather current(int accessory) const REQUIRES(shared.mutex) override;
    Result<void> apply(int accessory, const Weather& next, change& after)
        REQUIRES(shared.mutex) override;
    Result<void> fetch(const Context& context, http::Client& client);
    setting place(const char* role, uint32_t attribute, int64_t Weather::*which, int64_t max);
    Outlook outlook() const REQUIRES(shared.mutex);
    const forecast* fresh(const Moment& now) const REQUIRES(shared.mutex);

    const std::shared_ptr<cluster::TemperatureMeasurement> temperature;
    const std::shared_ptr<cluster::BooleanState> dry;
    const std::shared_ptr<cluster::BooleanState> frostless;
    Signal changed;
    std::optional<forecast> last GUARDED_BY(shared.mutex);
    lastAnswer lastOutlook GUARDED_BY(shared.mutex);
};

}  // namespace tarnwel::helper
