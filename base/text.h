#pragma once

#include <concepts>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

#include "base/bytes.h"

namespace tarnwel {

class Error;

// One value to be put into a text. Numbers, truth values, characters, texts and errors.
class FormatValue {
public:
    enum class Kind : uint8_t { Signed, Unsigned, Real, Truth, Character, Text };

    template <std::signed_integral T>
    FormatValue(T value) : What(Kind::Signed), Signed(value) {}  // NOLINT
    template <std::unsigned_integral T>
    FormatValue(T value) : What(Kind::Unsigned), Unsigned(value) {}           // NOLINT
    FormatValue(double value) : What(Kind::Real), Real(value) {}              // NOLINT
    FormatValue(float value) : What(Kind::Real), Real(value) {}               // NOLINT
    FormatValue(bool value) : What(Kind::Truth), Truth(value) {}              // NOLINT
    FormatValue(char value) : What(Kind::Character), Character(value) {}      // NOLINT
    FormatValue(const char* value) : What(Kind::Text), Text(value) {}         // NOLINT
    FormatValue(const std::string& value) : What(Kind::Text), Text(value) {}  // NOLINT
    FormatValue(std::string_view value) : What(Kind::Text), Text(value) {}    // NOLINT
    FormatValue(const Error& value);                                          // NOLINT

    Kind What;
    union {
        int64_t Signed;
        uint64_t Unsigned;
        double Real;
        bool Truth;
        char Character;
    };
    std::string_view Text;
};

// A pattern whose number of places is compared with that of the values by the compiler.
template <size_t Values>
class FormatPattern {
public:
    consteval FormatPattern(const char* text) : Text(text) {  // NOLINT
        size_t places = 0;
        for (size_t i = 0; i < Text.size(); i++) {
            if (Text[i] == '{' && i + 1 < Text.size() && Text[i + 1] == '{') {
                i++;
            } else if (Text[i] == '{') {
                places++;
            }
        }
        if (places != Values) wrongNumberOfValues();
    }

    std::string_view Text;

private:
    static void wrongNumberOfValues() {}  // not constant: the compiler stops here
};

std::string formatList(std::string_view pattern, const FormatValue* values, size_t count);

// {fmt}'s patterns, cheap to compile: Format("timer {}: {:#x}", 3, 255) is "timer 3: 0xff". A
// value that doesn't suit its place is shown as "{!}"; nothing is thrown.
template <class... T>
std::string Format(FormatPattern<sizeof...(T)> pattern, const T&... values) {
    if constexpr (sizeof...(T) == 0) {
        return formatList(pattern.Text, nullptr, 0);
    } else {
        const FormatValue list[] = {FormatValue(values)...};
        return formatList(pattern.Text, list, sizeof...(T));
    }
}

// "text" in double quotes with escapes: \" \\ \a \b \f \n \r \t \v, \x7f for other control
// characters and octets that are not UTF-8, \u202e for characters that don't print.
std::string Quote(std::string_view text);
// The same of the first `max` characters only.
std::string QuoteStart(std::string_view text, size_t max);

std::string Hex(ByteView octets);       // "0aff"
std::string HexUpper(ByteView octets);  // "0AFF"

// The octets of hexadecimal digits in pairs, of either case; nothing if it is anything else.
std::optional<Bytes> ParseHex(std::string_view text);

// "a b" becomes "a%20b" (RFC 3986, 2.1). Letters, digits, "-_.~" and the octets of `keep` stay.
std::string PercentEncode(std::string_view text, std::string_view keep = "");

// "[a b]"
std::string ListText(const std::vector<std::string>& items);

// The shortest decimal digits that read back as the same number: "0.1", "1e+21", "-3".
std::string ShortestNumber(double value);

std::optional<int64_t> parseSigned(std::string_view text);
std::optional<uint64_t> parseUnsigned(std::string_view text);

// A whole decimal number without blanks or a plus sign; nothing if it is anything else, or doesn't
// fit: ParseNumber<uint16_t>("65536").
template <std::integral T = int64_t>
std::optional<T> ParseNumber(std::string_view text) {
    const auto number = [&] {
        if constexpr (std::unsigned_integral<T>)
            return parseUnsigned(text);
        else
            return parseSigned(text);
    }();
    return number && std::in_range<T>(*number) ? std::optional(static_cast<T>(*number))
                                               : std::nullopt;
}
// A decimal number with optional fraction and exponent; nothing else around it.
std::optional<double> ParseReal(std::string_view text);

std::string_view Trim(std::string_view text);  // blanks, tabs, line ends and other ASCII space
std::string LowerCase(std::string_view text);  // ASCII letters
std::string UpperCase(std::string_view text);  // ASCII letters
// Lower case for Latin, Greek and Cyrillic letters too, for searches by people.
std::string LowerCaseUtf8(std::string_view text);
bool SameIgnoringCase(std::string_view a, std::string_view b);        // ASCII letters
bool SameIgnoringCaseUtf8(std::string_view a, std::string_view b);    // as LowerCaseUtf8
std::vector<std::string_view> Split(std::string_view text, char at);  // "a,,b" gives three
std::vector<std::string_view> Words(std::string_view text);  // what stands between ASCII space

bool HasControl(std::string_view text);  // U+0000 to U+001F, U+007F to U+009F
bool IsUtf8(std::string_view text);
// Octets that are not UTF-8 become U+FFFD, one for each.
std::string ToUtf8(std::string_view text);
void AppendUtf8(std::string& to, char32_t character);

struct character {
    std::string_view octets;
    std::optional<char32_t> code;  // none for an octet that isn't UTF-8
};
character takeCharacter(std::string_view& text);  // off the front; `text` must not be empty

}  // namespace tarnwel
