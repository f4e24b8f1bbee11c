/*
 * Parses the owner's texts for sources and picks a value among alternatives. The text is taken
 * apart from the outside in: commas separate sources, bars separate alternatives, a colon ends the
 * kind, and a slash divides the rest. The first error ends the parsing and is returned in place of
 * a list.
 */
#include "internal/helper/source.h"

#include "base/text.h"

namespace tarnwel::helper {
namespace {

constexpr size_t maxSource = 200;  // octets
constexpr size_t maxAlternatives = 4;
// This is less than six sources of full length, so a list of long ones meets this limit before the
// one on their count.
constexpr size_t maxSources = 600;  // octets
constexpr size_t maxListLength = 6;
constexpr int64_t maxNumber = 49;

// Both views point into the text that was cut, which must outlive them.
struct halves {
    std::string_view Before;
    std::string_view After;
    bool Found = false;
};

// Cuts at the first match only, so "a/b/c" gives "a" and "b/c". Without a match the whole text is
// in Before.
halves cut(std::string_view text, char at) {
    const size_t place = text.find(at);
    if (place == std::string_view::npos) return {text, "", false};
    return {text.substr(0, place), text.substr(place + 1), true};
}

Result<source> parseHome(std::string_view rest) {
    const auto [accessory, control, found] = cut(rest, '/');
    if (!found || accessory.empty() || control.empty() ||
        rest.find_first_of(" ,") != std::string_view::npos) {
        return Errorf("home source {} isn't accessory/control", Quote(rest));
    }
    return source{.From = source::Kind::Home,
                  .Accessory = std::string(accessory),
                  .Control = std::string(control)};
}

Result<source> parseNumber(std::string_view rest) {
    const auto [digits, divisor, found] = cut(rest, '/');
    // Text that isn't a number becomes 0 and fails the range check below, so both mistakes get the
    // same error.
    const auto number =
        ParseNumber<int>(digits.substr(digits.starts_with('+') ? 1 : 0)).value_or(0);
    if (number < 1 || number > maxNumber) return Errorf("no number {}", Quote(digits));
    source result{.Number = number};
    if (divisor == "10") {
        result.Divisor = 10;
    } else if (divisor == "100") {
        result.Divisor = 100;
    } else if (divisor == "1000") {
        // An empty divisor passes as 1, with or without the slash: "+49/" is number 49, undivided.
        result.Divisor = 1000;
    } else if (!divisor.empty() && divisor != "1") {
        return Error("a number is divided by 10, 100 or 1000");
    }
    return result;
}

Result<source> parseOne(std::string_view text) {
    const auto [kind, rest, found] = cut(text, ':');
    if (!found) return Errorf("source {} has no kind", Quote(text));
    if (kind == "home") return parseHome(rest);
    if (kind == "number") return parseNumber(rest);
    if (kind != "weather") return Errorf("unknown source {}", Quote(kind));
    if (rest != "temperature") return Error("weather has only temperature");
    return source{.From = source::Kind::Weather};
}

}  // namespace

Result<alternatives> parseSource(std::string_view text) {
    if (text.empty()) return alternatives();
    if (text.size() > maxSource) return Errorf("a source is up to {} bytes", maxSource);
    const auto texts = Split(text, '|');
    if (texts.size() > maxAlternatives) return Errorf("up to {} alternatives", maxAlternatives);
    alternatives result;
    for (const auto one : texts) {
        TRY(auto parsed, parseOne(one));
        result.push_back(std::move(parsed));
    }
    return result;
}

Result<std::vector<alternatives>> parseSources(std::string_view text) {
    std::vector<alternatives> result;
    if (text.empty()) return result;
    if (text.size() > maxSources) return Errorf("sources are up to {} bytes", maxSources);
    const auto texts = Split(text, ',');
    if (texts.size() > maxListLength) return Errorf("up to {} sources", maxListLength);
    for (const auto one : texts) {
        TRY(auto parsed, parseSource(one));
        // parseSource takes an empty text for no source at all, which is no error there. In a list
        // it comes from a stray comma, as in "number:1,", and is refused.
        if (parsed.empty()) return Error("an empty source");
        result.push_back(std::move(parsed));
    }
    return result;
}

std::optional<double> freshest(const alternatives& from,
                               const std::function<std::optional<Reading>(const source&)>& read) {
    std::optional<Reading> best;
    for (const auto& one : from) {
        const auto value = read(one);
        // Only a later report replaces the best one, so of two with the same time the first in the
        // list wins.
        if (value && (!best || value->At > best->At)) best = value;
    }
    if (!best) return std::nullopt;
    return best->Value;
}

}  // namespace tarnwel::helper
