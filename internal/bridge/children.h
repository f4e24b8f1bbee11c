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
};

// The content of "bridges.json".
struct Children {
    std::vector<Child> Bridges;

    const Child* For(std::string_view driver) const;  // nullptr: the main bridge has it
};

// The drivers that a child bridge may name. Registered drivers are added at the start of the
// program, before any file is read; after that it is only read.
std::vector<std::string>& KnownDrivers();

Result<Children> ParseChildren(std::string_view text);
// Nothing when the folder has no such file.
Result<std::optional<Children>> LoadChildren(const std::string& folder);

std::string ChildDir(std::string_view folder, std::string_view name);

}  // namespace tarnwel::bridge
