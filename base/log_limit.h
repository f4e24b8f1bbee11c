#pragma once

#include "base/clock.h"
#include "base/log.h"

namespace tarnwel {

// For lines that strangers on the network can cause: hands on 20 in a minute, and says when it
// leaves out the rest. `clock` must outlive the result.
Logf LimitLog(Clock& clock, Logf logf);

}  // namespace tarnwel
