#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/console.h"
#include "base/context.h"

namespace tarnwel {

// Runs the program with its arguments: a one-off job, the pairing code, or the server.
Result<void> run(const Context& root, const std::vector<std::string>& arguments, Console& console);

std::vector<std::string_view> ownWords();  // the subcommands, whose names no driver may use

}  // namespace tarnwel
