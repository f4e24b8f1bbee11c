/*
 * Drives the sign-in pages through kit::WebPage and judges the answers by their text, Location and
 * Set-Cookie headers. FirstVisit starts without a password and reads the setup code from the
 * store's file; the other tests start with a password that is set. They cover the life of the
 * code, the shared limit on wrong attempts, where a sign-in may lead and which cookies it sets or
 * ends.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/kit/page/page.h"

namespace tarnwel::ui::pages {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;

const std::string password(kit::WebPage::Password);

struct FirstVisit : testing::Test {
    kit::WebPage Page{kit::WebPage::State::New};
    // Page has to be declared first: members are initialized in order, and the code is read from
    // the file in its folder.
    const std::string Code = FormatCode(ReadSetupCode(Page.Folder / StoreFile).value());

    http::Response Submit(const std::string& code, const std::string& first,
                          const std::string& again) {
        return Page.Post("/setup", {{"code", code}, {"password", first}, {"confirm", again}});
    }
};

TEST_F(FirstVisit, TheCodeStaysGoodUntilAPasswordIsSet) {
    const struct {
        std::string code, password, again;
        const char* want;
    } cases[] = {
        {"", password, password, "That isn't the setup code."},
        {Code + "A", password, password, "That isn't the setup code."},
        {Code, password, password + " ", "The passwords don't match."},
        {Code, "123456789", "123456789", "the password must be at least 10 characters."},
        {Code, std::string(1025, 'a'), std::string(1025, 'a'), "the password is too long."},
    };
    // The rows share one Page, so this also shows that no refusal uses the code up: the submission
    // after the loop still succeeds with it.
    for (const auto& c : cases) {
        const auto answer = Submit(c.code, c.password, c.again);
        EXPECT_THAT(kit::TextOf(answer), HasSubstr(c.want));
        EXPECT_THAT(answer.Body, HasSubstr(c.code));
        EXPECT_FALSE(answer.Headers.Has("Set-Cookie")) << c.want;
    }

    const auto answer = Submit(" " + LowerCase(Code), password, password);
    EXPECT_EQ(answer.Headers.Get("Location"), "/wizard");
    EXPECT_TRUE(answer.Headers.Has("Set-Cookie"));
    // The whole log is this one line, so the five refusals above wrote nothing.
    EXPECT_EQ(Page.Logged(), "ui: password set from 192.168.1.50\n");

    EXPECT_EQ(Submit(Code, "another password", "another password").Headers.Get("Location"), "/");
    EXPECT_TRUE(Page.Store->CheckPassword(password));
}

TEST_F(FirstVisit, WrongCodesAndWrongPasswordsCountTogether) {
    // Four wrong codes and, further down, one wrong password make five, which starts the wait. The
    // good code between them doesn't reset the count.
    for (int i = 0; i < 4; i++) Submit("WRONG", password, password);
    Submit(Code, password, password);
    Page.Clock.Advance(5s);
    EXPECT_THAT(kit::TextOf(Page.Post("/login", {{"password", "wrong"}})),
                HasSubstr("That isn't the password."));

    const auto blocked = Page.Post("/login", {{"password", password}});
    EXPECT_THAT(kit::TextOf(blocked),
                HasSubstr("Too many wrong passwords. Try again in 15 minutes."));
    EXPECT_FALSE(blocked.Headers.Has("Set-Cookie"));
}

TEST(SignIn, APasswordClearedOnTheComputerEndsTheWaitForItsOwner) {
    kit::WebPage page;
    for (int i = 0; i < 6; i++) page.Post("/login", {{"password", "wrong"}});
    const auto code = Reset(page.Folder / StoreFile).value();
    const http::Form right{{"code", code}, {"password", password}, {"confirm", password}};

    // This form has no password, yet the answer is about the code, because that is checked first.
    // It also shows that the wait after the six wrong passwords is over.
    EXPECT_THAT(kit::TextOf(page.Post("/setup", {{"code", "WRONG"}})),
                HasSubstr("That isn't the setup code."));
    EXPECT_EQ(page.Post("/setup", right).Headers.Get("Location"), "/wizard");
}

TEST(SignIn, LeadsOnOnlyWithinTheSite) {
    // A browser drops tabs and reads a backslash as a slash, so the rows with them would lead to
    // //evil.example, another host. The line break would start a new header.
    const std::pair<const char*, const char*> cases[] = {
        {"/logs?q=a%20b", "/logs?q=a%20b"},
        {"", "/"},
        {"//evil.example", "/"},
        {"https://evil.example/", "/"},
        {"/\\evil.example", "/"},
        {"/\t/evil.example", "/"},
        {"/\r\nSet-Cookie: a=b", "/"},
    };
    kit::WebPage page;
    for (const auto& [next, want] : cases) {
        EXPECT_EQ(
            page.Post("/login", {{"password", password}, {"next", next}}).Headers.Get("Location"),
            want)
            << next;
    }
}

TEST(SignIn, NamesTheCookieAfterThePortOfTheHostAndNothingElse) {
    // Only digits after the host count as a port. The colons within a bracketed address don't, and
    // the last row would otherwise add an attribute to the cookie.
    const std::pair<const char*, const char*> cases[] = {
        {"box:8750", "tarnwel_session_8750="}, {"[fd00::1]:80", "tarnwel_session_80="},
        {"box", "tarnwel_session="},           {"[fd00::1]", "tarnwel_session="},
        {"box:", "tarnwel_session="},          {"box:1; Domain=example", "tarnwel_session="},
    };
    kit::WebPage page;
    for (const auto& [host, want] : cases) {
        const auto answer = page.Post("/login", {{"password", password}}, {{"Host", host}});
        EXPECT_THAT(answer.Headers.Get("Set-Cookie"), testing::StartsWith(want)) << host;
    }
}

TEST(SignIn, SigningOutOverTlsAlsoEndsTheSessionOfPlainHttp) {
    kit::WebPage page;
    // Only the secure cookie is sent, yet the answer has to end the plain one as well.
    const http::Header cookie{"Cookie", "__Secure-" + page.Cookie().Value};
    const auto answer =
        page.Send({.Method = "POST", .Target = "/logout", .Headers = {cookie}, .Secure = true});
    EXPECT_THAT(answer.Headers.All("Set-Cookie"),
                testing::UnorderedElementsAre(testing::StartsWith("__Secure-tarnwel_session=;"),
                                              testing::StartsWith("tarnwel_session=;")));
}

TEST(SignIn, SigningOutRemovesTheCookieInsteadOfRenewingIt) {
    kit::WebPage page;
    const auto answer = page.Post("/logout");
    EXPECT_EQ(answer.Headers.Get("Location"), "/login");
    // ElementsAre demands exactly one Set-Cookie header, so a renewed session next to the removal
    // would fail.
    EXPECT_THAT(answer.Headers.All("Set-Cookie"), testing::ElementsAre(HasSubstr("Max-Age=0")));
}

}  // namespace
}  // namespace tarnwel::ui::pages
