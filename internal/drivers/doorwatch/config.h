#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/clock.h"
#include "base/result.h"
#include "internal/cards/form.h"

namespace tarnwel::doorwatch {

inline constexpr std::string_view FileName = "doorwatch.json";  // in the bridge folder

struct Config {
    std::string DelayText;           // as written: "30m"
    Duration Delay{};                // how long a door may stay open; at least a minute
    std::vector<std::string> Doors;  // at least one, all different
};

Result<Config> Parse(std::string_view text);
Result<std::optional<Config>> Load(const std::string& path);  // nothing when there is no file

// The file, for the web page's editor.
cards::ConfigFile File();

}  // namespace tarnwel::doorwatch
