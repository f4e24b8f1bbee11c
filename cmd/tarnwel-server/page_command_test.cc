/*
 * Runs the ui subcommand on a folder in memory and tests shellQuote by itself. The fixture's Run
 * folds output and failure into one string, so each expectation compares plain text. One test
 * stays with an empty folder. The other starts from a broken ui.json, repairs it with a reset and
 * follows the new code until a password takes its place.
 */
#include "cmd/tarnwel-server/page_command.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/text.h"
#include "internal/ui/store.h"
#include "platform/files/files.h"
#include "tests/kit/folder.h"

namespace tarnwel {
namespace {

using testing::StartsWith;

struct PageCommand : testing::Test {
    const kit::TemporaryFolder Folder{kit::TemporaryFolder::Place::Memory};

    // Gives the output or the failure.
    std::string Run(const std::string& verb, const std::vector<std::string>& more = {}) {
        // The extra words come last, after -dir and its value, so {"now"} is left over and the
        // failure names just "[now]".
        std::vector<std::string> words{verb, "-dir", Folder.Path()};
        words.insert(words.end(), more.begin(), more.end());
        std::string printed;
        const auto ended = runUI(words, [&](std::string_view text) { printed += text; });
        return ended ? printed : "failed: " + ended.error().Text();
    }
};

TEST_F(PageCommand, MakesNoFileAndRefusesWhatItDoesNotKnow) {
    EXPECT_EQ(Run("show"), "failed: usage: tarnwel-server ui code|reset [-dir DIR]");
    EXPECT_EQ(Run("reset", {"now"}), "failed: unexpected arguments: [now]");
    EXPECT_THAT(Run("code"), StartsWith("failed: no ui.json in " + Folder.Path() + " yet"));
    EXPECT_EQ(Run("reset"), "failed: no ui.json in " + Folder.Path() + ": nothing to reset");
    // Checked after all four failures, so neither verb may leave a file behind, not even an empty
    // one.
    EXPECT_TRUE(files::List(Folder.Path())->empty());
}

TEST_F(PageCommand, ResetRepairsADamagedFileAndPrintsTheNewCode) {
    Folder.Write("ui.json", "{");
    EXPECT_THAT(Run("code"), StartsWith("failed: ui.json: "));

    // The code has to be the last word that reset prints. The next Run and the store then read it
    // from the file, so the printed code must be the saved one.
    const std::string code(Words(Run("reset")).back());
    EXPECT_THAT(Run("code"), StartsWith("Web page setup code: " + code + "\n"));
    const auto store = ui::Store::Open(Folder / "ui.json", 1).value();
    EXPECT_TRUE(store->CheckSetupCode(code));

    ASSERT_TRUE(store->SetPassword("correct horse"));
    EXPECT_THAT(Run("code"), StartsWith("The web page has a password already."));
}

TEST(ShellQuote, LeavesAShellNothingToInterpret) {
    EXPECT_EQ(shellQuote("/var/lib/tarnwel-server"), "/var/lib/tarnwel-server");
    EXPECT_EQ(shellQuote("/home/$(me)"), "'/home/$(me)'");
    // An apostrophe can't stand inside single quotes: they close, an escaped apostrophe follows,
    // and they open again.
    EXPECT_EQ(shellQuote("Robin's home"), R"('Robin'\''s home')");
}

}  // namespace
}  // namespace tarnwel
