/*
 * Posts the account page's forms to a kit::WebPage and checks what the answer says and which
 * cookies still sign in afterwards. The tests cover refused changes, the end of sessions, and a
 * store that can't write. Each test builds its own page, whose password starts as "correct horse".
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/files/files.h"
#include "tests/kit/page/page.h"

namespace tarnwel::ui::pages {
namespace {

using kit::TextOf;
using testing::HasSubstr;

http::Response change(kit::WebPage& page, std::string current, std::string password,
                      std::string confirm) {
    return page.Post("/account", {{"action", "password"},
                                  {"current", std::move(current)},
                                  {"password", std::move(password)},
                                  {"confirm", std::move(confirm)}});
}

// A cookie counts as signed in if the account page answers it with 200.
bool signsIn(kit::WebPage& page, std::string cookie) {
    return page.Send({.Target = "/account", .Headers = {{"Cookie", std::move(cookie)}}}).Status ==
           200;
}

TEST(AccountPage, KeepsThePasswordUnlessAllIsRight) {
    kit::WebPage page;
    EXPECT_THAT(TextOf(change(page, "correct horse", "a new password", "another")),
                HasSubstr("The new passwords don't match."));
    // "too short" has 9 characters, one below the minimum.
    EXPECT_THAT(TextOf(change(page, "correct horse", "too short", "too short")),
                HasSubstr("the password must be at least 10 characters."));
    for (int i = 0; i < 5; i++) {
        EXPECT_THAT(TextOf(change(page, "wrong", "a new password", "a new password")),
                    HasSubstr("The current password isn't right."));
    }
    // Five wrong tries were each answered as wrong. Now even the right password meets the block.
    EXPECT_THAT(TextOf(change(page, "correct horse", "a new password", "a new password")),
                HasSubstr("Too many wrong passwords. Try again in 16 minutes."));
    // Asks the store directly, as the page is blocked by now.
    EXPECT_TRUE(page.Store->CheckPassword("correct horse"));
}

TEST(AccountPage, ANewPasswordShutsOutAllButThisBrowser) {
    kit::WebPage page;
    const auto other = page.Cookie().Value;
    // Gives the home a sender, so that the empty SenderID at the end shows that the change has
    // cleared it.
    page.Home.Put({}, "app", "Phone", page.Clock.Now());
    const auto answer = change(page, "correct horse", "a new password", "a new password");
    EXPECT_THAT(TextOf(answer), HasSubstr("Password changed."));
    EXPECT_TRUE(signsIn(page, answer.Headers.Get("Set-Cookie")));
    EXPECT_FALSE(signsIn(page, other));
    EXPECT_EQ(page.Home.View(page.Config.Now()).SenderID, "");
}

TEST(AccountPage, SigningOutEverywhereEndsThisSessionToo) {
    kit::WebPage page;
    const auto other = page.Cookie().Value;
    const auto answer = page.Post("/account", {{"action", "everywhere"}});
    EXPECT_EQ(answer.Headers.Get("Location"), "/login");
    // Whatever cookie the answer sets, even an empty one, must not sign in.
    EXPECT_FALSE(signsIn(page, answer.Headers.Get("Set-Cookie")));
    EXPECT_FALSE(signsIn(page, other));
}

TEST(AccountPage, ChangesTakeEffectWithoutADiskAndThePageSaysSo) {
    const http::Form posts[] = {
        {{"action", "everywhere"}},
        {{"action", "password"},
         {"current", "correct horse"},
         {"password", "a new password"},
         {"confirm", "a new password"}},
    };
    for (const auto& post : posts) {
        SCOPED_TRACE(post.Get("action"));
        // A new page for each post, since the first post ends the sessions.
        kit::WebPage page;
        const auto other = page.Cookie().Value;
        // With its folder gone, the store can change its state in memory but not write it.
        ASSERT_TRUE(files::RemoveTree(page.Folder.Path()));
        const auto answer = page.Post("/account", post);
        EXPECT_THAT(TextOf(answer), HasSubstr("done, but not saved yet"));
        EXPECT_FALSE(signsIn(page, other));
        // Has looks for a field of that name, not for the action's value, so it is true for the
        // second post only. That one keeps this browser in; the other signs it out as well.
        EXPECT_EQ(signsIn(page, answer.Headers.Get("Set-Cookie")), post.Has("password"));
        EXPECT_EQ(page.Store->CheckPassword("a new password"), post.Has("password"));
    }
}

}  // namespace
}  // namespace tarnwel::ui::pages
