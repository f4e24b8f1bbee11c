/*
 * Tests the update checker with a fake clock and a fake site, so that days pass at once and no
 * network is needed. Most checks go through the fixture's Check, which sets the site's answer and
 * shows the resulting state as one line. The test of Run instead moves the clock while another
 * thread runs the loop, and uses timers and a signal to keep in step with it.
 */
#include "internal/update/checker.h"

#include <gtest/gtest.h>

#include "base/text.h"
#include "base/thread.h"
#include "base/wait.h"
#include "tests/kit/clock.h"
#include "tests/kit/http.h"
#include "tests/kit/log.h"

namespace tarnwel::update {
namespace {

using namespace std::chrono_literals;

struct UpdateCheck : testing::Test {
    kit::FakeClock Clock;
    Context Root = Context::Root(Clock);
    std::shared_ptr<kit::FakeClient> Site = std::make_shared<kit::FakeClient>();
    kit::Log Log;
    std::atomic<bool> On = false;
    Signal Round;  // set when it has asked whether it may check
    update::Checker Checker{{{"http://site"}, {}, Site},
                            {.Current = "1.0.359",
                             .On =
                                 [this] {
                                     // Set in each round, even if `On` then forbids the check, so
                                     // a test can see a round that sends no request.
                                     Round.Set();
                                     return On.load();
                                 },
                             .Logf = Log.Print()}};

    // Checks with a site that offers this version; "" makes the site fail.
    std::string Check(const std::string& version) {
        Site->Answer("", kit::Reply(version));
        // Replaces the reply set just before. A failure after 1.0.360 gives "1.0.360 newer no
        // route to host", as the last answer is kept.
        if (version.empty()) Site->Answer("", Error("no route to host"));
        const auto state = Checker.Check(Root);
        return state.Latest + (state.Newer ? " newer" : "") +
               (state.Err ? " " + state.Err->Text() : "");
    }
};

TEST_F(UpdateCheck, KeepsTheLastAnswerAndLogsANewVersionOnce) {
    EXPECT_EQ(Checker.State().Checked, WallTime{});
    EXPECT_EQ(Check(""), " no route to host");
    EXPECT_EQ(Check("1.0.359"), "1.0.359");
    EXPECT_EQ(Check("1.0.360"), "1.0.360 newer");
    EXPECT_EQ(Check(""), "1.0.360 newer no route to host");
    EXPECT_EQ(Check("1.0.360"), "1.0.360 newer");
    EXPECT_EQ(Checker.State().Checked, Clock.Now().Wall);
    EXPECT_EQ(Log.Text(),
              "update check: no route to host\n"
              "update check: version 1.0.360 is out (this is 1.0.359)\n"
              "update check: no route to host\n");
}

TEST_F(UpdateCheck, AStopIsNoFailure) {
    Scope life(Root);
    // Cancels in the middle of the request, so Check finds its caller's context ended and returns
    // the state without recording or logging an error.
    Site->Handle("", [&](auto&&...) {
        life.Cancel();
        return Result<http::Response>(ErrCancelled);
    });
    EXPECT_FALSE(Checker.Check(life).Err);
    EXPECT_EQ(Log.Text(), "");
}

TEST_F(UpdateCheck, LooksOnceADayWhileItIsWanted) {
    Scope life(Root);
    const Thread runner("runner", [&] { Checker.Run(life, 60s); });
    // Stops a second short and finds a timer with one second left, which shows that the round
    // doesn't come early. Only the last second sets it off.
    const auto roundAfter = [&](Duration time) {
        Clock.AwaitTimer(time);
        Clock.Advance(time - 1s);
        Clock.AwaitTimer(1s);  // it is not over yet
        Clock.Advance(1s);
        EXPECT_TRUE(Round.Wait(Root));
    };
    roundAfter(60s);
    roundAfter(24h);
    // Once the next timer is there, the round before it is over, so a wrong check would already
    // show in Checked.
    Clock.AwaitTimer(24h);
    EXPECT_EQ(Checker.State().Checked, WallTime{});

    On = true;
    roundAfter(24h);
    EXPECT_TRUE(Site->AwaitRequests(1));
    // Ends Run, which would otherwise sleep until its next round.
    life.Cancel();
}

}  // namespace
}  // namespace tarnwel::update
