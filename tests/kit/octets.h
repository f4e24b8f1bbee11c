#pragma once

#include <algorithm>
#include <array>
#include <concepts>
#include <cstdlib>
#include <ostream>
#include <string>
#include <string_view>

#include "base/bytes.h"
#include "base/result.h"
#include "base/text.h"

namespace tarnwel::kit {

// Octets from hexadecimal digits. Blanks and line ends between them are ignored; anything else ends
// the test program.
Bytes FromHex(std::string_view digits);

// The same for a key or a number of fixed length. Another length ends the test program.
template <size_t N>
std::array<uint8_t, N> ArrayFromHex(std::string_view digits) {
    const Bytes octets = FromHex(digits);
    if (octets.size() != N) std::abort();
    std::array<uint8_t, N> result;
    std::copy(octets.begin(), octets.end(), result.begin());
    return result;
}

// Shows a result as text, so that a table has one column for both success and failure: the value's
// text, or the error's.
inline std::string Show(const Bytes& octets) { return Hex(octets); }
inline std::string Show(const std::string& text) { return text; }
inline std::string Show(bool value) { return value ? "true" : "false"; }
template <std::integral Number>
std::string Show(Number value) {
    return std::to_string(value);
}
inline std::string Show(double value) { return ShortestNumber(value); }

template <class T>
std::string Show(const Result<T>& result) {
    if (!result) return result.error().Text();
    if constexpr (std::is_void_v<T>) {
        return "ok";
    } else {
        return Show(*result);
    }
}

}  // namespace tarnwel::kit

namespace tarnwel {

// Makes failures of EXPECT_TRUE(result) and comparisons readable.
inline std::ostream& operator<<(std::ostream& to, const Error& error) { return to << error.Text(); }

}  // namespace tarnwel
