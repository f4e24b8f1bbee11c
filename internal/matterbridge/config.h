#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

namespace tarnwel::matterbridge {

inline constexpr std::string_view ConfigFile = "matter.json";  // in the bridge folder

// The drivers whose accessories are shown in Matter too.
struct Config {
    std::vector<std::string> Drivers;
};

// Refuses keys other than "drivers", names that are not `known`, and repeated names.
Result<Config> Parse(std::string_view text, const std::vector<std::string>& known);
// Nothing if the folder has no such file.
Result<std::optional<Config>> Load(const std::string& folder,
                                   const std::vector<std::string>& known);

}  // namespace tarnwel::matterbridge
