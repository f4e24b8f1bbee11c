#pragma once

#include <cstddef>
#include <cstdint>

#include "base/thread.h"

namespace tarnwel::kit {

// Runs the function while the system can't start any thread.
template <class Function>
auto WithoutThreads(const Function& run) {
    const struct shortage {
        shortage() { SetThreadStacks(SIZE_MAX / 16 * 15); }  // more than there is
        ~shortage() { SetThreadStacks(size_t{8} << 20); }
    } none;
    return run();
}

}  // namespace tarnwel::kit
