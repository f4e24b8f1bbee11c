#pragma once

#include <cstddef>
#include <functional>

namespace tarnwel::kit {

enum class Ending { Killed, Succeeded, Failed };

// Runs `work` in a child process and kills it right before its `call`-th system call, from 1, that
// changes the disk: writes, renames, removes, flushes. Returns how it ended; after the last such
// call nothing is killed. So a loop over all calls shows the state after each possible crash:
//
//     for (size_t call = 1; kit::KillAt(call, work) == kit::Ending::Killed; call++) { … }
Ending KillAt(size_t call, const std::function<bool()>& work);

}  // namespace tarnwel::kit
