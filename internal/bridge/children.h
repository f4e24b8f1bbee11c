#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

namespace tarnwel::bridge {

// A child bridge: a HomeKit bridge beside the main one, for the devices of some drivers.
struct Child {
    std::string Name;
    int Port = 0;  // 0 is any free one
    std::vector<std::string> Drivers;
    std::string Folder;  // set by LoadChildren
};

// The content of "bridges.json".
struct Children {
    std::vector<Child> Bridges;
};

// `known` are the drivers that a child bridge may name. Names that differ only in upper and lower
// case are the same bridge.
Result<Children> ParseChildren(std::string_view text, const std::vector<std::string>& known);
// Nothing when the folder has no such file. After opening a child bridge, call its KeepOwner with
// its name, so that the name keeps the folder.
Result<std::optional<Children>> LoadChildren(const std::string& folder,
                                             const std::vector<std::string>& known);

}  // namespace tarnwel::bridge
