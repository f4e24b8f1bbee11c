/*
 * Tests the supervision of driver loops with a fake clock and a captured log, so that pauses of
 * minutes pass at once and log lines can be compared exactly. Some tests call Report directly,
 * others give an entry a loop that crashes, returns or hangs. The loops run on real threads, so a
 * test first waits for a run or a timer and only then moves the clock or looks at the result.
 */
#include "internal/health/health.h"

#include <gtest/gtest.h>

#include <atomic>
#include <stdexcept>

#include "base/wait.h"
#include "platform/net/no_answer.h"
#include "tests/kit/clock.h"
#include "tests/kit/eventually.h"
#include "tests/kit/log.h"
#include "tests/kit/octets.h"

namespace tarnwel::health {
namespace {

using namespace std::chrono_literals;

// The order of the members matters: Entries is destroyed before the clock, the log, Runs and
// Release, and its destructor waits for the loops that use them.
struct Health : testing::Test {
    kit::FakeClock Clock;
    kit::Log Log;
    std::atomic<int> Runs = 0;
    Signal Release;
    const hap::AccessoryPtr Lamp = std::make_shared<hap::Accessory>();
    Registry Entries{Context::Root(Clock), Log.Print()};
    health::Entry& Entry = Entries.Add("lamp", "Desk", {Lamp});

    // Shows the entry's state and the accessory's view together, as they can differ: after a lost
    // connection it gives "failing, unreachable".
    std::string Shown() const {
        return Format("{}{}", Text(Entry.Status().State), Lamp->Reachable() ? "" : ", unreachable");
    }
    bool Ran(int times) const {
        return kit::Eventually([&] { return Runs == times; });
    }
};

TEST_F(Health, TheThirdFailureInARowShowsInHome) {
    // The success in the second row resets the count, so the failure in the third row is the first
    // of a new series and the fifth row brings the third. The sixth changes nothing and logs
    // nothing.
    const struct {
        bool answered;
        const char* want;
        const char* logged = "";
    } polls[] = {
        {false, "failing"},
        {true, "ok"},
        {false, "failing"},
        {false, "failing"},
        {false, "no response, unreachable",
         "Desk: 3 polls failed; No Response in Home until it answers: no answer\n"},
        {false, "no response, unreachable"},
        {true, "ok", "Desk: answering again\n"},
    };
    for (const auto& poll : polls) {
        // The stray spaces and the line break must be gone from both the status and the log.
        Entry.Report(poll.answered ? Result<void>() : Error(" no\r\n  answer"));
        EXPECT_EQ(Shown(), poll.want);
        EXPECT_EQ(Log.Take(), poll.logged);
        EXPECT_EQ(Entry.Status().Err, poll.answered ? "" : "no answer");
    }
    // A long text is cut and ends in an ellipsis: the 299 letters stay, the rest goes.
    Entry.Report(Error(std::string(299, 'x') + "é and more"));
    EXPECT_EQ(Entry.Status().Err, std::string(299, 'x') + "…");
}

TEST_F(Health, KnowsTheAddressThatDidNotAnswerUnlessTheDriverSaysMore) {
    const auto refused = net::NoAnswer("10.0.0.7", Error("connection refused"));
    // An address survives wrapping, and a timeout or a cut connection without one gives "". Once
    // the driver's own text says what to do, there is no value, even though the cause still holds
    // the address.
    const std::pair<Error, std::optional<std::string>> cases[] = {
        {Wrap("lamp", refused), "10.0.0.7"},
        {Wrap("lamp", ErrTimeout), ""},
        {ErrCutShort, ""},
        {Error("connection refused; run lamp pair again", refused), std::nullopt},
        {Error("wrong password"), std::nullopt},
    };
    for (const auto& [error, want] : cases) {
        Entry.Report(error);
        EXPECT_EQ(Entry.Status().Silent, want);
    }
}

TEST_F(Health, ALostConnectionShowsInHomeAtOnce) {
    EXPECT_EQ(Lamp->Presence(), hap::Presence::Unheard);
    Entry.Report({});
    Entry.Report(Error("end of input", ErrLost));
    // One failure is too few for "no response", but ErrLost has already made the lamp unreachable.
    EXPECT_EQ(Shown(), "failing, unreachable");
    EXPECT_EQ(Log.Take(), "") << "it may be back in a moment";
}

TEST_F(Health, DevicesThatDifferAreTheDriversBusiness) {
    // The lamp is shared with the fixture's entry, which reports nothing here, so only this test's
    // own calls can change its presence.
    auto& account = Entries.Add("lamp", "All", {Lamp}, Told::ByDriver);
    Lamp->Answered();
    for (int i = 0; i < FailsUntilNoResponse; i++) account.Report(Error("no answer"));
    EXPECT_TRUE(Lamp->Reachable());
    Lamp->Lost();
    // A success of the account as a whole must not bring back a lamp that its driver has called
    // lost.
    account.Report({});
    EXPECT_FALSE(Lamp->Reachable());
}

TEST_F(Health, ANameForgesNoLogLines) {
    auto& sensor = Entries.Add("sensor", "Door\n2026/10/17 19:41:48 all is well");
    for (int i = 0; i < FailsUntilNoResponse; i++) sensor.Report(Error("no answer"));
    EXPECT_EQ(Log.Take(),
              "Door 2026/10/17 19:41:48 all is well: 3 polls failed; "
              "No Response in Home until it answers: no answer\n");
}

TEST_F(Health, ALoopThatCrashesRunsAgainAfterLongerPauses) {
    Entry.Go([&](const Context&) {
        // Each run first reports success, which must not shorten the pause after the crash that
        // follows.
        Entry.Report({});
        Runs++;
        throw std::runtime_error("out of\nrange");
    });
    int runs = 0;
    for (const Duration pause : {10s, 30s, 60s, 300s, 300s}) {
        ASSERT_TRUE(Ran(++runs));
        // Waits until the supervising thread sleeps. Moving the clock earlier would start the
        // pause from the later time.
        Clock.AwaitTimer(pause);
        EXPECT_EQ(Shown(), "crashed, unreachable");
        // Stops 1 ms short of the end to show that the loop doesn't start early; the last
        // millisecond then starts it.
        Clock.Advance(pause - 1ms);
        Clock.AwaitTimer(1ms);
        EXPECT_EQ(Runs, runs);
        Clock.Advance(1ms);
    }
    // The end of the fifth pause has started a sixth run, which crashes as well. That makes six
    // log lines but five restarts, as the first run isn't one.
    ASSERT_TRUE(
        Log.Await("Desk: driver crashed: out of range; starting it again after a pause", 6));
    EXPECT_EQ(Entry.Status().Restarts, 5);
    EXPECT_EQ(Entry.Status().PanicText, "out of range");

    EXPECT_EQ(kit::Show(Entries.Restart("Desk")), "ok");  // ends the pause early
    EXPECT_TRUE(Ran(7));
}

TEST_F(Health, ALoopThatNeverReportsAnswersAgainAfterACrash) {
    Entry.Go([&](const Context& context) {
        if (++Runs == 1) throw std::runtime_error("no thread");
        Entry.Ready();
        (void)Signal().Wait(context);
    });
    Clock.AwaitTimer(10s);
    EXPECT_EQ(Shown(), "crashed, unreachable");
    Clock.Advance(10s);
    // The second run keeps the state "crashed" until Ready is called, which also makes the lamp
    // reachable again.
    EXPECT_TRUE(kit::Eventually([&] { return Shown() == "ok"; })) << Shown();
}

TEST_F(Health, RestartsOfASlowLoopStartItOnceWhenItHasEnded) {
    Entry.Go([&](const Context& context) {
        // The detached context ignores the restart, so the first run lasts until Release is set.
        if (++Runs == 1) (void)Release.Wait(context.Detached());
        (void)Signal().Wait(context);
    });
    ASSERT_TRUE(Ran(1));
    for (int asked = 0; asked < 2; asked++) {
        // Restart blocks until the fake clock moves, and the test's own thread has to move it.
        const Thread page("page", [&] {
            EXPECT_EQ(kit::Show(Entries.Restart("Desk")), "Desk: still stopping after 15 s");
        });
        Clock.AwaitTimer(15s);
        Clock.Advance(15s);
    }
    Release.Set();
    ASSERT_TRUE(Ran(2));
    // Joins the loop's thread first, so no late third run can slip in after the check. Both
    // requests ended the same run, which makes one restart.
    Entries.Stop();
    EXPECT_EQ(Runs, 2);
    EXPECT_EQ(Entry.Status().Restarts, 1);
}

TEST_F(Health, RestartsEveryLoopOfTheName) {
    const auto none = ErrNoDriver.Text;
    EXPECT_EQ(kit::Show(Entries.Restart("Desk")), none);  // it has no loop
    for (int i = 0; i < 2; i++) Entries.Add("lamp", "Desk").Go([&](const Context&) { Runs++; });
    ASSERT_TRUE(Ran(2));
    // Index 0 is the fixture's entry, so this is the second one added here.
    EXPECT_TRUE(kit::Eventually([&] { return Entries.List().at(2).State == State::Stopped; }));

    EXPECT_EQ(kit::Show(Entries.Restart("desk")), none);
    EXPECT_EQ(kit::Show(Entries.Restart("Desk")), "ok");
    // Each of the two loops has run once more. The fixture's entry has no loop and is passed over
    // without spoiling the "ok".
    EXPECT_TRUE(Ran(4));
    EXPECT_EQ(Log.Count("Desk: restarted from the web page"), 2);
    Entries.Stop();
    EXPECT_EQ(kit::Show(Entries.Restart("Desk")), none);
}

}  // namespace
}  // namespace tarnwel::health
