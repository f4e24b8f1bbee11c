#pragma once

#include <string>

#include "base/options.h"
#include "internal/qr/qr.h"
#include "internal/setupcode/setupcode.h"
#include "platform/html/html.h"

namespace tarnwel {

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

html::Markup pairingPage(const std::string& name, const std::string& manualCode,
                         const qr::Code& code);

}  // namespace tarnwel
