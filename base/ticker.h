#pragma once

#include "base/wait.h"

namespace tarnwel {

// The pace of a loop that works every so often, and at once when it is woken:
//
//     do {
//         poll(context);
//     } while (ticker.Wait(context));
//
// Ticks keep their rhythm however long the work takes. All that were missed count as one.
class Ticker {
public:
    enum class Reason : uint8_t { Tick, Woken };

    // The first tick comes after one period, which must be above zero.
    Ticker(Clock& clock, Duration period);

    // For the loop's thread alone.
    Result<Reason> Wait(const Context& context);
    void Reset(Duration newPeriod);  // the next tick comes that long from now

    // Ends the wait in progress, or else the next one. Any thread may call it.
    void Wake() { woken.Set(); }

private:
    Clock& clock;
    Duration period;
    MonoTime next;
    Signal woken;
};

}  // namespace tarnwel
