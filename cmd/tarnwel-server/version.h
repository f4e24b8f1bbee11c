#pragma once

#include <string_view>

namespace tarnwel {

// The updater gives this to the checker as the current version.
inline constexpr std::string_view programVersion = "1.0.359";

}  // namespace tarnwel
