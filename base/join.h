#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <utility>

namespace tarnwel {

// "a, b, c" of texts, or of the text that `textOf` gives for each item:
//
//     JoinTexts(names, ", ")
//     JoinTexts(cameras, ", ", &Camera::Name)
template <class Items, class TextOf = std::identity>
std::string JoinTexts(const Items& items, std::string_view separator, TextOf textOf = {}) {
    std::string joined;
    std::string_view before;
    for (const auto& item : items) {
        joined += std::exchange(before, separator);
        joined += std::invoke(textOf, item);
    }
    return joined;
}

}  // namespace tarnwel
