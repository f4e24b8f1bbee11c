/*
 * Posts right and wrong tokens to a page with a stand-alone CallHook that counts its presses, and
 * compares the answers.
 */
#include <gtest/gtest.h>

#include "platform/http/wire.h"
#include "tests/kit/page/page.h"

namespace tarnwel::ui::pages {
namespace {

TEST(Hooks, AWrongTokenLooksLikeAMissingPageAndGuessingStops) {
    kit::WebPage page;
    int presses = 0;
    page.Config.CallHook = [&](std::string_view token) {
        return token == "right" ? std::optional(++presses) : std::nullopt;
    };
    const auto post = [&](std::string target) {
        return page.Send({.Method = "POST", .Target = std::move(target)});
    };

    EXPECT_EQ(post("/hook/right").Status, 204);
    // Only a POST presses, so merely opening the address in a browser does nothing.
    EXPECT_EQ(page.Send({.Target = "/hook/right"}).Status, 405);
    for (int i = 0; i < 5; i++) {
        EXPECT_EQ(http::MessageText(post("/hook/wrong")), http::MessageText(post("/nowhere")));
    }
    // After five wrong tokens even the right one is refused, and the count stays at 1.
    const auto blocked = post("/hook/right");
    EXPECT_EQ(blocked.Status, 429);
    EXPECT_EQ(blocked.Headers.Get("Retry-After"), "901");
    EXPECT_EQ(presses, 1);
    EXPECT_EQ(page.Post("/login", {{"password", "correct horse"}}).Status, 303);
}

}  // namespace
}  // namespace tarnwel::ui::pages
