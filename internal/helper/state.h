#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/clock.h"
#include "internal/helper/counts.h"
#include "platform/json/record.h"

// The helper's state: the accessories' settings and what they are doing.
namespace tarnwel::helper {

struct Timer {
    int64_t Seconds = 0;
    int64_t Random = 0;  // each run gets up to this many extra seconds
    bool Repeat = false;
    std::string Label;
    std::optional<WallTime> Deadline;  // while it runs
    std::optional<WallTime> Started;   // start of the current or last run
    std::optional<WallTime> Ended;     // end of the last run
    bool Stopped = false;              // the last run was stopped early
};

struct Alert {
    std::string Message;
    std::optional<WallTime> Fired;
};

// Days as month times 100 plus day; 0: not set.
struct Dates {
    int64_t From = 0;
    int64_t Until = 0;
    bool InRange = false;  // at the last check
    // When InRange or the days last changed. A clock that shows an earlier time is behind.
    std::optional<WallTime> Since;
};

// A light whose brightness is a number between two bounds.
struct Number {
    int64_t Level = 1;  // from 1 to 254
    bool On = false;
    int64_t Min = 0;  // the number at level 1
    int64_t Max = 100;
    std::string Unit;
    std::optional<WallTime> OffAt;    // if a controller turned it on for a while
    std::optional<WallTime> FadeEnd;  // while a controller fades it
    int64_t FadeTo = 0;               // the latest fade's last level; 0: off
    int64_t FadeSeconds = 0;          // its whole time

    bool operator==(const Number&) const = default;
};

struct Mode {
    int64_t Current = 0;  // from 1 to 8; 0: none
    std::vector<std::string> Names;
    std::optional<WallTime> OffAt;  // if a controller chose it for a while
};

struct Counter {
    int64_t Target = 3;
    int64_t Window = 600;  // seconds for which a press counts; 0: until a reset
};

struct Hook {
    std::string Token;
    std::optional<WallTime> Called;
};

struct Weather {
    int64_t Latitude = 0;  // in ten-thousandths of a degree, like Longitude
    int64_t Longitude = 0;
    bool Set = false;       // a location was given
    int64_t RainHours = 0;  // 0 means 3
    int64_t Frost = 0;      // in hundredths of a degree Celsius

    bool operator==(const Weather&) const = default;
};

// What the last forecast said.
struct Outlook {
    bool RainSoon = false;
    bool Frost = false;

    bool operator==(const Outlook&) const = default;
};

// Whether A is above or below B plus Offset. Offset and Margin are in hundredths.
struct Compare {
    std::string A;
    std::string B;
    int64_t Op = 0;  // 0 off, 1 above, 2 below
    int64_t Offset = 0;
    int64_t Margin = 0;
    bool Holds = false;  // the last answer

    bool operator==(const Compare&) const = default;
};

struct Sensor {
    std::string Sources;
    int64_t Function = 0;   // 0 off
    int64_t Threshold = 0;  // in hundredths
    int64_t Minutes = 0;
    bool Yes = false;  // the last answer
    int64_t On = 0;    // for OnToday: the seconds, and the midnight before them
    std::optional<WallTime> Day;
};

// What lasts over a restart, by accessory number, from 1. A missing entry counts as a new record.
// Entries beyond the current counts are kept.
struct State {
    std::map<int, Timer> Timers;
    std::map<int, Alert> Alerts;
    std::map<int, helper::Dates> Dates;
    std::map<int, Number> Numbers;
    std::map<int, Mode> Modes;
    std::map<int, Counter> Counters;
    std::map<int, Hook> Hooks;
    std::optional<helper::Weather> Weather;
    std::optional<helper::Outlook> Outlook;
    std::map<int, Compare> Compares;
    std::map<int, Sensor> Sensors;
};

// A running timer.
struct Running {
    int Timer = 0;
    std::string Label;
    int64_t Seconds = 0;  // the length of the whole run
    int64_t Left = 0;
    WallTime Deadline;
    // The same on the monotonic clock, unless the run began before a restart. Setting the wall
    // clock changes Deadline, but not this.
    std::optional<MonoTime> Due;

    // The length of a progress bar.
    int64_t Total() const { return Left > Seconds ? Left : Seconds; }
    int64_t Done() const { return Total() - Left; }
};

// The helper's public state: it has no tokens and no location.
struct Snapshot {
    helper::State State;
    helper::Counts Counts;
    std::vector<helper::Running> Running;  // the first to end comes first
    std::vector<int> Showing;              // alerts
    std::map<int, bool> InRange;           // date ranges
};

void Describe(json::Fields& fields, Dates& dates);
void Describe(json::Fields& fields, State& state);
void Describe(json::Fields& fields, Snapshot& snapshot);

}  // namespace tarnwel::helper
