#include "platform/process/child.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <csignal>
#include <thread>

#include "base/text.h"
#include "base/wait.h"
#include "platform/system/error.h"
#include "tests/kit/folder.h"

namespace tarnwel::process {
namespace {

using namespace std::chrono_literals;

class ChildTest : public testing::Test {
protected:
    // The output of a shell script, or the error; then its error output.
    std::string run(const std::string& script) {
        const auto finished = process::Run(context, "sh", {"-c", script});
        return finished ? finished->Output + "|" + finished->Errors : finished.error().Text();
    }

    SystemClock clock;
    const Context context = Context::Root(clock);
};

TEST_F(ChildTest, HowItEnds) {
    const struct {
        const char* script;
        const char* want;
    } cases[] = {
        {"echo out; echo err >&2", "out\n|err\n"},
        {"exit 3", "exit status 3"},
        {"echo first >&2; echo 'no such unit' >&2; echo >&2; exit 5",
         "exit status 5: no such unit"},
        {"kill -9 $$", "signal: killed"},
        {"read line || echo nothing", "nothing\n|"},
    };
    for (const auto& c : cases) EXPECT_EQ(run(c.script), c.want) << c.script;

    const auto failed = process::Run(context, "sh", {"-c", "exit 3"});
    EXPECT_EQ(As<ExitFailure>(failed.error())->Status, 3);
    EXPECT_EQ(process::Run(context, "sh", {"-c", "echo 123456"}, 4)->Output, "1234");
    const auto missing = process::Run(context, "no-such-program", {});
    EXPECT_EQ(missing.error().Text(), "start no-such-program: no such file or directory");
    EXPECT_TRUE(Is(missing.error(), system::ErrNotFound));
}

TEST_F(ChildTest, InheritsNothing) {
    const int open = ::open("/dev/null", O_RDONLY);  // as a library may do, without close-on-exec
    EXPECT_EQ(run(Format("test ! -e /proc/$$/fd/{} && echo closed", open)), "closed\n|");
    close(open);
    // This program ignores broken pipes, its children don't.
    EXPECT_EQ(run("kill -PIPE $$; echo alive"), "signal: broken pipe");
}

TEST_F(ChildTest, MoreThanThePipesHold) {
    const auto cat =
        Child::Start(context, {.Program = "cat", .Input = Feed::Pipe, .Output = Feed::Pipe});
    ASSERT_TRUE(cat);
    auto& child = **cat;
    const Bytes sent(1 << 20, 'x');
    std::thread writer([&] {
        EXPECT_TRUE(child.Input().Write(context, sent));
        child.Input().Close();
    });
    Bytes got(sent.size());
    EXPECT_TRUE(ReadFull(context, child.Output(), got));
    writer.join();
    EXPECT_EQ(got, sent);
    uint8_t more[1];
    EXPECT_TRUE(Is(child.Output().Read(context, more).error(), ErrEnd));
    EXPECT_TRUE(child.Wait(context));
    EXPECT_TRUE(child.Wait(context)) << "can be asked again";
    EXPECT_TRUE(Is(child.Input().Write(context, sent).error(), ErrClosed));
    EXPECT_TRUE(Is(child.Errors().Read(context, more).error(), ErrClosed))
        << "the command asked for none";
}

TEST_F(ChildTest, WritingToAnEndedProgramIsAnError) {
    const auto started = Child::Start(context, {.Program = "true", .Input = Feed::Pipe});
    ASSERT_TRUE(started);
    EXPECT_TRUE((*started)->Wait(context));
    const auto written = (*started)->Input().Write(context, Bytes(10));
    ASSERT_FALSE(written);
    EXPECT_EQ(written.error().Text(), "write to program: broken pipe");
}

// Its own child processes end too; otherwise their end of the pipe would stay open.
TEST_F(ChildTest, EndsWithItsContext) {
    Scope work(context);
    const auto started = Child::Start(work, {.Program = "sh",
                                             .Arguments = {"-c", "sleep 600 & echo ready; wait"},
                                             .Output = Feed::Pipe});
    ASSERT_TRUE(started);
    auto& child = **started;
    uint8_t ready[6];
    ASSERT_TRUE(ReadFull(context, child.Output(), ready));
    EXPECT_TRUE(Is(child.Wait(Scope(context, 1ms)).error(), ErrTimeout));

    work.Cancel();
    EXPECT_TRUE(Is(child.Output().Read(context, ready).error(), ErrEnd));
    const auto ended = child.Wait(context);
    ASSERT_FALSE(ended);
    EXPECT_EQ(As<ExitFailure>(ended.error())->Signal, SIGKILL);
    EXPECT_TRUE(Is(process::Run(work, "true", {}).error(), ErrCancelled));
    EXPECT_TRUE(Is(process::Run(Scope(context, 20ms), "sleep", {"600"}).error(), ErrTimeout));
}

TEST_F(ChildTest, CloseWakesTheReader) {
    const auto started =
        Child::Start(context, {.Program = "sleep", .Arguments = {"600"}, .Output = Feed::Pipe});
    ASSERT_TRUE(started);
    auto& child = **started;
    std::thread reader([&] {
        uint8_t octet[1];
        EXPECT_TRUE(Is(child.Output().Read(context, octet).error(), ErrClosed));
    });
    std::this_thread::sleep_for(5ms);
    child.Output().Close();
    reader.join();
}

TEST_F(ChildTest, DetachedGoesOnByItself) {
    const kit::TemporaryFolder folder;
    ASSERT_EQ(mkfifo((folder / "news").c_str(), 0600), 0);
    EXPECT_TRUE(StartDetached("sh", {"-c", "echo $PPID > " + folder / "news"}));
    const std::string parent = folder.Read("news");
    EXPECT_NE(parent, Format("{}\n", getpid()));
    EXPECT_TRUE(Is(StartDetached("no-such-program", {}).error(), system::ErrNotFound));

    folder.Write("broken", "#!/no/such/interpreter\n");
    ASSERT_EQ(chmod((folder / "broken").c_str(), 0755), 0);
    EXPECT_FALSE(StartDetached(folder / "broken", {}));
}

}  // namespace
}  // namespace tarnwel::process
