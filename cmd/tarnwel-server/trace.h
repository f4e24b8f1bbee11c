#pragma once

#include "base/log.h"
#include "matter/transport/node.h"

namespace tarnwel {

// Logs one Matter message in one line: who, in which exchange, and what it looks like, without any
// text, and without anything that tells where the home is.
void trace(const Logf& logf, const transport::TraceEvent& event);

}  // namespace tarnwel
