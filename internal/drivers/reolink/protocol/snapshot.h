#pragma once

#include "internal/drivers/reolink/protocol/conn.h"

namespace tarnwel::reolink::protocol {

// Return a JPEG picture of the main stream and of the sub stream, within three times the
// connection's Timeout.
Result<Bytes> Snapshot(const Context& context, Conn& conn);
Result<Bytes> SmallSnapshot(const Context& context, Conn& conn);

}  // namespace tarnwel::reolink::protocol
