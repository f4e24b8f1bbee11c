#pragma once

#include <string>
#include <string_view>

namespace tarnwel::bridge {

// A name for a folder: letters, digits and "-" stay, every other character becomes "-".
std::string plainName(std::string_view name);

}  // namespace tarnwel::bridge
