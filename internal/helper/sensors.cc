/*
 * Turns the home's values into made-up sensors, each with a temperature and a contact. The
 * constructor offers the settings, restores a run for each sensor from its saved record and
 * registers update with the shared values. From then on update evaluates the runs, writes their
 * progress back to the records and passes figure and answer on to the clusters. A written setting
 * goes through apply, which starts that sensor's run afresh. Runs and records are guarded by the
 * shared mutex.
 */
#include "internal/helper/sensors.h"

#include <algorithm>
#include <cmath>

namespace tarnwel::helper {
namespace {

// The numbers follow from the order, 0x1F to 0x23, and controllers address the settings by them. A
// new entry in the middle would shift those after it.
enum Attribute : uint32_t { Sources = 0x1F, Function, Threshold, Minutes, Figure };

// In hundredths, so a million in the units of the figure.
constexpr int64_t max = 100'000'000;
constexpr int64_t savedEvery = 600;  // seconds of "on today"

}  // namespace

sensors::sensors(core& shared, values& values)
    : recordKind(shared, {.Name = "Sensor",
                          .Plural = "Made-up sensors",
                          .Count = &Counts::Sensors,
                          .Endpoint = 1102,
                          .Step = 2,
                          .Parts = {{"value", 0, "temperature"}, {"yes", 1, "contact", "open"}},
                          .AnyInteger = true}),
      from(values) {
    offer({
        member("sources", Sources, &Sensor::Sources, {.Type = "sources", .MaxBytes = 600}),
        member("function", Function, &Sensor::Function, {.Type = "uint", .Max = 8}),
        member("threshold", Threshold, &Sensor::Threshold,
               {.Type = "int", .Min = -max, .Max = max, .Scale = 100}),
        member("minutes", Minutes, &Sensor::Minutes, {.Type = "uint", .Max = 10080, .Unit = "min"}),
        setting("reading", Figure, {.Type = "int", .Min = -max, .Max = max, .Scale = 100},
                [this](int n) { return figure(n); }),
    });
    // Both vectors are filled in the order of the sensor numbers, which start at 1, so that of()
    // finds the same sensor in each.
    for (int n = 1; n <= Count(); n++) {
        const auto saved = copyOf(n);
        runs.emplace_back(saved);
        all.push_back({std::make_shared<cluster::TemperatureMeasurement>(),
                       std::make_shared<cluster::BooleanState>(!saved.Yes)});
    }
    from.Follow([this](const Moment& now, change& after)
                    REQUIRES(this->shared.mutex) { update(now, after); });
}

Result<void> sensors::Add(const AddEndpoint& add, const Moment&) {
    for (int n = 1; n <= Count(); n++) {
        const auto& own = of(all, n);
        TRY(addFirst(add, n, temperatureSensor, {own.Value}));
        TRY(addPart(add, n, 1, contactSensor, {own.No}));
    }
    return {};
}

Sensor sensors::current(int sensor) const { return recordOf(shared.state.Sensors, sensor); }

// The sources are parsed before anything changes, so a bad text leaves the sensor as it was. Keep
// then overwrites the progress that came along in the new record with that of the empty run.
Result<void> sensors::apply(int sensor, const Sensor& next, change& after) {
    TRY(parseSources(next.Sources));
    of(runs, sensor) = {};
    auto& record = shared.state.Sensors[sensor];
    record = next;
    of(runs, sensor).Keep(record);
    after.Save();
    from.Held();
    from.UpdateAll(shared.clock.Now(), after);
    announce(after, sensor, {Sources, Function, Threshold, Minutes, Figure});
    return {};
}

void sensors::update(const Moment& now, change& after) {
    from.Held();
    for (int n = 1; n <= Count(); n++) {
        // This is a copy, and it still has the old answer and time after Keep has changed the
        // record below.
        const auto settings = current(n);
        std::vector<std::optional<double>> values;
        // Sources that can't be parsed leave the list empty, and the figure is then unknown.
        if (const auto sources = parseSources(settings.Sources)) {
            for (const auto& source : *sources) values.push_back(from.Of(source, now));
        }
        auto& run = of(runs, n);
        run.Evaluate(settings, values, now, shared.config.Location);
        // A lookup with find doesn't create a record, so a sensor without one is evaluated but not
        // saved.
        if (const auto record = shared.state.Sensors.find(n);
            record != shared.state.Sensors.end()) {
            run.Keep(record->second);
            // The time on today grows constantly, so it is saved only when it enters another ten
            // minutes: 599 / 600 is 0 and 600 / 600 is 1.
            const bool changed = record->second.Yes != settings.Yes ||
                                 record->second.On / savedEvery != settings.On / savedEvery;
            if (changed) after.Save();
        }
        const auto& own = of(all, n);
        // The first function reads the run under the mutex, and the second gets only its result
        // and a shared pointer, so it can set the cluster without the mutex.
        after.Show([this, n]() REQUIRES(shared.mutex) { return of(runs, n).Figure; },
                   [value = own.Value](std::optional<double> figure) {
                       value->SetCelsius(figure.value_or(std::nan("")));
                   });
        after.Show([this, n]() REQUIRES(shared.mutex) { return of(runs, n).Yes; },
                   [no = own.No](bool yes) { no->Set(!yes); });
    }
}

settingValue sensors::figure(int sensor) const {
    const MutexLock lock(shared.mutex);
    const auto& figure = of(runs, sensor).Figure;
    if (!figure) return {};
    // Clamping comes before rounding, as llround has no defined result for a number beyond its
    // range. A figure of 2.5e9 becomes 100000000.
    return std::llround(std::clamp<double>(*figure * 100, -max, max));
}

}  // namespace tarnwel::helper
