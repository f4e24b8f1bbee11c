#pragma once

#include <functional>

#include "base/backoff.h"
#include "base/context.h"
#include "base/result.h"

namespace tarnwel::driver {

// Keeps up a connection until the context ends. `session` connects, serves, and returns why it is
// over; that goes to `failed`, with the pause after which the next one begins. The end of the
// context is not reported. A session whose peer has proved to be well may Reset the pauses.
void Reconnect(const Context& context, const Backoff::Rule& rule,
               const std::function<void(const Error& why, Duration pause)>& failed,
               const std::function<Error(Backoff& pauses)>& session);

}  // namespace tarnwel::driver
