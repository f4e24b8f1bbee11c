#pragma once

#include <functional>

#include "base/context.h"
#include "base/result.h"
#include "base/ticker.h"

namespace tarnwel::driver {

// Where the outcomes of a device's polls go: health::Entry::Reporter, or a test.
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

// Counts a device's failed polls in a row. One lost answer says little; the third takes it down.
class Misses {
public:
    enum class Change : uint8_t { None, Down, Back };

    Change Count(bool answered);

    bool Down() const { return missed >= maxMissed; }
    // What StatusFault shows. It also stands until the first answer, since the values beside it are
    // made up till then.
    bool Fault() const { return !heard || Down(); }

private:
    static constexpr int maxMissed = 3;

    int missed = 0;
    bool heard = false;
};

}  // namespace tarnwel::driver
