#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/context.h"
#include "base/options.h"
#include "internal/driver/table.h"

namespace tarnwel {

// Runs the one-off job that the first words name, and gives its result. Empty when they name none:
// then they are the server's options.
std::optional<Result<void>> subcommand(const Context& context, const driver::Table& drivers,
                                       const std::vector<std::string>& words, Console& console);

std::vector<std::string_view> ownWords();                                 // no driver may use these
std::vector<std::string_view> subcommands(const driver::Table& drivers);  // includes the drivers'

Options::Print printer(Console& console);

// The folder belongs to the caller, even if the superuser makes it in another user's folder.
Result<void> makeStateFolder(const std::string& stateFolder);

// Call this before writing a file that snapshots contain, while the server isn't running. During an
// unfinished restore such a file would be lost, or would block the next start.
Result<void> checkNoRestore(const std::string& stateFolder);

}  // namespace tarnwel
