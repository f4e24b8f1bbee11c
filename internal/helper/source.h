#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "internal/helper/reading.h"

// Where comparisons and made-up sensors take their values from, as the owner writes it:
//
//     number:3/10                            number 3, divided by 10
//     weather:temperature
//     home:kitchen/temp|weather:temperature  whichever was told last
namespace tarnwel::helper {

struct source {
    enum class Kind : uint8_t { Number, Weather, Home };

    Kind From = Kind::Number;
    int Number = 0;
    int Divisor = 1;
    std::string Accessory;  // of the home
    std::string Control;
};

// Up to four that stand in for each other; none for an empty text.
using alternatives = std::vector<source>;

Result<alternatives> parseSource(std::string_view text);
Result<std::vector<alternatives>> parseSources(std::string_view text);  // with commas between

// The value that was told last of those that are known.
std::optional<double> freshest(const alternatives& from,
                               const std::function<std::optional<Reading>(const source&)>& read);

}  // namespace tarnwel::helper
