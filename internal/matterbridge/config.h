#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

namespace tarnwel::matterbridge {

inline constexpr std::string_view ConfigFile = "matter.json";  // in the bridge folder

// Which drivers' accessories are shown in Matter too.
struct Config {
    std::vector<std::string> Drivers;
};

// Refuses other keys than "drivers", names that are not `known`, and names that come twice.
Result<Config> Parse(std::string_view text, const std::vector<std::string>& known);
// Nothing when the folder has no such file.
Result<std::optional<Config>> Load(const std::string& folder,
                                   const std::vector<std::string>& known);

}  // namespace tarnwel::matterbridge
