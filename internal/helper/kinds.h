#pragma once

#include <vector>

#include "internal/helper/alerts.h"
#include "internal/helper/buttons.h"
#include "internal/helper/compares.h"
#include "internal/helper/counters.h"
#include "internal/helper/date_ranges.h"
#include "internal/helper/modes.h"
#include "internal/helper/numbers.h"
#include "internal/helper/sensors.h"
#include "internal/helper/timers.h"
#include "internal/helper/values.h"
#include "internal/helper/weather.h"

namespace tarnwel::helper {

// All kinds of accessories. A kind that needs another one gets it in its constructor.
struct kinds {
    explicit kinds(core& shared)
        : Timers(shared),
          Alerts(shared),
          DateRanges(shared),
          Numbers(shared),
          Modes(shared),
          Counters(shared),
          Started(shared),
          Hooks(shared),
          Weather(shared),
          Values(shared, Numbers, Weather),
          Compares(shared, Values),
          Sensors(shared, Values) {}

    timers Timers;
    alerts Alerts;
    dateRanges DateRanges;
    numbers Numbers;
    modes Modes;
    counters Counters;
    started Started;
    hooks Hooks;
    weather Weather;
    values Values;
    compares Compares;
    sensors Sensors;

    // The order on the node, of the ticks and in the manifest.
    const std::vector<kind*> All = {&Timers,  &Alerts, &DateRanges, &Numbers,  &Modes,  &Counters,
                                    &Started, &Hooks,  &Weather,    &Compares, &Sensors};
};

}  // namespace tarnwel::helper
