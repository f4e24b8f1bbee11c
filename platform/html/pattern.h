#pragma once

#include <array>
#include <cstdint>
#include <string_view>

// Checks the patterns of html.h while the program is compiled.
namespace tarnwel::html {

// The context in which a value appears.
enum class place : uint8_t {
    Text,
    Value,    // between the quotes of an attribute
    Address,  // the same, where an address begins
    Query,    // the same, in an address after its question mark
    Tag,      // in a tag, outside quotes
    Code,     // in a script or a style sheet, or in an attribute that holds one
};

// Tracks the context in a pattern's markup, character by character.
class scanner {
public:
    constexpr void Take(std::string_view rest) {
        const char c = rest[0];
        switch (where) {
            case place::Text:
                if (c == '<') enterTag(rest.substr(1));
                break;
            case place::Tag: takeInTag(c); break;
            default:
                if (quote != 0) {
                    takeInQuotes(c);
                } else if (rest.starts_with("</script") || rest.starts_with("</style")) {
                    enterTag(rest.substr(1));
                }
        }
    }

    constexpr place Where() const { return where; }

private:
    constexpr void enterTag(std::string_view tag) {
        where = place::Tag;
        holdsCode = tag.starts_with("script") || tag.starts_with("style");
        length = 0;
    }

    constexpr void takeInTag(char c) {
        if (c == '>') {
            where = holdsCode ? place::Code : place::Text;
        } else if (c == '"' || c == '\'') {
            quote = c;
            where = placeInAttribute();
            inAddress = where == place::Address;
        } else if (c == ' ' || c == '\t' || c == '\n') {
            length = 0;
        } else if (c != '=' && length < name.size()) {
            name[length++] = c;
        }
    }

    constexpr void takeInQuotes(char c) {
        if (c == quote) {
            where = place::Tag;
            quote = 0;
        } else if (inAddress && c == '?') {
            where = place::Query;
        } else if (where == place::Address) {
            where = place::Value;
        }
    }

    constexpr place placeInAttribute() const {
        const std::string_view attribute(name.data(), length);
        for (const std::string_view code : {"on", "hx-on", "style", "srcdoc"}) {
            if (attribute.starts_with(code)) return place::Code;
        }
        for (const std::string_view address :
             {"href", "src", "action", "formaction", "poster", "hx-get", "hx-post"}) {
            if (attribute == address) return place::Address;
        }
        return place::Value;
    }

    place where = place::Text;
    bool holdsCode = false;       // the current tag belongs to such an element
    bool inAddress = false;       // the attribute holds an address
    char quote = 0;               // the quote around the attribute's value, while inside it
    std::array<char, 16> name{};  // the attribute's name
    size_t length = 0;
};

// A pattern for values, some of which are markup.
template <bool... IsMarkup>
class Pattern {
public:
    consteval Pattern(const char* text) : Text(text) {  // NOLINT
        constexpr std::array<bool, sizeof...(IsMarkup) + 1> isMarkup{IsMarkup...};
        scanner scanner;
        size_t count = 0;
        for (size_t i = 0; i < Text.size(); i++) {
            const std::string_view rest(text + i, Text.size() - i);
            const char c = text[i];
            if (c == '{' && text[i + 1] == '}') {
                if (count == sizeof...(IsMarkup)) wrongNumberOfValues();
                if (scanner.Where() >= place::Tag && !isMarkup[count]) onlyMarkupCanStandHere();
                Places[count++] = scanner.Where();
                i++;
                continue;
            }
            if ((c == '{' || c == '}') && text[++i] != c) aBraceMustBeDoubled();
            scanner.Take(rest);
        }
        if (count != sizeof...(IsMarkup)) wrongNumberOfValues();
    }

    std::string_view Text;
    std::array<place, sizeof...(IsMarkup) + 1> Places{};

private:
    // Not constant, so the compiler stops here.
    static void wrongNumberOfValues() {}
    static void aBraceMustBeDoubled() {}
    static void onlyMarkupCanStandHere() {}
};

}  // namespace tarnwel::html
