/*
 * Checks calls that change or end the whole process, so much of the work happens in child
 * processes that EXPECT_EXIT forks. A child's exit code or fatal signal is the result, together
 * with what it wrote to standard error. Some crash tests also leave a log in a temporary folder,
 * which the parent reads after the child has died.
 */
#include "platform/process/self.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <thread>

#include "base/text.h"
#include "base/thread.h"
#include "base/wait.h"
#include "platform/files/files.h"
#include "tests/kit/folder.h"

namespace tarnwel::process {
namespace {

using namespace std::chrono_literals;

TEST(StopSignals, ArriveInsteadOfEndingTheProgram) {
    // Several rounds show that a new object works after an earlier one has ended.
    for (int round = 0; round < 3; round++) {
        SystemClock clock;
        const Context context = Context::Root(clock);
        Signal stop;
        const StopSignals signals([&] { stop.Set(); });
        for (const int signal : {SIGINT, SIGTERM}) {
            kill(getpid(), signal);
            EXPECT_TRUE(stop.WaitFor(context, 30s).value());
        }
    }
    EXPECT_EXIT(kill(getpid(), SIGTERM), testing::KilledBySignal(SIGTERM), "");
}

// The shell's $0 is "name" and its $1 is 7. So code 7 means that the shell started and found no
// such descriptor; with the file still open, it would end with 1.
TEST(Become, AnotherProgramWithoutOurFiles) {
    EXPECT_EXIT(
        {
            const int left = open("/dev/null", O_RDONLY);
            const std::string script = Format("test ! -e /proc/$$/fd/{} && exit $1", left);
            Become("/bin/sh", {"sh", "-c", script, "name", "7"});
        },
        testing::ExitedWithCode(7), "");
    EXPECT_EQ(Become("/no/such", {"such"}).Text(), "start /no/such: no such file or directory");
}

// No file is closed, so the last open succeeds only if all 2000 fit at once.
TEST(AllowManyFiles, BeyondWhatTheProgramWasStartedWith) {
    EXPECT_EXIT(
        {
            rlimit files;
            getrlimit(RLIMIT_NOFILE, &files);
            files.rlim_cur = 64;
            setrlimit(RLIMIT_NOFILE, &files);
            AllowManyFiles();
            int last = 0;
            for (int i = 0; i < 2000; i++) last = open("/dev/null", O_RDONLY);
            _exit(last < 0 ? 1 : 0);
        },
        testing::ExitedWithCode(0), "");
}

TEST(OwnPath, AfterAnUpdate) {
    EXPECT_TRUE(OwnPath()->ends_with("/platform.process_test")) << *OwnPath();
    EXPECT_EQ(WithoutDeletedMark("/usr/bin/lamp (deleted)"), "/usr/bin/lamp");
    EXPECT_EQ(WithoutDeletedMark("/usr/bin/lamp"), "/usr/bin/lamp");
}

TEST(OwnUsage, GrowsWithTheWork) {
    const auto before = OwnUsage().value();
    // Filling with ones touches every page, so that the memory counts as held.
    const Bytes filled(size_t{64} << 20, 1);
    asm volatile("" : : "r"(filled.data()) : "memory");  // otherwise compilers leave it out
    const auto after = OwnUsage().value();
    EXPECT_GE(after.Memory, before.Memory + (size_t{60} << 20));
    EXPECT_GT(after.Processor, before.Processor);
    EXPECT_GE(after.Processors, 1);
}

// Fills the stack. The result keeps the compiler from turning this into a loop.
int sink(int depth) {
    // Each call needs at least 4096 octets, so the stack runs out long before `depth` could turn
    // negative.
    volatile char room[4096];
    room[depth % 4096] = 1;
    return depth < 0 ? 0 : sink(depth + 1) + room[depth % 4096];
}

// Aborts with a broken list of calls, as after a write past a buffer's end.
[[gnu::noinline]] void abortWithBrokenStack() {
    // Slot 1 of the frame holds the return address on common 64-bit systems. Nothing returns
    // through it, but a walk along the calls meets it.
    static_cast<void**>(__builtin_frame_address(0))[1] = reinterpret_cast<void*>(16);
    std::abort();
}

TEST(ReportCrashes, SaysWhatAndWhere) {
    const kit::TemporaryFolder folder;
    const auto crashing = [&](const std::function<void()>& crash) {
        const auto log = files::OpenLog(folder / "crash.log", 0);
        ASSERT_TRUE(log && ReportCrashes(log->Number()));
        crash();
    };
    const auto report = [&] {
        const std::string text = folder.Read("crash.log");
        // A heading, two calls and the empty part after the last line break make 4.
        EXPECT_GT(Split(text, '\n').size(), 3U) << "no calls";
        EXPECT_NE(text.find("platform.process_test"), text.npos) << text;
        return text.substr(0, text.find('\n'));
    };
    EXPECT_EXIT(crashing([] { raise(SIGSEGV); }), testing::KilledBySignal(SIGSEGV), "crash: ");
    // The system cuts a thread's name to 15 characters.
    EXPECT_EQ(report(), "crash: Segmentation fault in thread platform.proces");
    // Here the thread's own stack is full, so the handler needs another one to run on.
    EXPECT_EXIT(crashing([] { const Thread deep("deep", [] { sink(0); }); }),
                testing::KilledBySignal(SIGSEGV), "crash: ");
    EXPECT_EQ(report(), "crash: Segmentation fault in thread deep");
    EXPECT_EXIT(
        crashing([] { const Thread thrower("t", [] { throw std::runtime_error("no valve"); }); }),
        testing::KilledBySignal(SIGABRT), "crash: ");
    EXPECT_EQ(report(), "crash: nobody caught: no valve");
}

TEST(ReportCrashes, EndsTheProgramThoughTheReportCrashes) {
    // A report that crashes may change the signal, so any will do except the alarm's, which means
    // that the report hung.
    const auto byItself = [](int status) {
        return WIFSIGNALED(status) && WTERMSIG(status) != SIGALRM;
    };
    EXPECT_EXIT(
        {
            alarm(30);
            if (ReportCrashes()) abortWithBrokenStack();
        },
        byItself, "crash: Aborted");
}

}  // namespace
}  // namespace tarnwel::process
