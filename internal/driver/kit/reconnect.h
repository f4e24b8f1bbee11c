#pragma once

#include <functional>

#include "base/backoff.h"
#include "base/context.h"
#include "base/result.h"

namespace tarnwel::driver {

// Keeps a connection open until the context ends. `session` connects, serves, and returns why it
// ended; `failed` gets that error and the pause before the next session. The end of the context is
// not reported. A session that works may Reset the pauses.
void Reconnect(const Context& context, const Backoff::Rule& rule,
               const std::function<void(const Error& why, Duration pause)>& failed,
               const std::function<Error(Backoff& pauses)>& session);

}  // namespace tarnwel::driver
