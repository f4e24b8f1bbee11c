#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/clock.h"
#include "platform/zone/zone.h"

// Times, durations and amounts as the pages show them.
namespace tarnwel::ui::look {

std::string Dur(int64_t seconds);                   // "2m0s"; "not set" below 1
std::string Left(WallTime deadline, WallTime now);  // "2m0s left", "due now"
std::string Since(WallTime time, WallTime now);     // "just now", "5 min ago", "1.5 h ago"
std::string Uptime(Duration time);                  // "3d 4h"
std::string Day(int monthAndDay);                   // 1224 is "24 Dec"; "not set" for no date

std::string_view MonthName(int month);      // 1 is "Jan"
std::string_view WeekdayName(int weekday);  // 0 is "Sun"

std::string HourText(WallTime time, const zone::Zone& zone);   // "14:05"
std::string ClockText(WallTime time, const zone::Zone& zone);  // "24 Dec 14:05:09"
std::string FullText(WallTime time, const zone::Zone& zone);   // "Thu 24 Dec 2026 14:05:09"
// "today 14:05", "yesterday 14:05", "Thu 14:05", "24 Dec 14:05", "24 Dec 2025 14:05"
std::string WhenSaid(WallTime time, WallTime now, const zone::Zone& zone);

int Percent(int64_t part, int64_t whole);                   // 0 to 100, rounded down
std::string Counted(int64_t count, std::string_view noun);  // "1 device", "2 devices"

}  // namespace tarnwel::ui::look
