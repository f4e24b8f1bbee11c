/*
 * Calls the whole program with arguments and a fake console, and checks its result, its output and
 * what it leaves on the disk. No call here gets as far as serving. Within a test the runs share
 * one folder, so a later run meets the files of an earlier one, while Printed holds the output of
 * the last run only.
 */
#include "cmd/tarnwel-server/run.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>

#include "internal/drivers/all/all.h"
#include "platform/files/files.h"
#include "tests/kit/console.h"
#include "tests/kit/folder.h"
#include "tests/kit/octets.h"

namespace tarnwel {
namespace {

struct Program : testing::Test {
    SystemClock Clock;
    kit::TemporaryFolder Folder{kit::TemporaryFolder::Place::Memory};
    std::string Printed;

    std::string Run(const std::vector<std::string>& arguments) {
        kit::FakeConsole console;
        const auto ended = run(Context::Root(Clock), arguments, console);
        Printed = console.Output;
        return kit::Show(ended);
    }
};

TEST_F(Program, ShowsThePairingCodeWithoutANetwork) {
    // Neither folder exists yet, so the run has to make both.
    const auto state = Folder / "deep/state";
    EXPECT_EQ(Run({"-pin", "-dir", state}), "ok");
    const auto first = Printed;
    EXPECT_TRUE(first.starts_with("Setup code: ")) << first;
    // The same output again shows that the first run saved its code and the second one loaded it.
    EXPECT_EQ(Run({"-pin", "-dir", state}), "ok");
    EXPECT_EQ(Printed, first);
    struct stat about {};
    ASSERT_EQ(stat(state.c_str(), &about), 0);
    EXPECT_EQ(about.st_mode & 0777, 0700);
}

// A setup code made now would block the restore.
TEST_F(Program, MakesNoCodeWhileARestoreIsHalfDone) {
    // This file alone makes the restore count as begun.
    Folder.Write("restore/.moving", "");
    EXPECT_EQ(Run({"-pin", "-dir", Folder.Path()}),
              "a snapshot is half restored; start tarnwel-server once to finish that");
    // The refusal must come before the first write, here and for the bridge's folder below.
    EXPECT_FALSE(files::Exists(Folder / "setup.json"));
    EXPECT_EQ(Run({"bridge", "pin", "-dir", Folder.Path()}),
              "a snapshot is half restored; start tarnwel-server once to finish that");
    EXPECT_FALSE(files::Exists(Folder / "bridge"));
}

// When the superuser runs a subcommand on the service's folder, the service's user must gain no
// rights.
TEST_F(Program, ASubcommandHasOnlyTheRightsOfTheFoldersOwner) {
    const auto state = Folder / "state";
    ASSERT_TRUE(files::MakeFolders(state) && files::MakeFolders(Folder / "system"));
    // The other user must be able to pass through the temporary folder, or the failures below
    // would prove nothing about the links.
    ASSERT_EQ(chmod(Folder.Path().c_str(), 0755), 0);
    if (chown(state.c_str(), 1234, 1235) != 0) GTEST_SKIP() << "needs the superuser";
    const std::vector<std::string> add = {"mqtt", "add", "-host", "broker", "-dir", state};
    const auto accounts = state + "/bridge/accounts.json";

    // The link leads from the service's folder into one of the superuser's. With the superuser's
    // rights the command would write there; with the owner's it must fail and leave that folder
    // empty.
    std::filesystem::create_symlink("../system", state + "/bridge");
    EXPECT_NE(Run({"bridge", "pin", "-dir", state}), "ok");
    EXPECT_TRUE(std::filesystem::is_empty(Folder / "system"));

    ASSERT_TRUE(files::Remove(state + "/bridge"));
    // The counterpart without a link: the same rights suffice in the owner's own folder, and the
    // new file belongs to that owner.
    EXPECT_EQ(Run(add), "ok");
    struct stat about {};
    ASSERT_EQ(stat(accounts.c_str(), &about), 0);
    EXPECT_EQ(about.st_uid, 1234U);

    Folder.Write("system/secret.json", R"({"key": "sesame"})");
    ASSERT_TRUE(files::Remove(accounts));
    // Now the file itself is a link, to one that the owner may not read. The open has to fail, so
    // nothing of its content can get into the output.
    std::filesystem::create_symlink(Folder / "system/secret.json", accounts);
    EXPECT_EQ(Run(add), "open " + accounts + ": permission denied");
    // The lower rights last only as long as the subcommand.
    EXPECT_EQ(geteuid(), 0U);
}

TEST(Drivers, NamesDifferFromSubcommands) {
    const auto drivers = all::Drivers();
    auto words = ownWords();
    // Subcommands are tried before drivers, so a driver named "update" could never be reached.
    // These two words are kept free as well.
    words.insert(words.end(), {"help", "remove"});
    for (const auto word : words) {
        EXPECT_FALSE(drivers.Find(word) != nullptr || drivers.FindAbsent(word) != nullptr) << word;
    }
}

TEST_F(Program, EndsWithoutServing) {
    EXPECT_EQ(Run({"-help"}), "ok");
    EXPECT_NE(Printed.find("-bridge-port"), std::string::npos);
    EXPECT_NE(Printed.find("of its own: bridge, "), std::string::npos);
    EXPECT_EQ(Printed.find("kasa"), std::string::npos);
    EXPECT_EQ(Run({"kasa", "add"}), "kasa: this version has no such driver");
    // Without a second word "bridge" is no subcommand, so it falls through to the option parser,
    // which refuses it.
    EXPECT_EQ(Run({"bridge"}), "unexpected arguments: [bridge]");
    // Printed is passed by reference and read only after Run has returned, so this is the output
    // of the same run.
    EXPECT_EQ(Run({"-version"}) + Printed, "ok1.0.359\n");
    EXPECT_EQ(Run({"update", "-check"}), "no release site is set");
    EXPECT_EQ(Run({"update", "-help"}), "ok");
    EXPECT_EQ(Run({"-dir", Folder.Path(), "-iface", "eth7"}), "no such network interface: eth7");
    // An unknown interface ends the start before a setup code is made.
    EXPECT_FALSE(files::Exists(Folder / "setup.json"));
}

}  // namespace
}  // namespace tarnwel
