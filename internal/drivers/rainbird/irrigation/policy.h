#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "internal/cards/form.h"
#include "platform/zone/zone.h"

namespace tarnwel::irrigation {

inline constexpr int MaxMinutes = 90;

// Starts are minutes after midnight.
constexpr bool IsMorningStart(int64_t minute) { return minute >= 0 && minute <= 9 * 60; }
constexpr bool IsEveningStartOrNone(int64_t minute) {
    return minute == 0 || (minute >= 19 * 60 && minute <= 21 * 60);
}

inline constexpr std::string_view FileName = "irrigation.json";

// The content of that file. Amounts of water are in millimetres; ET0 is the reference
// evapotranspiration: what a lawn loses to the air.
struct Policy {
    std::string Serial;    // the controller's; empty if there is only one
    std::string TimeZone;  // for the controller's clock and the month; empty means the program's
    bool DryRun = false;
    bool ExtraShoulderDay = false;  // three days a week instead of two
    double Latitude = 0;
    double Longitude = 0;
    double RainMM = 0;                 // this much rain in the next 24 hours sets a rain delay
    double RainProbability = 0;        // in percent; an hour's rain counts from this chance up
    double BaselineWeeklyMinutes = 0;  // for each zone, at ReferenceDailyET0
    double ReferenceDailyET0 = 0;
    double MinWeeklyMinutes = 0;
    double MaxWeeklyMinutes = 0;
    int StartMinute = 0;
    int EveningStartMinute = 0;  // 0 is none

    Result<void> Validate() const;
};

// A valid policy with its controller and time zone.
struct Plan {
    irrigation::Policy Policy;
    std::string Serial;
    zone::Zone Zone;
    std::string Backup;  // path of the file with the controller's original schedule
};

// Reads the policy from the bridge folder; nullopt if there is no file. `timeZone` is the
// program's; empty means the system's. `serials` are those of the running controllers.
Result<std::optional<Plan>> Load(const std::string& folder, const std::string& timeZone,
                                 const std::vector<std::string>& serials);

cards::ConfigFile File();  // for the page's editor

}  // namespace tarnwel::irrigation
