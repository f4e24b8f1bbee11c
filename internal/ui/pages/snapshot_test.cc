/*
 * Runs the snapshot page's requests against a kit::WebPage and checks both the answers and what is
 * staged in its folder. One test follows a snapshot from the download through staging, cancelling
 * and applying; another goes through the refusals. The Banner tests change saved state step by
 * step and look at which notice the pages show for it.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "internal/snapshot/restore.h"
#include "tests/kit/page/page.h"

namespace tarnwel::ui::pages {
namespace {

using kit::TextOf;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

struct SnapshotPages : testing::Test {
    // Gives the snapshot a file with known content, so its count reads 1 file and the restore can
    // be recognized by passcode 3.
    SnapshotPages() { Page.Folder.Write("setup.json", R"({"passcode":3})"); }

    kit::WebPage Page;

    http::Response Download(std::string password = "correct horse") {
        return Page.Post("/snapshot/download", {{"password", std::move(password)}});
    }
    http::Response Upload(std::string_view fileName, std::string_view file,
                          std::string_view password = "correct horse") {
        return Page.Send(
            {.Method = "POST",
             .Target = "/snapshot/restore",
             .Headers = {Page.Cookie(), {"Content-Type", "multipart/form-data; boundary=X"}},
             .Body = Format(
                 "--X\r\nContent-Disposition: form-data; name=\"file\"; "
                 "filename=\"{}\"\r\n\r\n{}\r\n"
                 "--X\r\nContent-Disposition: form-data; name=\"password\"\r\n\r\n{}\r\n--X--\r\n",
                 fileName, file, password)});
    }
};

TEST_F(SnapshotPages, ADownloadIsRestoredOrCalledOff) {
    Page.Config.Name = " Küche Pi #2\"";
    const auto file = Download();
    EXPECT_EQ(file.Headers.Get("Content-Disposition"),
              R"(attachment; filename="tarnwel-helper-k-che-pi-2-2026-10-17-1941.json")");

    EXPECT_THAT(TextOf(Upload("a.json", file.Body)),
                HasSubstr("Ready to restore 1 file from 17 Oct 2026 19:41"));
    EXPECT_TRUE(snapshot::Staged(Page.Config.Dir));
    EXPECT_THAT(
        TextOf(Upload("a.json", file.Body)),
        HasSubstr("Nothing changed: a restore already waits; cancel it before choosing another."));
    EXPECT_THAT(TextOf(Page.Post("/snapshot/cancel")),
                HasSubstr("The restore is off; nothing changed."));
    EXPECT_FALSE(snapshot::Staged(Page.Config.Dir));

    // Staged anew, because the cancel dropped it. setup.json is then overwritten, so only Apply
    // can bring the old content back.
    Upload("a.json", file.Body);
    Page.Folder.Write("setup.json", "{}");
    ASSERT_TRUE(snapshot::Apply(Page.Config.Dir));
    EXPECT_EQ(Page.Folder.Read("setup.json"), R"({"passcode":3})");
    EXPECT_THAT(TextOf(Page.Get("/snapshot")), HasSubstr("before-restore"));
}

TEST_F(SnapshotPages, RefusalsSayWhyAndStageNothing) {
    const auto file = Download().Body;
    // The requests run while the array is built, in the order of the rows. The first is refused
    // for size although its password is wrong too: its file alone has 30 << 20 = 31457280 bytes,
    // as much as MaxSnapshotUpload, and the form around it adds more.
    const struct {
        http::Response answer;
        const char* want;
    } cases[] = {
        {Upload("a.json", std::string(30 << 20, ' '), "wrong"),
         "That file is too big for a snapshot"},
        {Upload("", ""), "Choose a snapshot file first."},
        {Upload("a.json", "{}"), "Nothing changed: "},
        {Upload("a.json", file, "wrong"), "That isn't the password."},
        {Download("wrong"), "That isn't the password."},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(c.answer.Status, 400) << c.want;
        EXPECT_THAT(TextOf(c.answer), HasSubstr(c.want));
    }
    EXPECT_FALSE(snapshot::Staged(Page.Config.Dir));

    // Two rows above had their wrong password checked; with these three that makes five, so even
    // the right password is refused next. The oversized upload doesn't count, as it never got to
    // that check.
    for (int i = 0; i < 3; i++) Download("wrong");
    EXPECT_THAT(TextOf(Download()), HasSubstr("Too many wrong passwords."));
}

TEST(Banner, TellsOnEveryPageOfWhatWaitsForARestart) {
    kit::WebPage page;
    page.Folder.Write("setup.json", "{}");
    std::string devices = "a";
    page.Config.Running.Bridge = true;
    // Captures by reference, so each assignment to devices below acts as a change of the saved
    // devices.
    page.Config.SavedDevices = [&] { return devices; };
    page.Config.Files = {{.Name = "lamps.json"}};
    page.Config.Integrations = {
        {.ID = "x", .Submit = [](auto&&...) { return cards::StepResult(); }}};
    const auto banner = [&] { return kit::TextOf(page.Get("/account")); };
    constexpr auto take = "take effect when the helper restarts.";
    EXPECT_THAT(banner(), Not(HasSubstr(take)));

    devices = "a b";
    EXPECT_THAT(banner(), HasSubstr("Devices that were added, changed or removed take effect"));
    // The banner depends on the difference from what runs, so going back makes it disappear.
    devices = "a";
    EXPECT_THAT(banner(), Not(HasSubstr(take))) << "removed again";
    page.Folder.Write("bridge/lamps.json", "{ }");
    EXPECT_THAT(banner(), Not(HasSubstr(take))) << "as good as no file";
    page.Folder.Write("bridge/lamps.json", R"({"a":1})");
    EXPECT_THAT(banner(), HasSubstr(take));
    ASSERT_TRUE(snapshot::Stage(page.Config.Dir,
                                *snapshot::Take(page.Config.Dir, "", "", page.Config.Now())));
    // A waiting restore takes the place of the restart banner, although lamps.json still differs.
    EXPECT_THAT(banner(), AllOf(HasSubstr("A snapshot waits to be restored"),
                                HasSubstr("Don't restore"), Not(HasSubstr(take))));
    EXPECT_THAT(kit::TextOf(page.Get("/wizard")), HasSubstr("A snapshot waits"));
    EXPECT_THAT(kit::TextOf(page.Post("/add/x")), HasSubstr("A snapshot waits"));
    page.Post("/snapshot/cancel");
    EXPECT_THAT(banner(), Not(HasSubstr("A snapshot waits")));
}

TEST(Banner, AsksForNoRestartOverThePortOfABridgeThatStaysOff) {
    kit::WebPage page;
    page.Folder.Write(SettingsFile, R"({"bridge_port":5001})");
    EXPECT_THAT(kit::TextOf(page.Get("/account")), Not(HasSubstr("take effect")));
    // The port is the same in both files; turning the bridge on is what makes it matter.
    page.Folder.Write(SettingsFile, R"({"bridge_port":5001,"bridge":true})");
    EXPECT_THAT(kit::TextOf(page.Get("/account")), HasSubstr("take effect"));
}

}  // namespace
}  // namespace tarnwel::ui::pages
