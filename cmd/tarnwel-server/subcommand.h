#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/context.h"
#include "base/options.h"

namespace tarnwel {

// Does the one-off job that the first words name, and tells how it ended. Nothing when they name
// none: then they are the server's options.
std::optional<Result<void>> subcommand(const Context& context,
                                       const std::vector<std::string>& words,
                                       const Options::Print& print);

// For whatever makes or writes a file that snapshots hold, while the server isn't running: between a
// restore's beginning and its end that would be lost, or block the next start.
Result<void> checkNoRestore(const std::string& stateFolder);

}  // namespace tarnwel
