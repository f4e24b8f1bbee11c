#pragma once

#include <chrono>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/clock.h"
#include "base/result.h"

namespace tarnwel::zone {

inline constexpr ErrorKind ErrUnknown{"unknown time zone"};

// A date and a time as a calendar and a clock show them.
struct Civil {
    int Year = 1970;
    int Month = 1;  // from 1
    int Day = 1;
    int Hour = 0;
    int Minute = 0;
    int Second = 0;
    int Nanosecond = 0;

    int Weekday() const;  // 0 is Sunday
    auto operator<=>(const Civil&) const = default;
};

// The zones that people choose from, "Europe/Berlin", sorted; none without the system's database.
std::vector<std::string> Names();

// A time zone with all its clock changes. Cheap to copy; any thread may use it.
class Zone {
public:
    Zone();  // UTC

    // Loads a zone by its name in the system's time-zone database, in any letter case:
    // "America/Los_Angeles", "UTC". A name can't lead to a file outside the database.
    static Result<Zone> Load(std::string_view name);
    // The system's own zone; UTC when it has none.
    static Zone Local();

    const std::string& Name() const;  // in the database's spelling; "Local" if that isn't known

    Civil At(WallTime time) const;
    std::chrono::seconds OffsetAt(WallTime time) const;  // east of UTC
    std::string AbbreviationAt(WallTime time) const;     // "PST"

    // The moment when the clocks show this. Parts out of range carry over: day 32, hour -1. If a
    // time comes twice, returns the first. A skipped time counts on from before the change (2:30
    // becomes 3:30), so 0:00 is always the first moment of the day.
    WallTime When(const Civil& civil) const;
    WallTime Midnight(WallTime time) const;  // when that time's day began

private:
    struct rules;
    explicit Zone(std::shared_ptr<const rules> rules);

    std::shared_ptr<const rules> own;
};

}  // namespace tarnwel::zone
