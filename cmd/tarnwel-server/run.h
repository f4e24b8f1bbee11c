#pragma once

#include <string>
#include <vector>

#include "base/context.h"
#include "base/options.h"

namespace tarnwel {

// What the program does with its arguments: a one-off job, the pairing code, or to serve the home.
// `print` writes to standard output.
Result<void> run(const Context& root, const std::vector<std::string>& arguments,
                 const Options::Print& print);

}  // namespace tarnwel
