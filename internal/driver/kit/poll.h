#pragma once

#include <functional>

#include "base/context.h"
#include "base/result.h"
#include "base/ticker.h"

namespace tarnwel::driver {

// Where the outcomes of a device's polls go: health::Driver::Reporter, or a test.
using Report = std::function<void(const Result<void>&)>;

// The loop of a device that must be asked for its state.
class Poller {
public:
    // `settle` is the time that the device gets between a wake-up and the poll.
    Poller(Clock& clock, Duration period, Duration settle = {});

    // Polls at once, then every period and after every wake-up, until the context ends. Outcomes go
    // to `report`, if there is one, but not that of a poll which the end has cut short.
    void Run(const Context& context, const Report& report,
             const std::function<Result<void>(const Context&)>& poll);

    // Asks for a poll out of turn; the rhythm stays. Any thread may call it.
    void Wake() { ticker.Wake(); }

private:
    const Duration period;
    const Duration settle;
    Ticker ticker;
};

}  // namespace tarnwel::driver
