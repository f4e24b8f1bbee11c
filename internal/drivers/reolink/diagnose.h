#pragma once

#include <string>
#include <string_view>

#include "internal/drivers/reolink/sessions.h"

namespace tarnwel::reolink {

// Watches a stream for `time`, takes a picture, and returns a line about both. Fails only if the
// first sign-in fails. `trace`, if set, logs the stream's messages.
Result<std::string> Watch(const Context& context, const Dialer& dial, std::string_view stream,
                          Duration time, const Logf& trace = {});

}  // namespace tarnwel::reolink
