/*
 * Checks the page rewriting with small snippets. The helper `rewritten` runs one through a site
 * with the base "/d" and four folders, as if it stood at "/logs/", and the results are compared
 * with the expected text or searched for parts of it. fillDiv is tested directly.
 */
#include "internal/ui/demo/rewrite.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace tarnwel::ui::demo {
namespace {

std::string rewritten(std::string_view page, const Maker& maker = {}) {
    const staticSite site{"/d", {"/", "/range-1h/", "/logs/", "/files/a-json/"}, maker};
    const auto result = site.Rewrite(page, "/logs/");
    // A failure comes back as its text, so one table covers both pages and errors.
    return result ? *result : result.error().Text();
}

TEST(Demo, RewritesPages) {
    // The wizard isn't among the folders, so its link goes to "/d/". The div's case has a ">"
    // within quotes and "hx-a" outside the tag, neither of which may be mistaken for part of the
    // markup.
    const std::pair<const char*, const char*> cases[] = {
        {R"(<a href="/?range=1h"><a href="/?range=6h">)",
         R"(<a href="/d/range-1h/"><a href="/d/">)"},
        {R"(<a href="/files/a.json?raw=1#x">)", R"(<a href="/d/files/a-json/">)"},
        {R"(<a href="/logs.txt"><a href="/wizard">)", R"(<a href="/d/logs/"><a href="/d/">)"},
        {R"(<img src="/static/icon.svg?v=1" alt="">)", R"(<img src="/d/icon.svg" alt="">)"},
        {R"(<a href="https://a.example/"><a href="#main"><path d="M0 0"/>)",
         R"(<a href="https://a.example/"><a href="#main"><path d="M0 0" />)"},
        {"<meta name=\"htmx-config\" content='{\"a\":1}'>\n<script>a<b</script>\n<meta name=\"x\">",
         R"(<meta name="x">)"},
        {R"(<div hx-get="/x" id="a" hx-vals='{"a":">"}'> hx-a="b")", R"(<div id="a"> hx-a="b")"},
        {R"(<form method="post" class="row" action="/restart"><input name="password" required>)",
         R"(<form method="get" action="/d/" class="row"><input required>)"},
        {R"(<form hx-post="/x">)", R"(<form method="get" action="/d/logs/">)"},
        {R"(<img src="data:image/png;base64,AA">)", "the page has an inline image"},
        {R"(<p title="<script>">)", "a script is left"},
    };
    for (const auto& [page, want] : cases) EXPECT_EQ(rewritten(page), want);
}

TEST(Demo, LinksToTheMakerOnlyIfThereIsOne) {
    constexpr auto page = "<title>Log</title><body><svg><title>a bar</title></svg>";
    EXPECT_THAT(rewritten(page), testing::Not(testing::HasSubstr("href")));
    const auto linked =
        rewritten(page, {"https://a.example", "https://a.example/helper", {"https://b.example"}});
    // The last part shows that the head lines went in behind the first title but not behind the
    // graph's.
    for (const auto* part :
         {R"(<link rel="canonical" href="https://a.example/d/logs/">)",
          R"(<a href="https://a.example/helper">Pendrake Helper</a>’s page)",
          R"(<a href="https://b.example">b.example</a>)", "a bar</title></svg>"}) {
        EXPECT_THAT(linked, testing::HasSubstr(part));
    }
}

TEST(Demo, FillsAnElementUpToItsOwnEnd) {
    EXPECT_EQ(fillDiv(R"(<div><div id="a"><div>x</div>y</div>z</div>)", "a", "new"),
              R"(<div><div id="a">new</div>z</div>)");
    // The inner div takes the one end tag, so the element itself is never closed and the page
    // stays as it was.
    EXPECT_EQ(fillDiv(R"(<div id="a"><div></div>)", "a", "new"), R"(<div id="a"><div></div>)");
}

}  // namespace
}  // namespace tarnwel::ui::demo
