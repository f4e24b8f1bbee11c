#pragma once

#include "base/clock.h"

namespace tarnwel {

// The present time is never before this, when the program was written. A board without a battery
// clock says so all the same: it starts years back, and stays there while the internet is away.
inline constexpr WallTime EarliestPresent = std::chrono::sys_days{std::chrono::January / 1 / 2026};

}  // namespace tarnwel
