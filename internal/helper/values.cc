/*
 * Finds the current reading among several sources and has the followers recompute from it. Of lets
 * freshest choose among what read returns for each source, and UpdateAll runs the followers in the
 * order they were added. The constructor adds the weather's report first, so later followers find
 * its outlook already updated.
 */
#include "internal/helper/values.h"

namespace tarnwel::helper {

using namespace std::chrono_literals;

values::values(core& shared, numbers& numbers, weather& weather)
    : shared(shared), numberKind(numbers), weatherKind(weather) {
    Follow([this](const Moment& now, change& after) {
        weatherKind.Held();
        weatherKind.Report(now, after);
    });
}

void values::SetHome(HomeValue value) {
    const MutexLock lock(shared.mutex);
    home = std::move(value);
}

std::optional<double> values::Of(const alternatives& from, const Moment& now) const {
    return freshest(from, [&](const source& one) REQUIRES(shared.mutex) { return read(one, now); });
}

std::optional<Reading> values::read(const source& from, const Moment& now) const {
    numberKind.Held();
    weatherKind.Held();
    std::optional<Reading> reading;
    switch (from.From) {
        case source::Kind::Number:
            reading = numberKind.Value(from.Number);
            if (reading) reading->Value /= from.Divisor;
            break;
        case source::Kind::Weather: reading = weatherKind.Temperature(now); break;
        case source::Kind::Home:
            if (home) reading = home(from.Accessory, from.Control);
            // A reading of exactly two hours still counts. The weather's readings expire in
            // weather::fresh instead.
            if (reading && now.Mono - reading->At > 2h) reading.reset();
            break;
    }
    return reading;
}

void values::Follow(Update update) { followers.push_back(std::move(update)); }

void values::Tick(const Moment& now, change& after) {
    // With no earlier update the tick runs one at once. UpdateAll also sets `updated`, so a call
    // between ticks starts the ten seconds anew.
    if (!updated || now.Mono - *updated >= 10s) UpdateAll(now, after);
}

bool values::NeedsTicks() const {
    const Counts& counts = shared.config.Counts;
    return counts.Weather > 0 || counts.Compares > 0 || counts.Sensors > 0;
}

void values::UpdateAll(const Moment& now, change& after) {
    updated = now.Mono;
    for (const auto& update : followers) update(now, after);
}

}  // namespace tarnwel::helper
