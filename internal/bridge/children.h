#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

namespace tarnwel::bridge {

// A bridge of its own beside the main one, for the devices of some drivers.
struct Child {
    std::string Name;
    int Port = 0;  // 0 is any free one
    std::vector<std::string> Drivers;
    std::string Folder;  // of its own, as LoadChildren tells
};

// The content of "bridges.json".
struct Children {
    std::vector<Child> Bridges;
};

// `known` are the drivers that a child bridge may name. Names that differ in more than the case of
// their letters are different bridges.
Result<Children> ParseChildren(std::string_view text, const std::vector<std::string>& known);
// Nothing when the folder has no such file. Whoever opens a child bridge tells it its name with
// KeepOwner, so that its folder stays with that name.
Result<std::optional<Children>> LoadChildren(const std::string& folder,
                                             const std::vector<std::string>& known);

}  // namespace tarnwel::bridge
