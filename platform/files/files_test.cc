/*
 * Checks the path functions, and with them Lock and Folder, against a real file system. Small
 * helpers turn a folder's names, a file's rights and its content into text, so that one comparison
 * also shows temporary files left behind or an error in place of content. The crash tests repeat a
 * write and kill it one call later each time, until a run gets through. Tests that must give a
 * folder to another owner are skipped where chown fails.
 */
#include "platform/files/files.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <filesystem>
#include <thread>

#include "base/text.h"
#include "platform/files/folder.h"
#include "platform/files/lock.h"
#include "tests/kit/clock.h"
#include "tests/kit/crash.h"
#include "tests/kit/folder.h"
#include "tests/kit/octets.h"

namespace tarnwel::files {
namespace {

std::string names(const std::string& folder) {
    std::vector<std::string> list;
    const auto entries = List(folder).value();
    for (const auto& entry : entries) list.push_back(entry.Name);
    return ListText(list);
}

// "640 1000:1000"
std::string rights(const std::string& path) {
    // stat follows links, so this shows the rights of a link's target. The mask keeps the
    // set-user-ID bit: 04755 would print as "4755".
    struct stat about {};
    EXPECT_EQ(stat(path.c_str(), &about), 0);
    return Format("{:o} {}:{}", about.st_mode & 07777, about.st_uid, about.st_gid);
}

std::string read(const std::string& path) {
    const auto content = Read(path);
    return content ? std::string(AsText(*content)) : content.error().Text();
}

TEST(Write, KeepsRightsOrMakesItPrivate) {
    const kit::TemporaryFolder folder;
    const std::string path = folder / "state.json";
    const std::string own = Format(" {}:{}", geteuid(), getegid());
    ASSERT_TRUE(Write(path, AsBytes("one")));
    EXPECT_EQ(rights(path), "600" + own);
    // 0644 differs from the 0600 of a new file, so the next Write shows whether the earlier mode
    // was really kept.
    ASSERT_EQ(chmod(path.c_str(), 0644), 0);
    ASSERT_TRUE(Write(path, AsBytes("two")));
    EXPECT_EQ(rights(path), "644" + own);
    if (geteuid() == 0 && chown(path.c_str(), 1234, 1235) == 0) {
        ASSERT_TRUE(Write(path, AsBytes("three")));
        EXPECT_EQ(rights(path), "644 1234:1235");
    }
    ASSERT_TRUE(Write(path, AsBytes("four"), Rights::Private));
    EXPECT_EQ(rights(path), "600" + own);
    EXPECT_EQ(read(path), "four");
    EXPECT_EQ(names(folder.Path()), "[state.json]");
}

TEST(Write, AfterAFailureTheOldContentStands) {
    const kit::TemporaryFolder folder;
    // A file can't be renamed over a folder, so Write gets through all its steps and fails at the
    // last one with EISDIR. The names then prove that the destructor removed the filled temporary
    // file. With the missing folder "none" it fails earlier, before there is a temporary file.
    ASSERT_TRUE(MakeFolders(folder / "state.json/inner"));
    const auto failed = Write(folder / "state.json", AsBytes("new"));
    ASSERT_FALSE(failed);
    EXPECT_EQ(As<system::Failure>(failed.error())->Number, EISDIR) << failed.error().Text();
    EXPECT_EQ(names(folder.Path()), "[state.json]");
    const auto nowhere = Write(folder / "none/state.json", AsBytes("new"));
    ASSERT_FALSE(nowhere);
    EXPECT_TRUE(Is(nowhere.error(), system::ErrNotFound));
}

TEST(Write, ACrashLeavesTheOldOrTheNew) {
    const kit::TemporaryFolder folder;
    const std::string path = folder / "state.json";
    ASSERT_TRUE(Write(path, AsBytes("old")));
    // Each killed run moves the next kill one call further, and the loop ends with the first run
    // that isn't killed. The new content is longer than the old, so an empty file or a part such
    // as "new" matches neither.
    size_t call = 1;
    while (kit::KillAt(call, [&] { return Write(path, AsBytes("new!")).has_value(); }) ==
           kit::Ending::Killed) {
        const std::string content = read(path);
        EXPECT_TRUE(content == "old" || content == "new!") << call << ": " << content;
        call++;
    }
    // At least four runs must have been killed, or the loop would have proved little.
    EXPECT_GT(call, 4U);
    EXPECT_EQ(read(path), "new!");
}

TEST(Publish, OneOfManyWins) {
    const kit::TemporaryFolder folder;
    const std::string path = folder / "setup.json";
    // Stays -1 if no thread succeeds, which no file content matches. Only ErrExists counts as
    // refused, so 7 means that every loser failed for the right reason, and the content must be
    // the number of the one winner.
    std::atomic<int> won = -1;
    std::atomic<int> refused = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; i++) {
        threads.emplace_back([&, i] {
            const auto published = Publish(path, AsBytes(Format("{}", i)));
            if (published) won = i;
            if (!published && Is(published.error(), system::ErrExists)) refused++;
        });
    }
    for (auto& thread : threads) thread.join();
    EXPECT_EQ(refused, 7);
    EXPECT_EQ(read(path), Format("{}", won.load()));
    EXPECT_EQ(names(folder.Path()), "[setup.json]");
}

// stat(2) fails for these on 32-bit boards.
TEST(Files, MayBeDatedAfter2038) {
    const kit::TemporaryFolder folder;
    folder.Write("a", "old");
    // The folder is dated after the file was made in it, since a new name would set the folder's
    // time again.
    const auto touch = Format("touch -d 2040-01-01T00:00Z {} {}", folder / "a", folder.Path());
    ASSERT_EQ(std::system(touch.c_str()), 0);
    const WallTime dated(std::chrono::sys_days(std::chrono::year(2040) / 1 / 1));
    EXPECT_EQ(Look(folder.Path())->Modified, dated);
    EXPECT_EQ(List(folder.Path()).value().at(0).Modified, dated);
    EXPECT_EQ(AsText(*Folder::Open(folder.Path())->Read("a", 100)), "old");
}

TEST(Read, UpToALimit) {
    const kit::TemporaryFolder folder;
    const std::string path = folder / "a";
    folder.Write("a", std::string(10000, 'x'));
    EXPECT_EQ(Read(path, 10000)->size(), 10000U);
    EXPECT_TRUE(Is(Read(path, 9999).error(), ErrTooLarge));
    // The device has no end and states no size, so the limit must work on the octets read, not on
    // the size that the system reports.
    EXPECT_TRUE(Is(Read("/dev/zero", 100000).error(), ErrTooLarge)) << "it never ends";
    EXPECT_FALSE(Read("/proc/self/status")->empty()) << "its stated size is 0";
    EXPECT_EQ(read(folder / "b"), "open " + (folder / "b") + ": no such file or directory");
}

TEST(OpenLog, EmptiesWhatGrewTooLarge) {
    const kit::TemporaryFolder folder;
    // Opens the log anew each time, because OpenLog looks at the size only then. "1234" is 4
    // octets, not above 4, so "5" is added; the third call finds 5 octets and empties the file
    // before "6".
    const auto append = [&](std::string_view text) {
        const auto log = OpenLog(folder / "crash.log", 4);
        ASSERT_TRUE(log);
        ASSERT_EQ(write(log->Number(), text.data(), text.size()), text.size());
    };
    append("1234");
    append("5");
    EXPECT_EQ(read(folder / "crash.log"), "12345");
    append("6");
    EXPECT_EQ(read(folder / "crash.log"), "6");
}

TEST(RemoveTree, EntersNoLinks) {
    const kit::TemporaryFolder folder;
    folder.Write("kept/a", "1");
    folder.Write("gone/b/c", "2");
    // Were the link followed, kept/a would be removed along with the tree.
    ASSERT_EQ(symlink((folder / "kept").c_str(), (folder / "gone/b/link").c_str()), 0);
    EXPECT_TRUE(RemoveTree(folder / "gone"));
    EXPECT_TRUE(RemoveTree(folder / "gone"));
    EXPECT_EQ(names(folder.Path()), "[kept]");
    EXPECT_EQ(names(folder / "kept"), "[a]");
}

TEST(MakeFolders, FailsWhereNoneCanBe) {
    // The empty path has no name to make. For the other one the recursion fails at /proc/state,
    // where the system lets no folder be made, and that error is passed up.
    for (const std::string path : {"", "/proc/state/inner"}) {
        const auto made = MakeFolders(path);
        EXPECT_TRUE(!made && Is(made.error(), system::ErrNotFound)) << path;
    }
}

TEST(Lock, MadeByTheSuperuserBelongsToTheFoldersOwner) {
    const kit::TemporaryFolder folder;
    if (chown(folder.Path().c_str(), 1234, 1235) != 0) GTEST_SKIP() << "needs the superuser";
    SystemClock clock;
    ASSERT_TRUE(Lock::Take(Context::Root(clock), folder / "accounts.lock"));
    EXPECT_EQ(rights(folder / "accounts.lock"), "600 1234:1235");
}

TEST(Owner, PrivateFilesBelongToTheOwnerOfTheirFolder) {
    const kit::TemporaryFolder folder;
    if (chown(folder.Path().c_str(), 1234, 1235) != 0) GTEST_SKIP() << "needs the superuser";
    // Each new folder takes its owner from the one around it: a from the test's folder, then b
    // from a. Below, 0755 is not private and Owner::Caller asks for no change, so those two stay
    // with the superuser.
    ASSERT_TRUE(MakeFolders(folder / "a/b"));
    ASSERT_TRUE(Write(folder / "a/b/written", AsBytes("x")));
    ASSERT_TRUE(Publish(folder / "a/published", AsBytes("x")));
    ASSERT_TRUE(Publish(folder / "program", AsBytes("x"), 0755));
    ASSERT_TRUE(MakeFolders(folder / "own", 0700, Owner::Caller));
    const auto confined = Folder::Open(folder.Path()).value();
    ASSERT_TRUE(confined.MakeFolders("a/c") && confined.Write("a/c/restored", AsBytes("x")));
    EXPECT_EQ(rights(folder / "a/b"), "700 1234:1235");
    EXPECT_EQ(rights(folder / "a/c"), "700 1234:1235");
    EXPECT_EQ(rights(folder / "a/c/restored"), "600 1234:1235");
    EXPECT_EQ(rights(folder / "a/b/written"), "600 1234:1235");
    EXPECT_EQ(rights(folder / "a/published"), "600 1234:1235");
    EXPECT_EQ(rights(folder / "program"), "755 0:0");
    EXPECT_EQ(rights(folder / "own"), "700 0:0");
}

TEST(Owner, ALinksTargetGivesNoRights) {
    const kit::TemporaryFolder folder;
    folder.Write("program", "");
    // If Write took the rights of the link's target, the new file would become 4755, a set-user-ID
    // program with the caller's content. It must replace the link by a plain file with 0600.
    ASSERT_EQ(chmod((folder / "program").c_str(), 04755), 0);
    ASSERT_EQ(symlink("program", (folder / "state.json").c_str()), 0);
    ASSERT_TRUE(Write(folder / "state.json", AsBytes("x")));
    EXPECT_EQ(rights(folder / "state.json"), Format("600 {}:{}", geteuid(), getegid()));
}

// A folder's owner points a link in it alternately to the system's folder and to his own.
TEST(Owner, GetsNothingOutsideHisFoldersByChangingALink) {
    const kit::TemporaryFolder folder(kit::TemporaryFolder::Place::Memory);
    ASSERT_TRUE(MakeFolders(folder / "system") && MakeFolders(folder / "his"));
    if (chown((folder / "his").c_str(), 1234, 1235) != 0) GTEST_SKIP() << "needs the superuser";
    std::filesystem::create_symlink("his", folder / "link");
    std::filesystem::create_symlink("system", folder / "other");
    // RENAME_EXCHANGE swaps the two names in one step, so "link" exists at every moment and leads
    // either to "his" or to "system".
    const std::jthread changer([&](const std::stop_token& stop) {
        while (!stop.stop_requested()) {
            renameat2(AT_FDCWD, (folder / "link").c_str(), AT_FDCWD, (folder / "other").c_str(),
                      RENAME_EXCHANGE);
        }
    });
    SystemClock clock;
    for (int i = 0; i < 300; i++) {  // any of these may fail
        (void)MakeFolders(folder / Format("link/folder{}", i));
        (void)Write(folder / Format("link/file{}", i), AsBytes("x"));
        (void)Lock::Take(Context::Root(clock), folder / Format("link/lock{}", i));
    }
    // The superuser owns "system", so what was made there must be his too. An entry of 1234 would
    // mean that the file was made in one folder and its owner taken from the other.
    const auto made = List(folder / "system").value();
    for (const auto& entry : made) {
        ASSERT_TRUE(rights(folder / ("system/" + entry.Name)).ends_with(" 0:0")) << entry.Name;
    }
}

TEST(Lock, OneAtATime) {
    const kit::TemporaryFolder folder;
    SystemClock clock;
    const Context context = Context::Root(clock);
    const std::string path = folder / "accounts.lock";
    std::atomic<int> inside = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; i++) {
        threads.emplace_back([&] {
            for (int round = 0; round < 10; round++) {
                // Held until the end of the round, after inside has gone down again. The yield
                // gives other threads a chance to enter meanwhile, which would raise inside to 2.
                const auto lock = Lock::Take(context, path);
                ASSERT_TRUE(lock);
                EXPECT_EQ(++inside, 1);
                std::this_thread::yield();
                inside--;
            }
        });
    }
    for (auto& thread : threads) thread.join();

    // Take waits for a held lock, even one of the same program, so the second call needs the limit
    // of 20 ms to come back with ErrTimeout.
    const auto held = Lock::Take(context, path);
    EXPECT_TRUE(
        Is(Lock::Take(Scope(context, std::chrono::milliseconds(20)), path).error(), ErrTimeout));
}

TEST(Lock, OfAFolder) {
    const kit::TemporaryFolder folder;
    {
        // TakeFolder gets no context and so no time limit: a held folder is refused with
        // ErrLocked. The end of the block frees it for the next call.
        const auto held = Lock::TakeFolder(folder.Path());
        ASSERT_TRUE(held);
        EXPECT_TRUE(Is(Lock::TakeFolder(folder.Path()).error(), ErrLocked));
    }
    EXPECT_TRUE(Lock::TakeFolder(folder.Path()));
    EXPECT_TRUE(Is(Lock::TakeFolder(folder / "none").error(), system::ErrNotFound));
}

TEST(Path, Parts) {
    const struct {
        const char* path;
        const char* want;  // the parent, the name, and the clean form
    } cases[] = {
        {"a/b.json", "a b.json a/b.json"},
        {"a", ". a a"},
        {"/a", "/ a /a"},
        {"/", "/ / /"},
        {"a/b/", "a b a/b"},
        {"a//b", "a b a/b"},
        {"./a/../../b/.", "./a/../../b . ../b"},
        {"/../a", "/.. a /a"},
        {"a/..", "a .. ."},
        {"", ".  ."},
    };
    // The three results are joined by spaces, so the empty path, with its empty name, gives two
    // spaces in a row. In "./a/../../b/." the first ".." cancels a and the second stays, which
    // leaves "../b".
    for (const auto& c : cases) {
        EXPECT_EQ(Format("{} {} {}", ParentOf(c.path), NameOf(c.path), Clean(c.path)), c.want);
    }
    // The four results are "a/b", "a/b", "/b" and "b", strung together.
    EXPECT_EQ(Join("a", "b") + Join("a/", "b") + Join("a", "/b") + Join("", "b"), "a/ba/b/bb");
}

TEST(RemoveLeftovers, TakesWhatKillsLeftAndNothingElse) {
    const kit::TemporaryFolder folder;
    // Near misses of a temporary name: no dash, 4 digits instead of 16, and no dot in front.
    for (const char* name : {".profile", ".a-0123", "a-0123456789abcdef", "in/kept"}) {
        folder.Write(name, "");
    }
    const auto write = [&] { return Write(folder / "in/kept", AsBytes("key")).has_value(); };
    for (size_t call = 1; kit::KillAt(call, write) == kit::Ending::Killed;) call++;
    ASSERT_TRUE(RemoveLeftovers(folder.Path(), Depth::Folder));
    // Depth::Folder must not enter "in". This also proves that the kills left something there for
    // Depth::Tree to remove.
    ASSERT_NE(names(folder / "in"), "[kept]");
    ASSERT_TRUE(RemoveLeftovers(folder.Path(), Depth::Tree));
    EXPECT_EQ(names(folder / "in"), "[kept]");
    EXPECT_EQ(names(folder.Path()), "[.a-0123 .profile a-0123456789abcdef in]");
}

// A command may write files while a server is starting.
TEST(RemoveLeftovers, SparesAFileThatIsBeingWritten) {
    const kit::TemporaryFolder folder;
    // The name passes as a temporary one, so only the lock can save the file. Lock::Take plays the
    // writer here.
    const auto path = folder / ".state.json-0123456789abcdef";
    kit::FakeClock clock;
    const auto writing = Lock::Take(Context::Root(clock), path);
    ASSERT_TRUE(RemoveLeftovers(folder.Path(), Depth::Folder));
    EXPECT_TRUE(Exists(path));
}

}  // namespace
}  // namespace tarnwel::files
