/*
 * Fills patterns with values and escapes each value for the place where it stands. The function
 * fill walks the pattern and hands every "{}" to value::AppendTo, which copies Markup as it is and
 * otherwise encodes the value for a query, checks an address or escapes plain text. The result is
 * Markup again, so it can go into another pattern without being escaped twice.
 */
#include "platform/html/html.h"

#include <algorithm>

#include "base/text.h"

namespace tarnwel::html {

// Nothing is checked or escaped here: the caller vouches for the text.
Markup Markup::Trusted(std::string text) {
    Markup markup;
    markup.text = std::move(text);
    return markup;
}

Markup& Markup::operator+=(const Markup& more) {
    text += more.text;
    return *this;
}

void AppendEscaped(std::string& to, std::string_view text) {
    size_t copied = 0;  // harmless characters are copied in runs
    for (size_t i = 0; i < text.size(); i++) {
        std::string_view escaped;
        switch (text[i]) {
            case '&': escaped = "&amp;"; break;
            case '<': escaped = "&lt;"; break;
            case '>': escaped = "&gt;"; break;
            case '"': escaped = "&#34;"; break;
            case '\'': escaped = "&#39;"; break;
            case '\0': escaped = "\uFFFD"; break;
            // This continues the loop, not the switch, so a harmless character only lengthens the
            // run. For "a<b" the run "a" is copied at the "<", and "b" after the loop.
            default: continue;
        }
        to.append(text.substr(copied, i - copied)).append(escaped);
        copied = i + 1;
    }
    to += text.substr(copied);
}

std::string Escape(std::string_view text) {
    std::string escaped;
    AppendEscaped(escaped, text);
    return escaped;
}

namespace {

// Browsers ignore blanks and control characters before and within the scheme. So every address with
// a colon before its path must have one of the known schemes.
bool isSafeAddress(std::string_view address) {
    // A colon after the first "/", "?" or "#" is no scheme: "/a:b" passes, while "a:b" is refused.
    const auto scheme = address.substr(0, address.find_first_of("/?#"));
    const size_t colon = scheme.find(':');
    if (colon == scheme.npos) return true;
    const auto name = LowerCase(scheme.substr(0, colon));
    return name == "http" || name == "https" || name == "mailto";
}

// Much faster than find_first_of, which makes a call for each character.
size_t findBrace(std::string_view pattern) {
    const size_t opening = pattern.find('{');
    // Searching only before the opening brace is enough, and the smaller position wins. If neither
    // is found, both are npos.
    return std::min(opening, pattern.substr(0, opening).find('}'));
}

}  // namespace

void value::AppendTo(std::string& page, place where) const {
    if (markup != nullptr) {
        page += markup->Text();
        return;
    }
    const bool isText = plain.What == FormatValue::Kind::Text;
    // `text` may view this string, so it has to live until the end of the method.
    const auto formatted = isText ? std::string() : formatList("{}", &plain, 1);
    const std::string_view text = isText ? plain.Text : formatted;
    if (where == place::Query) {
        page += PercentEncode(text);
    } else if (where == place::Address && !isSafeAddress(text)) {
        page += '#';
    } else {
        AppendEscaped(page, text);
    }
}

Markup fill(std::string_view pattern, const place* places, const value* values) {
    std::string page;
    page.reserve(pattern.size() * 2);
    for (size_t brace; (brace = findBrace(pattern)) != pattern.npos;) {
        page += pattern.substr(0, brace);
        if (pattern.substr(brace).starts_with("{}")) {
            // Places and values advance together, so both lists must follow the order of the "{}"
            // in the pattern.
            values++->AppendTo(page, *places++);
        } else {
            page += pattern[brace];
        }
        // Two characters go in either case, "{}" or a doubled brace. This relies on the pattern
        // having no single brace.
        pattern.remove_prefix(brace + 2);
    }
    page += pattern;
    return Markup::Trusted(std::move(page));
}

}  // namespace tarnwel::html
