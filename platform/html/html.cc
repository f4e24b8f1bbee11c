#include "platform/html/html.h"

#include "base/percent.h"

namespace tarnwel::html {

Markup Markup::Trusted(std::string text) {
    Markup markup;
    markup.text = std::move(text);
    return markup;
}

Markup& Markup::operator+=(const Markup& more) {
    text += more.text;
    return *this;
}

std::string Escape(std::string_view text) {
    std::string escaped;
    escaped.reserve(text.size());
    for (const char c : text) {
        switch (c) {
            case '&': escaped += "&amp;"; break;
            case '<': escaped += "&lt;"; break;
            case '>': escaped += "&gt;"; break;
            case '"': escaped += "&#34;"; break;
            case '\'': escaped += "&#39;"; break;
            case '\0': escaped += "\uFFFD"; break;
            default: escaped += c;
        }
    }
    return escaped;
}

namespace {

// Browsers pass over blanks and control characters in front of and within the scheme, so whatever
// has a colon before the path must be one of the known.
bool isSafeAddress(std::string_view address) {
    const auto scheme = address.substr(0, address.find_first_of("/?#"));
    const size_t colon = scheme.find(':');
    if (colon == scheme.npos) return true;
    const auto name = LowerCase(scheme.substr(0, colon));
    return name == "http" || name == "https" || name == "mailto";
}

}  // namespace

void value::AppendTo(std::string& page, place where) const {
    if (markup != nullptr) {
        page += markup->Text();
        return;
    }
    const auto text = formatList("{}", &plain, 1);
    if (where == place::Query) {
        page += PercentEncode(text);
    } else {
        page += where == place::Address && !isSafeAddress(text) ? "#" : Escape(text);
    }
}

Markup fill(std::string_view pattern, const place* places, const value* values) {
    std::string page;
    page.reserve(pattern.size() * 2);
    for (size_t brace; (brace = pattern.find_first_of("{}")) != pattern.npos;) {
        page += pattern.substr(0, brace);
        if (pattern.substr(brace).starts_with("{}")) {
            values++->AppendTo(page, *places++);
        } else {
            page += pattern[brace];
        }
        pattern.remove_prefix(brace + 2);
    }
    return Markup::Trusted(page.append(pattern));
}

}  // namespace tarnwel::html
