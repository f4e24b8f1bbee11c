#include "internal/helper/sensor_run.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace tarnwel::helper {
namespace {

enum function : int64_t { Off, Average, Lowest, Highest, Rising, Falling, OnToday, Below, Above };

using hours = std::chrono::duration<double, std::ratio<3600>>;

// The minimum between two samples. New settings evaluate all sensors, which must not fill the
// history faster.
constexpr Duration samplesApart = std::chrono::seconds(10);

Duration span(const Sensor& settings) { return std::chrono::minutes(settings.Minutes); }

double threshold(const Sensor& settings) { return static_cast<double>(settings.Threshold) / 100; }

// Nothing unless all values are known and their sum is finite.
std::optional<double> meanOf(const std::vector<std::optional<double>>& values) {
    double sum = 0;
    for (const auto& value : values) {
        if (!value) return std::nullopt;
        sum += *value;
    }
    if (!std::isfinite(sum)) return std::nullopt;
    return sum / static_cast<double>(values.size());
}

// A change is known when half of its time has passed.
Duration longestUnknown(const Sensor& settings) {
    constexpr Duration usual = std::chrono::hours(2);
    const bool isChange = settings.Function == Rising || settings.Function == Falling;
    return isChange ? std::max(usual, span(settings) / 2 + samplesApart) : usual;
}

}  // namespace

onToday::onToday(const Sensor& saved)
    : earlier(std::chrono::seconds(saved.On)), earlierDay(saved.Day.value_or(WallTime())) {}

void onToday::Keep(Sensor& to) const {
    to.On = std::chrono::floor<std::chrono::seconds>(on + earlier).count();
    to.Day.reset();
    if (to.On > 0) to.Day = earlier > Duration() ? earlierDay : today;
}

Duration onToday::Count(bool isOn, const Moment& now, const zone::Zone& zone) {
    Duration more = onSince ? now.Mono - *onSince : Duration(0);
    const WallTime midnight = zone.Midnight(now.Wall);
    const Duration sinceMidnight = now.Wall - midnight;
    if (!counting) counting = now.Mono;
    // A different midnight is a new day. But if less time than since midnight was counted, somebody
    // has only set the clock, and everything counted can be today's.
    if (std::exchange(today, midnight) != midnight && now.Mono - *counting > sinceMidnight) {
        counting = now.Mono - sinceMidnight;
        on = Duration(0);
        more = std::min(more, sinceMidnight);
    }
    on += more;
    onSince = isOn ? std::optional(now.Mono) : std::nullopt;
    // It is still the day before the restart, even if the clock is behind. That ends after a day.
    sameDay.Update(midnight > earlierDay, now.Mono);
    if (!sameDay.Stands()) earlier = {};
    return on + earlier;
}

sensorRun::sensorRun(const Sensor& saved)
    : Yes(saved.Yes), last(longestUnknown(saved)), timeOn(saved) {}

void sensorRun::Keep(Sensor& to) const {
    to.Yes = Yes;
    timeOn.Keep(to);
}

void sensorRun::Evaluate(const Sensor& settings, const std::vector<std::optional<double>>& values,
                         const Moment& now, const zone::Zone& zone) {
    last.Update(false, now.Mono);
    const bool before = Yes && last.Stands();
    Figure.reset();
    Yes = false;
    if (!values.empty()) judge(settings, values, before, now, zone);
    last.Update(Figure.has_value(), now.Mono);
    if (last.Stands()) Yes = before;
}

// `before` is the answer from before the restart, until there is a figure.
void sensorRun::judge(const Sensor& settings, const std::vector<std::optional<double>>& values,
                      bool before, const Moment& now, const zone::Zone& zone) {
    const auto mean = meanOf(values);
    switch (settings.Function) {
        case Average: Figure = mean; break;
        case Lowest:
            if (mean) Figure = *std::min_element(values.begin(), values.end());
            break;
        case Highest:
            if (mean) Figure = *std::max_element(values.begin(), values.end());
            break;
        case Rising:
        case Falling: return change(settings, mean, now.Mono);
        case OnToday: {
            const Duration on = timeOn.Count(values.front().value_or(0) != 0, now, zone);
            Figure = hours(on).count();
            Yes = on >= span(settings);
            return;
        }
        case Below:
        case Above: return stayed(settings, mean, before, now.Mono);
        default: return;
    }
    Yes = Figure && *Figure > threshold(settings);
}

// The change per hour between the oldest and the newest sample of the time span.
void sensorRun::change(const Sensor& settings, std::optional<double> mean, MonoTime now) {
    const Duration max = span(settings);
    if (!mean || max <= Duration(0)) {
        samples.clear();
        return;
    }
    if (samples.empty() || now - samples.back().At >= samplesApart) samples.push_back({now, *mean});
    while (now - samples.front().At > max) samples.pop_front();
    const Duration age = now - samples.front().At;
    if (age < max / 2) return;
    Figure = (*mean - samples.front().Value) / hours(age).count();
    const double wanted = threshold(settings);
    Yes = settings.Function == Rising ? *Figure >= wanted : -*Figure >= wanted;
}

void sensorRun::stayed(const Sensor& settings, std::optional<double> mean, bool before,
                       MonoTime now) {
    Figure = mean;
    const double limit = threshold(settings);
    const bool holds = mean && (settings.Function == Below ? *mean < limit : *mean > limit);
    if (!holds) {
        since.reset();
        return;
    }
    if (!since) since = before ? now - span(settings) : now;
    Yes = now - *since >= span(settings);
}

}  // namespace tarnwel::helper
