#pragma once

#include <functional>
#include <memory>
#include <string>

#include "internal/drivers/ring/live/call.h"

namespace tarnwel::ring {

using Dialer = std::function<Result<std::unique_ptr<Call>>(const Context&)>;

// Opens a live view with up to three calls: Ring ends a call if a sleeping camera doesn't join in
// time, and the next call often works. The first is dialled on the caller's thread. `name` is the
// camera's.
Result<std::unique_ptr<hapcam::Stream>> Watch(const Context& context, Dialer dial, std::string name,
                                              Logf logf);

}  // namespace tarnwel::ring
