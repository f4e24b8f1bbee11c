#pragma once

#include <string_view>

namespace tarnwel {

// A file that is built into the program by cmake/embed.cmake. Both views are valid for ever.
struct EmbeddedFile {
    std::string_view Name;
    std::string_view Content;
};

}  // namespace tarnwel
