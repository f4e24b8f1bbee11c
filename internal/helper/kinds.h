#pragma once

#include <vector>

#include "internal/helper/alerts.h"
#include "internal/helper/date_ranges.h"
#include "internal/helper/timers.h"

namespace tarnwel::helper {

// All kinds of accessories. A kind that asks another one gets it in its constructor.
struct kinds {
    explicit kinds(core& shared) : Timers(shared), Alerts(shared), DateRanges(shared) {}

    timers Timers;
    alerts Alerts;
    dateRanges DateRanges;

    // In the order in which they come on the node, tick and stand in the manifest.
    const std::vector<kind*> All = {&Timers, &Alerts, &DateRanges};
};

}  // namespace tarnwel::helper
