/*
 * Puts a count before the form of the noun that suits it; 0 takes the plural.
 */
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace tarnwel {

// "1 camera", "0 cameras"
inline std::string Plural(size_t count, std::string_view one, std::string_view several) {
    return std::to_string(count) + ' ' + std::string(count == 1 ? one : several);
}

}  // namespace tarnwel
