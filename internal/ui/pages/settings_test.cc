/*
 * Checks the settings form from the browser's side: what a post saves, refuses or leaves alone,
 * and what the page then says. The tests post to a kit::WebPage and look at its answer and at the
 * settings file in its folder. Some posts are written by hand and lack the hidden values, so that
 * each field they carry counts as changed. Others are filled in from a drawn page, to cover pages
 * that have gone stale. The last test walks through the wizard.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <regex>

#include "platform/files/files.h"
#include "tests/kit/page/page.h"

namespace tarnwel::ui::pages {
namespace {

using testing::HasSubstr;
using testing::Not;

// The fixture's running settings as a browser posts them, with these fields in place of their own.
http::Form posted(const http::Form& changes = {}) {
    // The changes go in first, and a usual value is added only where its name is missing. Added
    // after a change of the same name, it would win, because the form takes the last value.
    auto form = changes;
    const http::Form usual{
        {"name", "Tarnwel Helper"}, {"tz", ""}, {"timers", "8"}, {"alerts", "4"}, {"dates", "2"},
        {"bridge-port", "51826"}};
    for (const auto& [name, value] : usual) {
        if (!form.Has(name)) form.Add(name, value);
    }
    return form;
}

Values saved(const kit::WebPage& page) { return LoadSettings(page.Folder / SettingsFile)->Values; }

TEST(SettingsPage, TellsWhetherWhatWasSavedWaitsForARestart) {
    const struct {
        const char* name;
        http::Form changes;
        bool waits;
    } cases[] = {
        {"nothing", {}, false},
        {"blanks", {{"name", " Tarnwel Helper "}, {"timers", " 8 "}}, false},
        {"the daily look", {{"check-updates", "0"}}, false},
        {"a count", {{"timers", "9"}}, true},
        {"an optional count", {{"modes", "1"}}, true},
        {"a box", {{"bridge", "1"}}, true},
    };
    // Blanks around a value are trimmed, so they make no difference to the running settings. The
    // daily look does change, but needs no restart. The other changes do.
    for (const auto& c : cases) {
        kit::WebPage page;
        const auto text = kit::TextOf(page.Post("/settings", posted(c.changes)));
        EXPECT_THAT(text, HasSubstr(c.waits ? "Saved. They take effect when the helper restarts. "
                                              "Restart its service to apply them. The helper"
                                            : "Saved. The helper"))
            << c.name;
        EXPECT_THAT(text, Not(HasSubstr("Saved settings"))) << "one notice is enough";
    }
}

TEST(SettingsPage, SavesNothingWhileAFieldIsWrongAndKeepsWhatWasTyped) {
    const struct {
        const char* field;
        const char* value;
        const char* want;
    } cases[] = {
        {"timers", "x", "A number."},
        {"timers", "4294967297", "A number."},
        {"timers", "50", "0 to 49."},
        {"modes", "-1", "0 to 9."},
        {"history-hours", "0", "1 to 168 hours (a week)."},
        {"camera-picture", "61", "0 to 60 minutes."},
        {"tz", "../etc/passwd", "Not a time zone this computer knows"},
    };
    // 4294967297 is 2 to the power of 32, plus 1. Cut down to 32 bits it would pass as 1, so it
    // must be refused as a number and not wrapped.
    for (const auto& c : cases) {
        SCOPED_TRACE(c.value);
        kit::WebPage page;
        const auto answer =
            page.Post("/settings", posted({{c.field, c.value}, {"name", "<Attic>"}}));
        EXPECT_THAT(kit::TextOf(answer), HasSubstr("Not saved. Check the marked settings."));
        EXPECT_THAT(kit::TextOf(answer), HasSubstr(c.want));
        EXPECT_THAT(answer.Body,
                    testing::ContainsRegex(
                        Format(R"(name="{}"[^>]* aria-invalid.* value="{}")", c.field, c.value)));
        // The sound field keeps its new text as well, escaped for HTML.
        EXPECT_THAT(answer.Body, HasSubstr(R"(value="&lt;Attic&gt;")"));
        EXPECT_FALSE(files::Exists(page.Folder / SettingsFile));
    }
}

TEST(SettingsPage, AsksBeforeHomeLosesAccessories) {
    kit::WebPage page;
    // 12 timers are saved but 8 are running, so going to 8 takes nothing from Home and is saved
    // without a question. After that 8 are both saved and running, and 5 would take 3 away.
    page.Folder.Write(SettingsFile, R"({"timers":12,"modes":3})");
    page.Post("/settings", posted({{"timers", "8"}}));
    EXPECT_EQ(saved(page).Timers, 8) << "Home has only 8 yet";

    const http::Form fewer{{"timers", "5"}, {"tz", "europe/berlin"}};
    EXPECT_THAT(kit::TextOf(page.Post("/settings", posted(fewer))),
                HasSubstr("3 accessories would leave Home."));
    // The refused post has changed nothing. Sent again with the confirmation, it saves both
    // fields, the time zone in the database's spelling.
    EXPECT_EQ(saved(page).Timers, 8);

    auto confirmed = posted(fewer);
    confirmed.Add("confirm", "1");
    page.Post("/settings", confirmed);
    EXPECT_EQ(saved(page).Timers, 5);
    EXPECT_EQ(saved(page).TimeZone, "Europe/Berlin");
}

TEST(SettingsPage, KeepsWhatAFormDoesNotCarry) {
    kit::WebPage page;
    page.Folder.Write(
        SettingsFile,
        R"({"history_hours":24,"camera_picture_minutes":5,"modes":2,"check_updates":false,)"
        R"("bridge":true,"ntfy":"https://ntfy.example/t"})");
    // This post has no field for any of the settings checked below, so they must come through as
    // they were.
    page.Post("/settings", posted());
    const auto settings = saved(page);
    EXPECT_EQ(settings.HistoryHours, 24);
    EXPECT_EQ(settings.CameraPicture, 5);
    EXPECT_EQ(settings.Modes, 2);
    EXPECT_EQ(settings.CheckUpdates, false);
    EXPECT_EQ(settings.Ntfy, "https://ntfy.example/t");
    EXPECT_EQ(settings.Bridge, true);

    // A ticked box posts "0" and then "1", and the last one counts, so this turns it on. A lone
    // "0" turns the bridge off.
    page.Post("/settings",
              posted({{"check-updates", "0"}, {"check-updates", "1"}, {"bridge", "0"}}));
    EXPECT_EQ(saved(page).CheckUpdates, true);
    EXPECT_EQ(saved(page).Bridge, false);
}

// What a browser posts of the page as it stands, with these fields changed.
http::Form fill(const http::Response& page, const http::Form& changes) {
    http::Form form;
    // Takes the type and the name from each input, hidden ones included, which is how the values
    // shown earlier get posted back. It relies on type coming first in the tag. A select isn't
    // matched, so the time zone isn't posted and stays as it is.
    const std::regex input(R"re(<input type="(\w+)"[^>]* name="([^"]*)"([^>]*)>)re");
    const std::regex value(R"re( value="([^"]*)")re");
    const auto& body = page.Body;
    for (std::sregex_iterator at(body.begin(), body.end(), input), end; at != end; ++at) {
        const auto attributes = at->str();
        // Like a browser, leaves out a box that isn't ticked; the hidden "0" before it is still
        // sent.
        const bool sends = at->str(1) != "checkbox" || attributes.ends_with(" checked>");
        std::smatch found;
        // The match points into attributes, so that string needs a name of its own and must live
        // as long as the match is used. An input without a value posts an empty one.
        std::regex_search(attributes, found, value);
        // A changed name loses all its inputs from the page, so that the new text is the only
        // value posted for it.
        if (sends && !changes.Has(at->str(2))) form.Add(at->str(2), found.str(1));
    }
    for (const auto& [name, text] : changes) form.Add(name, text);
    return form;
}

TEST(SettingsPage, SavesOnlyWhatThePersonHasChangedOnAnOldPage) {
    kit::WebPage page;
    const auto old = page.Get("/settings");
    // The file changes after the page was drawn, so the page posts outdated values that nobody
    // touched. They must not overwrite these.
    page.Folder.Write(SettingsFile,
                      R"({"timers":20,"modes":2,"bridge":true,"check_updates":false})");
    const auto refused = page.Post("/settings", fill(old, {{"alerts", "x"}}));
    EXPECT_THAT(kit::TextOf(refused), HasSubstr("A number."));
    // Filled in from the refused answer, which must still hide the saved number of alerts and not
    // the "x". Then the 9 counts as a change, and it is the only thing added to the file.
    page.Post("/settings", fill(refused, {{"alerts", "9"}}));
    EXPECT_EQ(page.Folder.Read(SettingsFile), R"({
  "timers": 20,
  "alerts": 9,
  "modes": 2,
  "bridge": true,
  "check_updates": false
}
)");
}

TEST(SettingsPage, TellsWhenItReplacedADamagedFile) {
    kit::WebPage page;
    // A lone brace is not valid JSON, so the old file can't be read when the new one is saved.
    page.Folder.Write(SettingsFile, "{");
    EXPECT_THAT(kit::TextOf(page.Post("/settings", posted({{"timers", "9"}}))),
                HasSubstr("The old file is kept as config.json.bad."));
}

TEST(SettingsPage, NeitherReadsNorWritesWhatTheCommandLineGave) {
    kit::WebPage page;
    page.Config.Locked = {"timers", "alerts", "bridge"};
    page.Config.Running.Bridge = true;
    page.Folder.Write(SettingsFile, R"({"timers":20})");

    // Neither the 30 nor the "x" is looked at, so the post succeeds. Timers keep the 20 from the
    // file, and alerts and bridge aren't written. The other usual fields are written because this
    // post lacks the hidden values that would mark them as untouched.
    const auto answer = page.Post("/settings", posted({{"timers", "30"}, {"alerts", "x"}}));
    EXPECT_THAT(kit::TextOf(answer), HasSubstr("Saved. The helper"));
    EXPECT_THAT(kit::TextOf(answer), HasSubstr("set by -timers"));
    EXPECT_EQ(page.Folder.Read(SettingsFile), R"({
  "name": "Tarnwel Helper",
  "tz": "",
  "timers": 20,
  "dates": 2,
  "bridge_port": 51826
}
)");
}

TEST(SettingsPage, ShowsAFailureToSaveAndNoSecret) {
    kit::WebPage page;
    page.Config.Running.Ntfy = "https://ntfy.example/secret-topic";
    // Puts a file below config.json, which makes that a directory, so that saving must fail.
    page.Folder.Write("config.json/in-the-way", "");
    const auto answer = page.Post("/settings", posted());
    EXPECT_THAT(kit::TextOf(answer), HasSubstr("is a directory"));
    EXPECT_THAT(kit::TextOf(answer), Not(HasSubstr("Saved.")));
    EXPECT_THAT(answer.Body, Not(HasSubstr("secret-topic")));
}

TEST(Wizard, LeadsFromTheSettingsOverARestartToTheDashboard) {
    kit::WebPage page(kit::WebPage::State::New);
    ASSERT_TRUE(page.Store->SetPassword(kit::WebPage::Password));
    page.Config.Restart = [] { return Result<void>(); };
    // Matches the folded part only while it is closed, as an open one has another attribute before
    // the bracket.
    constexpr auto folded = R"(id="more-settings">)";
    const auto first = page.Get("/wizard?step=nonsense");
    EXPECT_THAT(kit::TextOf(first), HasSubstr("Name in Home"));
    EXPECT_THAT(first.Body, HasSubstr(R"(<option value="Europe/Berlin">)"));
    // The bridge's field comes before the fold and the timers' after it, so a new owner sees the
    // first and has to open the rest.
    EXPECT_LT(first.Body.find(R"(name="bridge")"), first.Body.find(folded));
    EXPECT_LT(first.Body.find(folded), first.Body.find(R"(name="timers")"));
    EXPECT_THAT(kit::TextOf(page.Get("/wizard?step=apply")), HasSubstr("these settings already"));

    // An empty text isn't a number. The field lies in the folded part, which must therefore come
    // back open.
    const auto wrong = page.Post("/wizard", posted({{"step", "helper"}, {"dates", ""}}));
    EXPECT_THAT(kit::TextOf(wrong), HasSubstr("Check the marked settings."));
    EXPECT_THAT(wrong.Body, HasSubstr(R"(id="more-settings" open>)"));
    EXPECT_EQ(
        page.Post("/wizard", posted({{"step", "helper"}, {"dates", "3"}})).Headers.Get("Location"),
        "/wizard?step=apply");
    // 3 has been saved where 2 is running, so this step now offers a restart, and that leads on to
    // pairing.
    EXPECT_THAT(page.Get("/wizard?step=apply").Body,
                HasSubstr(R"(name="next" value="/wizard?step=pair")"));

    // Saving the settings doesn't end the wizard; the last button does.
    EXPECT_FALSE(page.Store->WizardDone());
    EXPECT_EQ(page.Post("/wizard", {{"step", "finish"}}).Headers.Get("Location"), "/");
    EXPECT_TRUE(page.Store->WizardDone());
}

}  // namespace
}  // namespace tarnwel::ui::pages
