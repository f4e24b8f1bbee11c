#pragma once

#include <functional>

#include "base/context.h"
#include "base/result.h"
#include "base/wait.h"

namespace tarnwel::driver {

// Receives the results of a device's polls: health::Entry::Reporter, or a test.
using Report = std::function<void(const Result<void>&)>;

// Polls a device for its state.
class Poller {
public:
    // `settle` is the pause between a wake-up and its poll.
    Poller(Clock& clock, Duration period, Duration settle = {});

    // Polls at once, then every period and after every wake-up, until the context ends. Passes the
    // results to `report`, if there is one, except for a poll that the end interrupted.
    void Run(const Context& context, const Report& report,
             const std::function<Result<void>(const Context&)>& poll);

    // Requests an extra poll; the rhythm stays. Any thread may call it.
    void Wake() { ticker.Wake(); }

private:
    const Duration period;
    const Duration settle;
    Ticker ticker;
};

}  // namespace tarnwel::driver
