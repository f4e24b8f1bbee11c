/*
 * Formats, quotes, converts, parses and splits text. The functions that care about UTF-8 go
 * through takeCharacter, which takes at least one octet off the front, so their loops end on
 * malformed input too; AppendUtf8 is the way back from a code to octets. The other functions look
 * at single octets, know ASCII only and don't depend on the locale. Nothing is shared between
 * calls. Trim, Split, Words and takeCharacter return views into their argument, whose octets must
 * outlive them.
 */
#include "base/text.h"

#define FMT_HEADER_ONLY  // each Debian has another version of the library
#include <fmt/args.h>
#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <cmath>

#include "base/error.h"

namespace tarnwel {

// With both ends given, texts of different length are unequal and nothing is read beyond the
// shorter one.
bool Equal(ByteView a, ByteView b) { return std::equal(a.begin(), a.end(), b.begin(), b.end()); }

FormatValue::FormatValue(const Error& value) : What(Kind::Text), Signed(0), Text(value.Text()) {}

// Format's template only builds the list of values, so the work with {fmt} is compiled once, here.
// `What` tells which member of the union was set; no other may be read.
std::string formatList(std::string_view pattern, const FormatValue* values, size_t count) {
    fmt::dynamic_format_arg_store<fmt::format_context> store;
    store.reserve(count, 0);
    for (size_t i = 0; i < count; i++) {
        const auto& value = values[i];
        switch (value.What) {
            case FormatValue::Kind::Signed: store.push_back(value.Signed); break;
            case FormatValue::Kind::Unsigned: store.push_back(value.Unsigned); break;
            case FormatValue::Kind::Real: store.push_back(value.Real); break;
            case FormatValue::Kind::Truth: store.push_back(value.Truth); break;
            case FormatValue::Kind::Character: store.push_back(value.Character); break;
            case FormatValue::Kind::Text:
                store.push_back(fmt::string_view(value.Text.data(), value.Text.size()));
                break;
        }
    }
    try {
        return fmt::vformat(fmt::string_view(pattern.data(), pattern.size()), store);
    } catch (const fmt::format_error&) {
        // A text in the place of a number, "{:d}", gives "{:d}{!}": the pattern stays readable,
        // the values are left out.
        return std::string(pattern) + "{!}";
    }
}

namespace {

// The length of the well-formed UTF-8 character at the start of `text`, 0 when there is none.
size_t characterLength(std::string_view text, char32_t& character) {
    const auto octet = [&](size_t i) { return static_cast<uint8_t>(text[i]); };
    // Reads without a check, so `text` must not be empty.
    const uint8_t first = octet(0);
    if (first < 0x80) {
        character = first;
        return 1;
    }
    const size_t length = first >= 0xF0 ? 4 : first >= 0xE0 ? 3 : 2;
    // 0x80 to 0xBF only continue a character, 0xC0 and 0xC1 could only begin one that is longer
    // than needed, and beyond 0xF4 lies nothing below U+110000. The size is checked before the
    // loop reads on.
    if (first < 0xC2 || first > 0xF4 || text.size() < length) return 0;
    // Keeps the payload bits of the first octet. For E2 82 AC the mask is 0x0F and leaves 2; the
    // loop makes 0x82 and then 0x20AC of it, the euro sign.
    character = first & (0xFF >> (length + 1));
    for (size_t i = 1; i < length; i++) {
        if ((octet(i) & 0xC0) != 0x80) return 0;
        character = character << 6 | (octet(i) & 0x3F);
    }
    // A character has one valid form only: E0 80 80 would be U+0000 in three octets, but three
    // octets start at U+0800.
    const bool shortest = character >= (length == 4 ? 0x10000U : length == 3 ? 0x800U : 0x80U);
    const bool surrogate = character >= 0xD800 && character <= 0xDFFF;
    return shortest && !surrogate && character <= 0x10FFFF ? length : 0;
}

}  // namespace

// A malformed start costs one octet, and decoding resumes right after it: E2 82 41 gives E2 and 82
// without a code, then "A".
character takeCharacter(std::string_view& text) {
    char32_t code = 0;
    const size_t length = characterLength(text, code);
    const auto octets = text.substr(0, std::max<size_t>(length, 1));
    text.remove_prefix(octets.size());
    return {octets, length > 0 ? std::optional(code) : std::nullopt};
}

namespace {

// Controls, format characters, private use and other blanks than the plain one.
bool prints(char32_t c) {
    if (c < 0x20 || (c >= 0x7F && c <= 0xA0) || c == 0xAD) return false;
    // Zero-width characters and those that turn the writing direction would make a line look
    // different from what it holds.
    const bool format = (c >= 0x200B && c <= 0x200F) || (c >= 0x2028 && c <= 0x202E) ||
                        (c >= 0x2060 && c <= 0x206F) || c == 0xFEFF ||
                        (c >= 0xFFF0 && c <= 0xFFFB) || (c >= 0xE0000 && c <= 0xE0FFF);
    const bool blank =
        c == 0x1680 || (c >= 0x2000 && c <= 0x200A) || c == 0x202F || c == 0x205F || c == 0x3000;
    // The last two codes of each plane are no characters. The mask drops the plane and the lowest
    // bit, so U+FFFF and U+1FFFE are both found.
    const bool unassigned = (c >= 0xE000 && c <= 0xF8FF) || c >= 0xF0000 || (c & 0xFFFE) == 0xFFFE;
    return !format && !blank && !unassigned;
}

void appendEscaped(std::string& to, char32_t c) {
    switch (c) {
        case '"': to += "\\\""; return;
        case '\\': to += "\\\\"; return;
        case '\a': to += "\\a"; return;
        case '\b': to += "\\b"; return;
        case '\f': to += "\\f"; return;
        case '\n': to += "\\n"; return;
        case '\r': to += "\\r"; return;
        case '\t': to += "\\t"; return;
        case '\v': to += "\\v"; return;
        default: break;
    }
    const auto number = static_cast<uint32_t>(c);
    if (prints(c)) {
        AppendUtf8(to, c);
    } else if (number < 0x80) {
        to += fmt::format("\\x{:02x}", number);
    } else if (number < 0x10000) {
        to += fmt::format("\\u{:04x}", number);
    } else {
        to += fmt::format("\\U{:08x}", number);
    }
}

}  // namespace

// A text has no more characters than octets, so its size as the limit cuts nothing off.
std::string Quote(std::string_view text) { return QuoteStart(text, text.size()); }

// `max` counts characters and malformed octets, not the length of the result, which escapes make
// longer. Nothing marks that text was cut off.
std::string QuoteStart(std::string_view text, size_t max) {
    std::string quoted = "\"";
    for (; !text.empty() && max > 0; max--) {
        const auto next = takeCharacter(text);
        if (next.code) {
            appendEscaped(quoted, *next.code);
        } else {
            // char may be signed; without the cast, 0xFF could be formatted as a negative number.
            quoted += fmt::format("\\x{:02x}", static_cast<uint8_t>(next.octets[0]));
        }
    }
    return quoted + '"';
}

namespace {

std::string hexWith(const char* digits, ByteView octets) {
    std::string text;
    text.reserve(octets.size() * 2);
    for (const uint8_t octet : octets) {
        text += digits[octet >> 4];
        text += digits[octet & 15];
    }
    return text;
}

int digitValue(char c) {
    if (c >= '0' && c <= '9') return c - '0';
    if (c >= 'a' && c <= 'f') return c - 'a' + 10;
    if (c >= 'A' && c <= 'F') return c - 'A' + 10;
    return -1;
}

}  // namespace

std::string Hex(ByteView octets) { return hexWith("0123456789abcdef", octets); }
std::string HexUpper(ByteView octets) { return hexWith("0123456789ABCDEF", octets); }

// An empty text gives empty octets, not nothing. A prefix such as "0x" or a blank between pairs is
// refused.
std::optional<Bytes> ParseHex(std::string_view text) {
    if (text.size() % 2 != 0) return std::nullopt;
    Bytes octets;
    octets.reserve(text.size() / 2);
    for (size_t i = 0; i < text.size(); i += 2) {
        const int high = digitValue(text[i]);
        const int low = digitValue(text[i + 1]);
        // Both must be checked before they are joined, since -1 would set all bits.
        if (high < 0 || low < 0) return std::nullopt;
        octets.push_back(static_cast<uint8_t>(high << 4 | low));
    }
    return octets;
}

namespace {

bool isUnreserved(char octet) {
    return (octet >= 'a' && octet <= 'z') || (octet >= 'A' && octet <= 'Z') ||
           (octet >= '0' && octet <= '9') || octet == '-' || octet == '_' || octet == '.' ||
           octet == '~';
}

}  // namespace

// Works octet by octet, so a letter beyond ASCII becomes several groups: "é" in UTF-8 gives
// "%C3%A9". With "/" in `keep`, "a/b c" becomes "a/b%20c".
std::string PercentEncode(std::string_view text, std::string_view keep) {
    std::string encoded;
    for (const char octet : text) {
        if (isUnreserved(octet) || keep.find(octet) != std::string_view::npos) {
            encoded += octet;
        } else {
            encoded += '%' + HexUpper(AsBytes({&octet, 1}));
        }
    }
    return encoded;
}

std::string ListText(const std::vector<std::string>& items) {
    std::string text;
    // `text` is empty only before the first item, since the bracket goes in even with an empty
    // one. Blanks inside items aren't marked.
    for (const auto& item : items) text += (text.empty() ? '[' : ' ') + item;
    return text.empty() ? "[]" : text + ']';
}

std::string ShortestNumber(double value) {
    if (std::isnan(value)) return "NaN";
    if (std::isinf(value)) return value > 0 ? "+Inf" : "-Inf";
    const double size = std::fabs(value);
    // The longest result has 24 characters: sign, 17 digits, point and an exponent such as
    // "e+308".
    char digits[32];
    const auto write = [&](std::chars_format format) {
        return std::string(digits,
                           std::to_chars(digits, digits + sizeof digits, value, format).ptr);
    };
    // Zero is below 1e-4 too, but is to be written "0", without an exponent.
    if (size != 0 && (size < 1e-4 || size >= 1e21)) return write(std::chars_format::scientific);
    if (size < 0x1p53) return write(std::chars_format::fixed);
    // "fixed" would write all exact digits of a large whole number. We take the shortest digits and
    // fill up with zeros.
    std::string text = write(std::chars_format::scientific);
    const size_t mark = text.find('e');
    // The exponent is 15 to 20 here, so "e+" can be skipped as two characters. 1.5e20 is "1.5e+20"
    // and needs 1 + 20 = 21 places: "15" and 19 zeros. A minus sign takes one more.
    const size_t length = (value < 0 ? 2 : 1) + std::stoul(text.substr(mark + 2));
    text.resize(mark);
    std::erase(text, '.');
    text.resize(length, '0');
    return text;
}

namespace {

// from_chars stops at the first character that doesn't fit, so `at` must have reached the end: "12
// " is refused. It also refuses an empty text, a plus sign, a number out of range and, for
// unsigned types, a minus sign.
template <class Number>
std::optional<Number> parseWhole(std::string_view text) {
    Number value{};
    const auto* end = text.data() + text.size();
    const auto [at, error] = std::from_chars(text.data(), end, value);
    if (error != std::errc() || at != end) return std::nullopt;
    return value;
}

// The range from '\t' to '\r' also holds line feed, vertical tab and form feed.
bool isSpace(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }
char lower(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; }

}  // namespace

std::optional<int64_t> parseSigned(std::string_view text) { return parseWhole<int64_t>(text); }
std::optional<uint64_t> parseUnsigned(std::string_view text) { return parseWhole<uint64_t>(text); }

std::optional<double> ParseReal(std::string_view text) {
    const auto plain = [](char c) { return (c >= '0' && c <= '9') || c == '.' || c == '-'; };
    // from_chars would also read "-inf" and "nan". All such words contain an n, and no decimal
    // number does.
    if (text.empty() || !plain(text[0]) || text.find_first_of("nN") != text.npos) {
        return std::nullopt;
    }
    return parseWhole<double>(text);
}

std::string_view Trim(std::string_view text) {
    while (!text.empty() && isSpace(text.front())) text.remove_prefix(1);
    while (!text.empty() && isSpace(text.back())) text.remove_suffix(1);
    return text;
}

std::string LowerCase(std::string_view text) {
    std::string result(text);
    std::transform(result.begin(), result.end(), result.begin(), lower);
    return result;
}

bool SameIgnoringCase(std::string_view a, std::string_view b) {
    return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                      [](char x, char y) { return lower(x) == lower(y); });
}

namespace {

char32_t lowerLetter(char32_t c) {
    const auto in = [c](char32_t first, char32_t last) { return c >= first && c <= last; };
    // U+00C9 becomes U+00E9. U+00D7 stands among the capitals but is the multiplication sign.
    if (in('A', 'Z') || (in(0xC0, 0xDE) && c != 0xD7)) return c + 0x20;
    // Capital and small letters alternate: capitals are even here, and odd in the next line.
    if (in(0x100, 0x137) || in(0x14A, 0x177) || in(0x460, 0x481) || in(0x48A, 0x4BF)) return c | 1;
    // Adds one to odd codes only: U+0139 becomes U+013A, which itself stays.
    if (in(0x139, 0x148) || in(0x179, 0x17E)) return c + (c & 1);
    if (c == 0x178) return 0xFF;
    if (in(0x391, 0x3A9) || in(0x410, 0x42F)) return c + 0x20;
    if (in(0x400, 0x40F)) return c + 0x50;
    return c;
}

}  // namespace

std::string UpperCase(std::string_view text) {
    std::string result(text);
    for (char& c : result) {
        if (c >= 'a' && c <= 'z') c = static_cast<char>(c - 'a' + 'A');
    }
    return result;
}

std::string LowerCaseUtf8(std::string_view text) {
    std::string result;
    // Small letters take as many octets here as their capitals, so this is the final size.
    result.reserve(text.size());
    while (!text.empty()) {
        const auto next = takeCharacter(text);
        if (next.code) {
            AppendUtf8(result, lowerLetter(*next.code));
        } else {
            // Malformed octets are copied, so the result is UTF-8 exactly when the text was.
            result += next.octets;
        }
    }
    return result;
}

// Accents aren't composed: "é" as one character differs from "e" with a combining accent.
// Malformed octets must be equal.
bool SameIgnoringCaseUtf8(std::string_view a, std::string_view b) {
    return LowerCaseUtf8(a) == LowerCaseUtf8(b);
}

// Gives one part more than there are separators, so an empty text gives one empty part, and "a,"
// gives "a" and an empty one.
std::vector<std::string_view> Split(std::string_view text, char at) {
    std::vector<std::string_view> parts;
    for (size_t from = 0;;) {
        const size_t end = text.find(at, from);
        // At the last part `end` is npos; the count is then far too large, and substr cuts it to
        // the rest.
        parts.push_back(text.substr(from, end - from));
        if (end == text.npos) return parts;
        from = end + 1;
    }
}

std::vector<std::string_view> Words(std::string_view text) {
    std::vector<std::string_view> words;
    // Trimmed before each search, `text` begins with a character that isn't space. So no word is
    // empty, and the loop moves on.
    for (text = Trim(text); !text.empty(); text = Trim(text)) {
        const auto end = std::find_if(text.begin(), text.end(), isSpace);
        const auto length = static_cast<size_t>(end - text.begin());
        words.push_back(text.substr(0, length));
        text.remove_prefix(length);
    }
    return words;
}

bool HasControl(std::string_view text) {
    while (!text.empty()) {
        const auto c = takeCharacter(text).code;
        // A lone octet 0x85 has no code and doesn't count; C2 85 is U+0085 and does.
        if (c && (*c < 0x20 || (*c >= 0x7F && *c <= 0x9F))) return true;
    }
    return false;
}

bool IsUtf8(std::string_view text) {
    while (!text.empty()) {
        if (static_cast<uint8_t>(text[0]) < 0x80) {
            text.remove_prefix(1);  // the quick way for most texts
        } else if (!takeCharacter(text).code) {
            return false;
        }
    }
    return true;
}

std::string ToUtf8(std::string_view text) {
    std::string result;
    result.reserve(text.size());
    while (!text.empty()) {
        const auto next = takeCharacter(text);
        // The replacement takes three octets, so a malformed text can outgrow what was reserved.
        result += next.code ? next.octets : "\uFFFD";
    }
    return result;
}

// Doesn't check its argument, which must be a valid code, as those from takeCharacter are. U+20AC
// becomes E2 (0xE0 | 2), 82 and AC, six bits in each octet after the first.
void AppendUtf8(std::string& to, char32_t character) {
    const auto c = static_cast<uint32_t>(character);
    const auto more = [&](int shift) { to += static_cast<char>(0x80 | (c >> shift & 0x3F)); };
    if (c < 0x80) {
        to += static_cast<char>(c);
    } else if (c < 0x800) {
        to += static_cast<char>(0xC0 | c >> 6);
        more(0);
    } else if (c < 0x10000) {
        to += static_cast<char>(0xE0 | c >> 12);
        more(6);
        more(0);
    } else {
        to += static_cast<char>(0xF0 | c >> 18);
        more(12);
        more(6);
        more(0);
    }
}

}  // namespace tarnwel
