#pragma once

#include <cstddef>
#include <functional>

namespace tarnwel::kit {

enum class Ending { Killed, Succeeded, Failed };

// Runs `work` in a process of its own and kills that right before its `call`-th system call, from
// 1, that changes the disk: writes, renames, removes, flushes. Tells how it ended; a call past the
// last one kills nothing. So a loop over all calls shows what each crash leaves behind:
//
//     for (size_t call = 1; kit::KillAt(call, work) == kit::Ending::Killed; call++) { … }
Ending KillAt(size_t call, const std::function<bool()>& work);

}  // namespace tarnwel::kit
