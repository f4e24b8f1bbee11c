#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/clock.h"
#include "base/result.h"

// The sources of values for comparisons and made-up sensors, as the owner writes them:
//
//     number:3/10                            number 3, divided by 10
//     weather:temperature
//     home:kitchen/temp|weather:temperature  the one with the latest report
namespace tarnwel::helper {

// A number, and the time of its report or last change.
struct Reading {
    double Value = 0;
    MonoTime At;
};

// The latest number of a control in the home, if known. It must not call the helper.
using HomeValue =
    std::function<std::optional<Reading>(const std::string& accessory, const std::string& control)>;

struct source {
    enum class Kind : uint8_t { Number, Weather, Home };

    Kind From = Kind::Number;
    int Number = 0;
    int Divisor = 1;
    std::string Accessory;  // in the home
    std::string Control;
};

// Up to four sources that replace each other; empty for an empty text.
using alternatives = std::vector<source>;

Result<alternatives> parseSource(std::string_view text);
Result<std::vector<alternatives>> parseSources(std::string_view text);  // separated by commas

// The value with the latest report.
std::optional<double> freshest(const alternatives& from,
                               const std::function<std::optional<Reading>(const source&)>& read);

}  // namespace tarnwel::helper
