#pragma once

#include <string>

#include "base/clock.h"

namespace tarnwel::ui {

// The web page's update card.
struct UpdateInfo {
    bool On = false;  // whether the daily look is switched on
    std::string Current;
    std::string Latest;  // "" before the first answer
    bool Newer = false;
    WallTime Checked;  // WallTime{} before the first look
    std::string Err;   // why the last look found nothing, a whole sentence

    // How to update: a button of the page, or steps for a person.
    bool Button = false;
    std::string Steps;
    std::string Link;
    std::string LinkText;
    std::string Command;
};

}  // namespace tarnwel::ui
