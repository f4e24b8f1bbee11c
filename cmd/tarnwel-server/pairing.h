#pragma once

#include <functional>
#include <string>

#include "base/options.h"
#include "internal/setupcode/setupcode.h"

namespace tarnwel {

bool ansi();  // whether standard output shows colours

// What a terminal, and a desktop around it, can show.
struct screen {
    Options::Print print;
    bool colours = false;
    bool canOpenBrowser = false;
    std::function<Result<void>(const std::string& path)> openBrowser;

    static screen Own(const Options::Print& print);  // this program's
};

// Prints what a person needs to add the helper to a home, which `fabrics` already have. With `open`
// it is shown in the browser too.
Result<void> showSetup(const screen& screen, const setupcode::Setup& setup, const std::string& name,
                       const std::string& stateFolder, size_t fabrics, bool open);

}  // namespace tarnwel
