#pragma once

#include <string>
#include <vector>

#include "base/console.h"
#include "base/context.h"

namespace tarnwel {

// Runs the program with its arguments: a one-off job, the pairing code, or the server.
Result<void> run(const Context& root, const std::vector<std::string>& arguments, Console& console);

}  // namespace tarnwel
