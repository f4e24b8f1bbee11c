#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/context.h"
#include "base/options.h"
#include "internal/driver/table.h"

namespace tarnwel {

// Does the one-off job that the first words name, and tells how it ended. Nothing when they name
// none: then they are the server's options.
std::optional<Result<void>> subcommand(const Context& context, const driver::Table& drivers,
                                       const std::vector<std::string>& words, Console& console);

std::vector<std::string_view> ownWords();  // which no driver may take
std::vector<std::string_view> subcommands(const driver::Table& drivers);  // with the drivers'

Options::Print printer(Console& console);

// It is the caller's own, even the superuser's in another user's folder.
Result<void> makeStateFolder(const std::string& stateFolder);

// For whatever makes or writes a file that snapshots hold, while the server isn't running: between
// a restore's beginning and its end that would be lost, or block the next start.
Result<void> checkNoRestore(const std::string& stateFolder);

}  // namespace tarnwel
