#pragma once

#include <functional>
#include <optional>
#include <string>

#include "base/clock.h"

namespace tarnwel::helper {

// A number, and the time of its report or last change.
struct Reading {
    double Value = 0;
    MonoTime At;
};

// The latest number of a control in the home, if known. It must not call the helper.
using HomeValue =
    std::function<std::optional<Reading>(const std::string& accessory, const std::string& control)>;

}  // namespace tarnwel::helper
