#include "base/thread.h"

#include <gtest/gtest.h>
#include <pthread.h>

#include <stdexcept>

#include "base/wait.h"
#include "tests/kit/clock.h"
#include "tests/kit/log.h"

namespace tarnwel {
namespace {

using namespace std::chrono_literals;

TEST(Thread, JoinWithALimit) {
    kit::FakeClock clock;
    const Context context = Context::Root(clock);
    Signal stop;
    const auto held = std::make_shared<int>();
    std::string name;
    Thread thread("a name of more than fifteen", [&, held] {
        char own[16];
        pthread_getname_np(pthread_self(), own, sizeof own);
        name = own;
        EXPECT_TRUE(stop.Wait(context));
    });
    EXPECT_FALSE(thread.JoinUntil(Scope(context, 0s)));
    EXPECT_TRUE(thread.Joinable());
    stop.Set();
    EXPECT_TRUE(thread.JoinUntil(context));
    EXPECT_FALSE(thread.Joinable());
    EXPECT_EQ(name, "a name of more ");
    EXPECT_EQ(held.use_count(), 1) << "what the function held is gone";
}

TEST(Thread, AssignmentJoinsTheEarlierOne) {
    bool ended = false;
    Thread thread("first", [&] { ended = true; });
    thread = Thread();
    EXPECT_TRUE(ended);
}

TEST(RunCaught, LogsWhatLeaves) {
    kit::Log log;
    const Logf logf = log.Print();
    EXPECT_TRUE(RunCaught(logf, "flo", [] {}));
    EXPECT_FALSE(RunCaught(logf, "flo", [] { throw std::runtime_error("no valve"); }));
    EXPECT_FALSE(RunCaught(logf, "flo", [] { throw 7; }));
    EXPECT_EQ(log.Text(), "flo: crashed: no valve\nflo: crashed: unknown exception\n");
}

}  // namespace
}  // namespace tarnwel
