#pragma once

#include <string>

#include "base/console.h"
#include "internal/drivers/reolink/dial.h"

namespace tarnwel::reolink {

// Runs a live view for 10 s as Home would get it, with the sharper picture (see relay.h). Writes
// its H.264 into the file, and prints what went wrong on the way and how much came.
Result<void> ProbeSharper(const Context& context, const Dialer& dial, const std::string& file,
                          Console& console);

}  // namespace tarnwel::reolink
