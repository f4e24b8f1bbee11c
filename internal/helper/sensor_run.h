#pragma once

#include <deque>
#include <optional>
#include <vector>

#include "base/clock.h"
#include "internal/helper/state.h"
#include "platform/zone/zone.h"

namespace tarnwel::helper {

// What a made-up sensor has found out since its settings last changed. Spans of time are taken from
// the monotonic clock; the wall clock says only when a day begins.
class sensorRun {
public:
    std::optional<double> Figure;  // unless it is unknown
    bool Yes = false;              // against the threshold

    // `values` are those of the settings' sources, in their order.
    void Evaluate(const Sensor& settings, const std::vector<std::optional<double>>& values,
                  const Moment& now, const zone::Zone& zone);

private:
    struct sample {  // 60,000 of them in a week
        MonoTime At;
        double Value;
    };

    void change(const Sensor& settings, std::optional<double> mean, MonoTime now);
    void onToday(const Sensor& settings, bool on, const Moment& now, const zone::Zone& zone);
    void stayed(const Sensor& settings, std::optional<double> mean, MonoTime now);

    std::deque<sample> samples;  // for a change, oldest first
    // For the time on today.
    WallTime today;                    // its midnight
    std::optional<MonoTime> counting;  // since then
    Duration on{};
    std::optional<MonoTime> onSince;  // or since the last evaluation, if it was on then
    // For how long a value has stayed below or above the threshold.
    std::optional<MonoTime> since;
};

}  // namespace tarnwel::helper
