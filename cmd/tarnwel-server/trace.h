#pragma once

#include "base/log.h"
#include "matter/transport/node.h"

namespace tarnwel {

// Logs one Matter message in one line: the peer, the exchange and the message's shape. The line has
// no texts and never shows the home's location.
void trace(const Logf& logf, const transport::TraceEvent& event);

}  // namespace tarnwel
