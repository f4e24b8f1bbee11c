#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "internal/cards/form.h"
#include "platform/zone/zone.h"

namespace tarnwel::irrigation {

inline constexpr std::string_view FileName = "irrigation.json";

// The content of that file. Amounts of water are in millimetres; ET0 is the reference
// evapotranspiration: what a lawn loses to the air.
struct Policy {
    std::string Serial;    // of the controller; empty: the only one
    std::string TimeZone;  // of its clock and of the month; empty: the program's
    bool DryRun = false;
    bool ExtraShoulderDay = false;  // three days a week in the months that have two
    double Latitude = 0;
    double Longitude = 0;
    double RainMM = 0;                 // in the next 24 hours, for a rain delay
    double RainProbability = 0;        // percent from which an hour's rain counts
    double BaselineWeeklyMinutes = 0;  // for each zone, at the reference
    double ReferenceDailyET0 = 0;
    double MinWeeklyMinutes = 0;
    double MaxWeeklyMinutes = 0;
    int StartMinute = 0;
    int EveningStartMinute = 0;  // 0 is none

    Result<void> Validate() const;
};

// A valid policy, bound to a controller and a time zone.
struct Plan {
    irrigation::Policy Policy;
    std::string Serial;
    zone::Zone Zone;
    std::string Backup;  // the file that keeps the schedule as it was first found
};

// From the bridge folder; nothing when there is no file. `timeZone` is the program's, or empty for
// the system's; `serials` are those of the controllers that run.
Result<std::optional<Plan>> Load(const std::string& folder, const std::string& timeZone,
                                 const std::vector<std::string>& serials);

cards::ConfigFile File();  // for the page's editor

}  // namespace tarnwel::irrigation
