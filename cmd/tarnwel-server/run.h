#pragma once

#include <string>
#include <vector>

#include "base/console.h"
#include "base/context.h"

namespace tarnwel {

// What the program does with its arguments: a one-off job, the pairing code, or to serve the home.
Result<void> run(const Context& root, const std::vector<std::string>& arguments, Console& console);

}  // namespace tarnwel
