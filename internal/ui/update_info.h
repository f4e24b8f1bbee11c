#pragma once

#include <string>

#include "base/clock.h"

namespace tarnwel::ui {

// The content of the web page's update card.
struct UpdateInfo {
    bool On = false;  // whether the daily check is switched on
    std::string Current;
    std::string Latest;  // "" before the first answer
    bool Newer = false;
    WallTime Checked;  // WallTime{} before the first check
    std::string Err;   // why the last check failed, as a whole sentence

    // How to update: with a button on the page, or by steps for a person.
    bool Button = false;
    std::string Steps;
    std::string Command;
};

}  // namespace tarnwel::ui
