#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "base/context.h"
#include "base/log.h"
#include "base/result.h"
#include "platform/zone/zone.h"

// This package adapts a sprinkler controller's own schedule to the weather. These are the
// interfaces that it needs from a controller.
namespace tarnwel::irrigation {

inline constexpr ErrorKind ErrZoneBusy{
    "rainbird: a zone is running or queued; schedule work waits for the next check"};

// A write and its undo both failed. The controller may have no start time now.
inline constexpr ErrorKind ErrHalfWritten{"rainbird: the schedule is half written"};

inline constexpr int MaxMinutes = 90;

// Starts are minutes after midnight.
constexpr bool IsMorningStart(int64_t minute) { return minute >= 0 && minute <= 9 * 60; }
constexpr bool IsEveningStartOrNone(int64_t minute) {
    return minute == 0 || (minute >= 19 * 60 && minute <= 21 * 60);
}

struct Program {
    uint8_t Days = 0;  // a bit for each weekday, in the controller's order
    int Minutes = 0;   // for each of the zones 1 and 2
    int Start = 0;
    int Evening = 0;  // a second start; 0 is none
};

// Without `apply` an operation only logs what it would do. All changes are read back.
class Schedule {
public:
    virtual ~Schedule() = default;

    // Before its very first change it saves the original schedule to the file `backup`.
    virtual Result<void> Configure(const Context& context, const Program& program,
                                   const std::string& backup, bool apply, const Logf& logf) = 0;
    virtual Result<int> RainDelay(const Context& context) = 0;  // in days
    virtual Result<void> SetRainDelay(const Context& context, int days) = 0;
    virtual Result<void> SyncClock(const Context& context, WallTime time, const zone::Zone& zone,
                                   bool apply, const Logf& logf) = 0;
};

class Target {
public:
    using Work = std::function<Result<void>(Schedule&)>;

    virtual ~Target() = default;

    // Runs the work while no zone waters and none can start. Fails with ErrZoneBusy if one is
    // active or queued.
    virtual Result<void> Maintain(const Context& context, const Work& work) = 0;
};

}  // namespace tarnwel::irrigation
