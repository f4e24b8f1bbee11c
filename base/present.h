#pragma once

#include "base/clock.h"

namespace tarnwel {

// When the program was written. The true time is never earlier, but a board without a battery clock
// starts years back, and stays there until it reaches the internet.
inline constexpr WallTime EarliestPresent = std::chrono::sys_days{std::chrono::January / 1 / 2026};

}  // namespace tarnwel
