#pragma once

#include <string>
#include <vector>

#include "base/result.h"

namespace tarnwel {

// The server's way to say that it wants to start again.
inline constexpr ErrorKind errRestart{"restart"};

// Goes on as a fresh program in the same process, also when its file was replaced meanwhile.
// `arguments` begin with the program's name. Returns only when it failed.
Error reexec(const std::vector<std::string>& arguments);

// The arguments of a restart, which never resets again.
std::vector<std::string> restartArgs(const std::vector<std::string>& arguments);

// Has crashes reported to "crash.log" too.
Result<void> crashLog(const std::string& stateFolder);

}  // namespace tarnwel
