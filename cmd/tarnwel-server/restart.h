#pragma once

#include <string>
#include <vector>

#include "base/result.h"

namespace tarnwel {

// The server fails with this error to start again.
inline constexpr ErrorKind errRestart{"restart"};
// A signal has ended it.
inline constexpr ErrorKind errStopped{"stopped"};

// Starts the program again in the same process, from its current file. `arguments` begin with the
// program's name. Returns only after a failure.
Error reexec(const std::vector<std::string>& arguments);

// The arguments for a restart, without -reset.
std::vector<std::string> restartArgs(const std::vector<std::string>& arguments);

// Also reports crashes to "crash.log".
Result<void> crashLog(const std::string& stateFolder);

}  // namespace tarnwel
