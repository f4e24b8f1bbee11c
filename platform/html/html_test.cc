/*
 * Checks the escaping done by Write together with the compile-time checks in Pattern. The run-time
 * tests compare finished text for values in element text, quoted attributes, addresses and
 * queries. The static_asserts prove which patterns compile at all, and placeAfter drives the
 * scanner by hand, so that its idea of the context is tested without a value being written.
 */
#include "platform/html/html.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace tarnwel::html {
namespace {

TEST(Html, EscapesWhatIsNotMarkup) {
    // Holds all five characters that get escaped. `bold` was made by Write and is markup already,
    // so its tags pass unchanged.
    const std::string name = "<script>alert('\"&')</script>";
    const auto bold = Write("<b>{}</b>", 1.5);
    EXPECT_EQ(Write("<p title=\"{}\">{} of {}</p>", name, bold, 7).Text(),
              "<p title=\"&lt;script&gt;alert(&#39;&#34;&amp;&#39;)&lt;/script&gt;\">"
              "<b>1.5</b> of 7</p>");
}

TEST(Html, KeepsAddressesFromRunningScripts) {
    // A colon counts only where it could end a scheme: "page/a:b" has a slash before it and stays.
    // The address with a space and a line break is refused because browsers drop both and would
    // run it.
    const struct {
        const char* address;
        const char* want;
    } cases[] = {
        {"/device?a=b&c", "/device?a=b&amp;c"},
        {"page/a:b", "page/a:b"},
        {"http://10.0.0.7:80/", "http://10.0.0.7:80/"},
        {"HTTPS://x", "HTTPS://x"},
        {"javascript:alert(1)", "#"},
        {" java\nscript:alert(1)", "#"},
        {"data:text/html,x", "#"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(Write("<a href=\"{}\">", c.address).Text(),
                  "<a href=\"" + std::string(c.want) + "\">");
    }
    // Markup is exempt from the address check; a plain value that starts with "data:" becomes "#",
    // as above.
    const auto picture = Markup::Trusted("data:image/png;base64,AA==");
    EXPECT_EQ(Write("<img src=\"{}\">", picture).Text(),
              "<img src=\"data:image/png;base64,AA==\">");
}

TEST(Html, KeepsAValueInItsFieldOfTheQuery) {
    // The question mark in href turns the places after it into Query, where "&" becomes %26. The
    // one in title changes nothing, since title holds no address.
    EXPECT_EQ(
        Write(R"(<a href="{}?q={}&amp;n={}" title="?{}">)", "/a b", "x&n=1 #+", 2, "a b").Text(),
        R"(<a href="/a b?q=x%26n%3D1%20%23%2B&amp;n=2" title="?a b">)");
    EXPECT_EQ(Write(R"(<p hx-get="{}" hx-post="/a?b={}">)", "javascript:x", "c&d").Text(),
              R"(<p hx-get="#" hx-post="/a?b=c%26d">)");
}

template <size_t Size>
struct patternText {
    constexpr patternText(const char (&text)[Size]) { std::copy_n(text, Size, Text); }  // NOLINT
    char Text[Size]{};
};

// Pattern's constructor is consteval, so a refused pattern is no constant expression, and the
// concept is false instead of breaking the build.
template <patternText Text>
concept compilesWithTwoValues = requires {
    typename std::integral_constant<size_t, Pattern<false, false>(Text.Text).Text.size()>;
};

// A single brace would swallow the next character, and with it a place: the values would shift.
static_assert(compilesWithTwoValues<R"(<i>}}{}</i><a href="{}">)">);
static_assert(!compilesWithTwoValues<R"(<i>}{}</i><a href="{}">)">);
// Both places are counted; then the last brace meets the terminating zero, which is no second
// brace.
static_assert(!compilesWithTwoValues<"{}{}{">);

TEST(Html, BuildsPagesOfParts) {
    Markup list = Literal("<style>p { color: red }</style>");
    // The first place is in a tag outside quotes, where a plain string wouldn't compile.
    for (const char* item : {"a", "b&"}) list += Write("<li{}>{}", Markup(" class=x"), item);
    EXPECT_EQ(Write("{}<style>b {{ margin: 0 }}</style>", list).Text(),
              "<style>p { color: red }</style><li class=x>a<li class=x>b&amp;"
              "<style>b { margin: 0 }</style>");
}

// The context of a value that follows this markup.
constexpr place placeAfter(std::string_view markup) {
    scanner scanner;
    // Take gets the whole rest, not one character, because it looks ahead for "script" and
    // "style".
    for (size_t i = 0; i < markup.size(); i++) scanner.Take(markup.substr(i));
    return scanner.Where();
}

TEST(Html, KnowsWhereAValueStands) {
    const struct {
        const char* markup;
        place want;
    } cases[] = {
        {"<p>", place::Text},
        {"<p ", place::Tag},
        {"<p class=", place::Tag},
        {"<p class='", place::Value},
        {"<p class='x' id=\"", place::Value},
        {"<a class=\"x\" href=\"", place::Address},
        {"<a href=\"/x/", place::Value},
        {"<p onclick=\"f('", place::Code},
        {"<p onclick=\"f('')\">", place::Text},
        {"<p style=\"color:", place::Code},
        {"<script>let a = '", place::Code},
        {"<script>let a = '</b>", place::Code},
        {"<p\tonclick=\"", place::Code},
        {"<p hx-on:click=\"", place::Code},
        {"<script>a < b</script>", place::Text},
        {"<style>p { }</style><b>", place::Text},
    };
    for (const auto& c : cases) EXPECT_EQ(placeAfter(c.markup), c.want) << c.markup;
}

}  // namespace
}  // namespace tarnwel::html
