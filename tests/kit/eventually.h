#pragma once

#include <chrono>
#include <functional>

#include "base/clock.h"

namespace tarnwel::kit {

// The time that a test waits for another thread before it fails; enough for a very busy machine.
inline constexpr Duration Patience = std::chrono::seconds(30);

// Repeats the question, in real time, until another thread has made it true. Gives false after
// Patience:
//
//     EXPECT_TRUE(kit::Eventually([&] { return lamp.IsOn(); }));
[[nodiscard]] bool Eventually(const std::function<bool()>& holds);

}  // namespace tarnwel::kit
