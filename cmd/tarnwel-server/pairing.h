#pragma once

#include <functional>
#include <string>

#include "base/options.h"
#include "internal/setupcode/setupcode.h"

namespace tarnwel {

// The abilities of a terminal and of the desktop around it.
struct screen {
    Options::Print print;
    bool colours = false;
    bool canOpenBrowser = false;
    std::function<Result<void>(const std::string& path)> openBrowser;

    static screen Own(const Options::Print& print);  // for this program
};

// Prints everything that a person needs to add the helper to a home. `fabrics` is the number of
// homes that already have it. With `open` the browser shows it too.
Result<void> showSetup(const screen& screen, const setupcode::Setup& setup, const std::string& name,
                       const std::string& stateFolder, size_t fabrics, bool open);

}  // namespace tarnwel
