#pragma once

#include <string>

#include "base/console.h"
#include "internal/drivers/reolink/dial.h"

namespace tarnwel::reolink {

// Runs a live view for 10 s like Home's, with the sharper picture (see relay.h). Writes its H.264
// to the file and prints all failures and a summary.
Result<void> ProbeSharper(const Context& context, const Dialer& dial, const std::string& file,
                          Console& console);

}  // namespace tarnwel::reolink
