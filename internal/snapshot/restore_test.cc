/*
 * Stages, cancels and applies restores in temporary folders, and compares the files there with an
 * expected tree. In the shared trees, content "1" comes from the live state and "2" from the
 * snapshot, so a comparison shows where each file came from. Later tests limit the length of files
 * to act as a full disk, plant odd markers, and kill the work at one disk change after another.
 * After such a kill, a further Apply must lead to one of the two whole states.
 */
#include "internal/snapshot/restore.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <csignal>
#include <filesystem>

#include "tests/kit/crash.h"
#include "tests/kit/folder.h"
#include "tests/kit/octets.h"

namespace tarnwel::snapshot {
namespace {

namespace fs = std::filesystem;

using Tree = std::map<std::string, std::string>;  // content by path

// Only regular files are listed, so an empty folder that is left behind goes unnoticed, while a
// marker such as restore/.ready shows.
Tree treeOf(const kit::TemporaryFolder& folder) {
    Tree tree;
    for (const auto& entry : fs::recursive_directory_iterator(folder.Path())) {
        const auto path = fs::relative(entry.path(), folder.Path()).string();
        if (entry.is_regular_file()) tree[path] = folder.Read(path);
    }
    return tree;
}

void writeTree(const kit::TemporaryFolder& folder, const Tree& tree) {
    for (const auto& [path, content] : tree) folder.Write(path, content);
}

// Stage passes this to check(), so a tree that is to be staged needs a setup.json, and content
// that parses as JSON, as "1" and "2" do.
Snapshot snapshotOf(const Tree& tree) {
    Snapshot snapshot;
    snapshot.Format = "tarnwel-helper-snapshot";
    snapshot.Version = 1;
    for (const auto& [path, content] : tree) snapshot.Files[path] = Copy(AsBytes(content));
    return snapshot;
}

// The live state, with files that don't belong in a snapshot, and the one that replaces it.
const Tree live = {{"setup.json", "1"},        {"state.json", "1"}, {"bridge/hap.json", "1"},
                   {"bridge/old/a.json", "1"}, {"ui.json", "1"},    {"crash.log", "1"},
                   {"bridge/last-values", "1"}};
// This has no state.json and no bridge/old/a.json, so after the restore they must be in the backup
// only. Its setup.json differs from the live one, which makes it another helper's snapshot, so
// bridge/last-values must move away too.
const Tree other = {
    {"setup.json", "2"}, {"bridge/hap.json", "2"}, {"bridge/bridges/x/hap.json", "2"}};
// hap.json is still exactly "2" because continueNumbers leaves content alone that isn't an object.
// Without a bridge/bridge.json it also adds no file for endpoints.
const Tree restored = {{"setup.json", "2"},
                       {"bridge/hap.json", "2"},
                       {"bridge/bridges/x/hap.json", "2"},
                       {"ui.json", "1"},
                       {"crash.log", "1"},
                       {"before-restore/setup.json", "1"},
                       {"before-restore/state.json", "1"},
                       {"before-restore/bridge/hap.json", "1"},
                       {"before-restore/bridge/last-values", "1"},
                       {"before-restore/bridge/old/a.json", "1"}};

std::string show(const Result<std::vector<std::string>>& paths) {
    return paths ? ListText(*paths) : paths.error().Text();
}

TEST(Restore, ReplacesTheStateAtTheNextStart) {
    const kit::TemporaryFolder state(kit::TemporaryFolder::Place::Memory);
    writeTree(state, live);
    // With nothing staged, a start succeeds and restores nothing.
    EXPECT_EQ(show(Apply(state.Path())), "[]");

    EXPECT_EQ(kit::Show(Stage(state.Path(), snapshotOf(other))), "ok");
    EXPECT_TRUE(Staged(state.Path()));
    EXPECT_EQ(state.Read("setup.json"), "1");
    EXPECT_EQ(kit::Show(Stage(state.Path(), snapshotOf(other))),
              "a restore already waits; cancel it before choosing another");

    EXPECT_EQ(show(Apply(state.Path())), "[bridge/bridges/x/hap.json bridge/hap.json setup.json]");
    EXPECT_EQ(treeOf(state), restored);
    EXPECT_FALSE(Staged(state.Path()));
    EXPECT_EQ(fs::status(state / "setup.json").permissions(), fs::perms(0600));
    EXPECT_EQ(fs::status(state / "bridge/bridges").permissions(), fs::perms(0700));

    // The next restore replaces the backup.
    EXPECT_EQ(kit::Show(Stage(state.Path(), snapshotOf({{"setup.json", "3"}}))), "ok");
    EXPECT_EQ(show(Apply(state.Path())), "[setup.json]");
    // The backup now holds what the first restore put in place. The older backup was removed
    // before the files moved, so its state.json must be gone as well.
    EXPECT_EQ(state.Read("before-restore/setup.json"), "2");
    EXPECT_FALSE(fs::exists(state / "before-restore/state.json"));
}

TEST(Restore, TheSameHelperKeepsItsLastValues) {
    const kit::TemporaryFolder state(kit::TemporaryFolder::Place::Memory);
    writeTree(state, live);
    // setup.json equals the live one, so the snapshot counts as this helper's own and
    // bridge/last-values stays in place.
    ASSERT_TRUE(Stage(state.Path(), snapshotOf({{"setup.json", "1"}, {"state.json", "2"}})));
    ASSERT_TRUE(Apply(state.Path()));
    EXPECT_EQ(treeOf(state)["state.json"] + treeOf(state)["bridge/last-values"], "21");
}

TEST(Restore, CanBeCancelledUntilItBegins) {
    const kit::TemporaryFolder state(kit::TemporaryFolder::Place::Memory);
    writeTree(state, live);
    ASSERT_TRUE(Stage(state.Path(), snapshotOf(other)));
    EXPECT_EQ(kit::Show(Unstage(state.Path())), "ok");
    EXPECT_EQ(treeOf(state), live);
    EXPECT_EQ(kit::Show(Unstage(state.Path())), "ok");
    // This makes .ready a folder. begun() passes over that name, and discardStaged removes it as a
    // tree, so cancelling still works.
    state.Write("restore/.ready/odd", "");  // would make every start fail
    EXPECT_EQ(kit::Show(Unstage(state.Path())), "ok");
    EXPECT_EQ(treeOf(state), live);

    ASSERT_TRUE(Stage(state.Path(), snapshotOf(other)));
    // With this marker the old backup may be gone and live files may have moved, so cancelling
    // must be refused.
    state.Write("restore/.moving", "");
    EXPECT_EQ(kit::Show(Begun(state.Path())), "true");
    EXPECT_EQ(kit::Show(Unstage(state.Path())),
              "the restore has already begun; restart the helper to finish it");
}

TEST(Restore, RefusesWhatItCannotPutInPlace) {
    const struct {
        const char* name;
        Tree there;
        const char* want;
    } cases[] = {
        {"a folder", {{"setup.json/x.json", "1"}}, "snapshot destination is not a file"},
        {"a file for a folder",
         {{"bridge", "1"}},
         "not a directory in \"bridge/bridges/x/hap.json\""},
    };
    for (const auto& c : cases) {
        const kit::TemporaryFolder state(kit::TemporaryFolder::Place::Memory);
        writeTree(state, c.there);
        // checkDestinations goes through the files in the order of their paths, so the second case
        // names bridge/bridges/x/hap.json, the first one below the file "bridge".
        EXPECT_EQ(kit::Show(Stage(state.Path(), snapshotOf(other))), c.want) << c.name;
        // The refusal comes before the first staged file is written, so no "restore" folder may
        // appear.
        EXPECT_EQ(treeOf(state), c.there) << c.name;
    }
}

// While it exists, this process can't write longer files, as on a full disk.
class Limited {
public:
    explicit Limited(rlim_t octets) {
        getrlimit(RLIMIT_FSIZE, &usual);
        // Only the soft limit is lowered. A process without privileges couldn't raise the hard
        // limit again.
        const rlimit low{octets, usual.rlim_max};
        setrlimit(RLIMIT_FSIZE, &low);
    }
    ~Limited() {
        // The limit goes back up before the signal handler returns, so the default action can't
        // meet the low limit.
        setrlimit(RLIMIT_FSIZE, &usual);
        std::signal(SIGXFSZ, before);
    }

private:
    // Set before the constructor's body lowers the limit. By default SIGXFSZ ends the process;
    // while it is ignored, a write past the limit fails with an error instead.
    void (*const before)(int) = std::signal(SIGXFSZ, SIG_IGN);
    rlimit usual{};
};

TEST(Restore, StagesNothingWhenTheDiskIsFull) {
    const kit::TemporaryFolder state(kit::TemporaryFolder::Place::Memory);
    writeTree(state, live);
    auto large = other;
    // The quotes make this a JSON string that passes check(). At 1002 octets it is over the limit
    // of 100, while the three files staged before it have one octet each and are written.
    large["state.json"] = '"' + std::string(1000, 'x') + '"';  // staged last
    {
        const Limited disk(100);
        EXPECT_EQ(kit::Show(Stage(state.Path(), snapshotOf(large))),
                  "write restore/state.json: file too large");
    }
    // The files that were written before the failure must be removed too, or the next Stage would
    // report that a restore already waits.
    EXPECT_FALSE(fs::exists(state / "restore"));
    EXPECT_EQ(kit::Show(Stage(state.Path(), snapshotOf(large))), "ok");
}

TEST(Restore, WaitsWhileTheDiskIsFull) {
    const kit::TemporaryFolder state(kit::TemporaryFolder::Place::Memory);
    writeTree(state, live);
    ASSERT_TRUE(Stage(state.Path(), snapshotOf(other)));
    const auto waiting = treeOf(state);
    {
        // The staged files would fit, with one octet each. The trial copy fails at its marker
        // files, which share 64 KiB among them.
        const Limited disk(100);
        const auto applied = Apply(state.Path());
        ASSERT_FALSE(applied);
        EXPECT_TRUE(Is(applied.error(), ErrNoRoom)) << applied.error();
        EXPECT_TRUE(Is(CheckRoom(state.Path()).error(), ErrNoRoom));
        // The trial copy is removed, and .moving isn't written until there is room, so the tree is
        // just as it was staged.
        EXPECT_EQ(treeOf(state), waiting);
    }
    EXPECT_EQ(kit::Show(CheckRoom(state.Path())), "ok");
    EXPECT_TRUE(Apply(state.Path()));
    EXPECT_EQ(treeOf(state), restored);
}

TEST(Restore, DiscardsNothingWhenItsMarkersAreOdd) {
    // Without .ready, staged files are leftovers and are removed, unless .moving or .moved shows
    // that a restore had begun: then they may be the only whole state. In the last case .moving
    // keeps the backup from being removed again, so hap.json is found both there and among the
    // live files, and neither may be overwritten.
    const struct {
        const char* name;
        Tree added;
        const char* want;
    } cases[] = {
        {"half staged", {{"restore/setup.json", "2"}}, "[]"},
        {"ready lost",
         {{"restore/setup.json", "2"}, {"restore/.moved", ""}},
         "restore marker missing; refusing to discard recovery files"},
        {"strange file staged",
         {{"restore/.ready", ""}, {"restore/setup.json", "2"}, {"restore/notes.txt", "2"}},
         "invalid staged snapshot path"},
        {"live file written meanwhile",
         {{"restore/.ready", ""},
          {"restore/setup.json", "2"},
          {"restore/.moving", ""},
          {"before-restore/bridge/hap.json", "0"}},
         "restore backup conflicts with a live file"},
    };
    for (const auto& c : cases) {
        const kit::TemporaryFolder state(kit::TemporaryFolder::Place::Memory);
        writeTree(state, live);
        writeTree(state, c.added);
        auto all = live;
        all.insert(c.added.begin(), c.added.end());
        EXPECT_EQ(show(Apply(state.Path())), c.want) << c.name;
        // Only the half staged case ends with "[]" and loses its added files; after an error, live
        // and added files must both be untouched. The std::string makes this compare text and not
        // pointers.
        EXPECT_EQ(treeOf(state), std::string(c.want) == "[]" ? live : all) << c.name;
    }
}

// The restore is killed at each change to the disk, and the next start at its change with the same
// number. The start after that must finish the restore.
TEST(Restore, SurvivesACrashAtEveryStep) {
    size_t call = 1;
    // The loop has no bound of its own. It ends at the first `call` that is higher than the number
    // of changes a restore makes, when the restore finishes without being killed.
    for (;; call++) {
        const kit::TemporaryFolder state(kit::TemporaryFolder::Place::Memory);
        writeTree(state, live);
        ASSERT_TRUE(Stage(state.Path(), snapshotOf(other)));
        const auto start = [&] { return Apply(state.Path()).has_value(); };
        const auto ending = kit::KillAt(call, start);
        // This start goes on from what the first one left. Its ending is ignored, as it may be
        // killed again or finish.
        if (ending == kit::Ending::Killed) (void)kit::KillAt(call, start);
        // If an earlier start finished the restore, this one finds nothing staged and must still
        // succeed.
        EXPECT_TRUE(Apply(state.Path())) << call;
        EXPECT_EQ(treeOf(state), restored) << call;
        if (ending != kit::Ending::Killed) {
            // Without this, an Apply that fails by itself would end the loop as if the restore
            // were complete.
            EXPECT_EQ(ending, kit::Ending::Succeeded);
            break;
        }
    }
    // Shows that the kills really took place: a loop that ended after a few rounds would have
    // tested little.
    EXPECT_GT(call, 40);
}

// Interrupted staging or cancelling leaves the old state, or the whole new one.
TEST(Restore, IsAllOrNothingWhenStagingCrashes) {
    const auto stage = [](const kit::TemporaryFolder& state) {
        return Stage(state.Path(), snapshotOf(other)).has_value();
    };
    // The first round kills Stage, the second kills Unstage after a complete Stage.
    for (const bool cancels : {false, true}) {
        auto ending = kit::Ending::Killed;
        for (size_t call = 1; ending == kit::Ending::Killed; call++) {
            const kit::TemporaryFolder state(kit::TemporaryFolder::Place::Memory);
            writeTree(state, live);
            if (cancels) {
                ASSERT_TRUE(stage(state));
                // Now it is the newest file in its folder, and the first to be removed.
                fs::rename(state / "restore/setup.json", state / "x");
                fs::rename(state / "x", state / "restore/setup.json");
            }
            ending = kit::KillAt(
                call, [&] { return cancels ? Unstage(state.Path()).has_value() : stage(state); });
            // .ready is written last when staging and removed first when cancelling. So Apply
            // either finds it beside the complete files and restores them, or doesn't find it and
            // discards what is left.
            const auto applied = Apply(state.Path());
            ASSERT_TRUE(applied) << call << applied.error();
            // An empty list means that nothing was restored, so the live files must be as before,
            // without remains of the staging.
            EXPECT_EQ(treeOf(state), applied->empty() ? live : restored) << call;
        }
        EXPECT_EQ(ending, kit::Ending::Succeeded);
    }
}

}  // namespace
}  // namespace tarnwel::snapshot
