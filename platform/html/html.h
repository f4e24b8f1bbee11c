#pragma once

#include <string>
#include <string_view>
#include <type_traits>

#include "base/text.h"
#include "platform/html/pattern.h"

// Builds pages out of the program's own markup and values from anywhere:
//
//     const auto row = html::Write(R"(<li><a href="{}">{}</a></li>)", device.Page, device.Name);
//
// Every value is escaped unless it is Markup already. The compiler refuses other values where
// escaping can't help: in a tag outside quotes, in scripts and style sheets. An address (href, src,
// action, hx-get, hx-post) that isn't relative, http, https or mailto becomes "#". After the
// question mark of an address, as in href="/logs?q={}", a value is percent-encoded; in its path it
// is not.
namespace tarnwel::html {

// A text that is known when the program is compiled, so no stranger wrote it.
struct Literal {
    consteval Literal(const char* text) : Text(text) {}  // NOLINT
    std::string_view Text;
};

class Markup {
public:
    Markup() = default;
    Markup(Literal text) : text(text.Text) {}  // NOLINT
    // For text that is safe for a reason that only the caller knows.
    static Markup Trusted(std::string text);

    const std::string& Text() const { return text; }
    std::string Release() && { return std::move(text); }  // the same without a copy
    bool IsEmpty() const { return text.empty(); }
    Markup& operator+=(const Markup& more);

private:
    std::string text;
};

// For texts and for attributes in quotes.
std::string Escape(std::string_view text);
void AppendEscaped(std::string& to, std::string_view text);

class value {
public:
    value(const Markup& markup) : markup(&markup) {}  // NOLINT
    template <class T>
    value(const T& plain) : plain(FormatValue(plain)) {}  // NOLINT

    void AppendTo(std::string& page, place where) const;

private:
    const Markup* markup = nullptr;
    FormatValue plain = false;
};

Markup fill(std::string_view pattern, const place* places, const value* values);

// Fills the places "{}" of a pattern with values. "{{" and "}}" stand for braces; a single one is
// refused.
template <class... T>
Markup Write(std::type_identity_t<Pattern<std::is_same_v<T, Markup>...>> pattern,
             const T&... values) {
    const value list[] = {value(values)..., value(false)};
    return fill(pattern.Text, pattern.Places.data(), list);
}

}  // namespace tarnwel::html
