#pragma once

#include <deque>
#include <optional>
#include <vector>

#include "base/clock.h"
#include "internal/helper/last_answer.h"
#include "internal/helper/state.h"
#include "platform/zone/zone.h"

namespace tarnwel::helper {

// How long a source has been on today. A restart of the program doesn't change that.
class onToday {
public:
    onToday() = default;
    explicit onToday(const Sensor& saved);

    void Keep(Sensor& to) const;  // stores what the constructor needs after the next restart

    // Gives the time until now. A source that was on counts as on until the next call. A new day
    // starts at its midnight.
    Duration Count(bool isOn, const Moment& now, const zone::Zone& zone);

private:
    WallTime today;                    // its midnight
    std::optional<MonoTime> counting;  // the start of counting
    Duration on{};
    std::optional<MonoTime> onSince;  // or since the last call, if it was on then
    Duration earlier{};               // the time on before the restart
    WallTime earlierDay;              // the midnight before that
    lastAnswer sameDay{std::chrono::hours(24)};
};

// The results of a made-up sensor since its settings last changed. Time spans come from the
// monotonic clock; the wall clock only says when a day begins.
class sensorRun {
public:
    sensorRun() = default;
    explicit sensorRun(const Sensor& saved);  // continues after a restart of the program

    std::optional<double> Figure;  // empty if unknown
    bool Yes = false;              // compared with the threshold

    void Keep(Sensor& to) const;  // stores what the constructor needs after the next restart

    // `values` belong to the sources in the settings, in the same order.
    void Evaluate(const Sensor& settings, const std::vector<std::optional<double>>& values,
                  const Moment& now, const zone::Zone& zone);

private:
    struct sample {  // up to 60,000 in a week
        MonoTime At;
        double Value;
    };

    void judge(const Sensor& settings, const std::vector<std::optional<double>>& values,
               bool before, const Moment& now, const zone::Zone& zone);
    void change(const Sensor& settings, std::optional<double> mean, MonoTime now);
    void stayed(const Sensor& settings, std::optional<double> mean, bool before, MonoTime now);

    lastAnswer last;
    std::deque<sample> samples;  // for Rising and Falling, oldest first
    onToday timeOn;
    // For Below and Above: since when the value has been beyond the threshold.
    std::optional<MonoTime> since;
};

}  // namespace tarnwel::helper
