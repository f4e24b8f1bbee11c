#pragma once

#include "base/clock.h"
#include "base/log.h"

namespace tarnwel {

// Limits lines that strangers on the network can cause: passes on 20 a minute, and logs that it
// leaves out the rest. `clock` must outlive the result.
Logf LimitLog(Clock& clock, Logf logf);

// Passes on one line an hour: for a fault that lasts and shows again and again.
Logf LogHourly(Clock& clock, Logf logf);

}  // namespace tarnwel
