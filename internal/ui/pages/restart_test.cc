/*
 * Checks what a person sees while the program restarts, updates or looks for a new version. The
 * tests give a kit::WebPage the functions it is to call, and then follow the poll address out of
 * each answer. Asked of the same WebPage, that address finds the old run still there; asked of a
 * fresh one, it finds another run. The waiting time passes by moving the page's clock.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/kit/page/page.h"

namespace tarnwel::ui::pages {
namespace {

using namespace std::chrono_literals;
using kit::PollOf;
using kit::TextOf;
using testing::HasSubstr;
using testing::StartsWith;

TEST(Restart, BeginsAfterTheAnswerAndLeadsOnWhenAnotherRunAnswers) {
    // A path within the program is followed as it is. One that begins with two slashes would name
    // another host to a browser, so it becomes "/". With "stay" there is no redirect, and the page
    // shows the outcome itself.
    const struct {
        http::Form form;
        const char* leadsTo;
        const char* shows;
    } cases[] = {
        {{{"next", "/wizard?step=pair&a=b"}}, "/wizard?step=pair&a=b", ""},
        {{{"next", "//evil.example"}}, "/", ""},
        {{{"stay", "1"}}, "", "The helper is back Show its QR code"},
    };
    for (const auto& c : cases) {
        kit::WebPage page;
        page.Config.Restart = [] { return Error("busy"); };
        const auto asked = page.Post("/restart", c.form);
        EXPECT_EQ(page.Logged(), "ui: restart asked for from 192.168.1.50\n");
        // Restart is called after the answer has gone out, so its failure can't be in that answer
        // and lands in the log.
        asked.AfterSent();
        EXPECT_THAT(page.Logged(), HasSubstr("ui: restart: busy"));

        const auto notYet = page.Get(PollOf(asked));
        EXPECT_THAT(TextOf(notYet), StartsWith("Restarting…"));
        const auto back = kit::WebPage().Get(PollOf(notYet));
        EXPECT_EQ(back.Headers.Get("HX-Redirect"), c.leadsTo);
        EXPECT_EQ(TextOf(back), c.shows);
    }
    EXPECT_THAT(TextOf(kit::WebPage().Post("/restart")),
                StartsWith("This helper can't restart itself"));
}

TEST(Update, StartsOnlyForANewerVersionAndIsGivenFiveMinutes) {
    kit::WebPage page;
    UpdateInfo update{.Current = "1.0.0", .Latest = "1.0.0"};
    Result<void> start = Error("disk full");
    page.Config.Update = [&] { return update; };
    page.Config.StartUpdate = [&] { return start; };
    EXPECT_EQ(TextOf(page.Post("/update")), "There's no newer version to update to.");
    update.Newer = true;
    EXPECT_EQ(TextOf(page.Post("/update")), "The update couldn't start: disk full");

    start = {};
    const auto begun = page.Post("/update");
    // At exactly five minutes the page still waits, and one second more is too long. The answer
    // then has no poll address, so the asking ends.
    page.Clock.Advance(5min);
    const auto waiting = page.Get(PollOf(begun));
    EXPECT_THAT(TextOf(waiting), StartsWith("Updating…"));
    page.Clock.Advance(1s);
    const auto failed = page.Get(PollOf(waiting));
    EXPECT_THAT(TextOf(failed), StartsWith("The helper hasn't come back"));
    EXPECT_EQ(PollOf(failed), "");
    EXPECT_EQ(kit::WebPage().Get(PollOf(waiting)).Headers.Get("HX-Redirect"), "/settings");
    EXPECT_EQ(kit::WebPage().Post("/update").Status, 404);
}

TEST(Update, TheCardShowsTheResultOfTheCheck) {
    kit::WebPage page;
    UpdateInfo update;
    // Holds update by reference, so that each case below can swap the result.
    page.Config.CheckUpdate = [&](const Context&) { return update; };
    const auto now = page.Config.Now();
    const struct {
        UpdateInfo update;
        const char* want;
    } cases[] = {
        {{.Latest = "1", .Checked = now - 5min},
         "It's the latest. Look now Looking… Last looked 5 min ago."},
        {{.Checked = now, .Err = "a.test didn't answer (no route)."},
         "The last look didn't get through: a.test didn't answer (no route)."},
        {{.Latest = "2", .Newer = true, .Button = true}, "Version 2 is out. Update to 2"},
        {{.Latest = "2", .Newer = true, .Steps = "Run this:", .Command = "get it"},
         "is out. Run this: get it Look now"},
    };
    for (const auto& c : cases) {
        update = c.update;
        EXPECT_THAT(TextOf(page.Post("/update/check", {}, {{"HX-Request", "true"}})),
                    HasSubstr(c.want));
    }
    // Without htmx's header the answer is a redirect to the whole page, not the card alone.
    EXPECT_EQ(page.Post("/update/check").Headers.Get("Location"), "/settings");
}

}  // namespace
}  // namespace tarnwel::ui::pages
