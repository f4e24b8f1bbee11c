#pragma once

#include <functional>

#include "base/backoff.h"
#include "base/context.h"
#include "base/outage.h"
#include "base/result.h"

namespace tarnwel::driver {

// Keeps a connection open until the context ends. `session` connects, serves, and returns why it
// ended; `failed` gets that error before the pause. The end of the context is not reported. A
// session that works may Reset the pauses. If somebody else notes the other side's outages, they
// end the pauses, too.
void Reconnect(const Context& context, const Backoff::Rule& rule,
               const std::function<void(const Error& why)>& failed,
               const std::function<Error(Backoff& pauses)>& session, Outage* outage = nullptr);

}  // namespace tarnwel::driver
