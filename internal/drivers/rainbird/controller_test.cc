/*
 * Drives a Controller against a fake controller and a fake clock, and compares the changing
 * commands that arrive, written in hex, with those expected. Fake.Water sets the zone reported as
 * watering, Fake.Answer puts a prepared reply in place of the fake's own, and time passes when a
 * test advances the clock. An expected "" means that nothing was sent and no error came back.
 */
#include "internal/drivers/rainbird/controller.h"

#include <gtest/gtest.h>

#include "base/worker.h"
#include "internal/drivers/rainbird/fake_controller_test.h"
#include "internal/drivers/rainbird/tunnel.h"
#include "tests/kit/clock.h"
#include "tests/kit/eventually.h"
#include "tests/kit/log.h"

namespace tarnwel::rainbird {
namespace {

using namespace std::chrono_literals;

// Model comes last because it refers to Fake and Clock and logs to Log, so these must exist before
// it and outlive it. By default the controller can stack runs and report a combined state.
struct yard {
    explicit yard(std::set<uint8_t> supports = {0x4B, 0x4C})
        : Model(Fake, Clock,
                {.Serial = "0123456789ABCDEF",
                 .Zones = {1, 2, 3, 4},
                 .Supports = std::move(supports)}) {
        Model.On.Logf = Log.Print();
    }

    // Each returns the failure, if any, and the changing commands that arrived.
    std::string Sent(const Result<void>& outcome) {
        // Joins the error and the commands without a space: "unexpected reply 01" and "4200" show
        // up as "unexpected reply 014200".
        return outcome ? Fake.TakeChanges() : outcome.error().Text() + Fake.TakeChanges();
    }
    std::string Poll() { return Sent(Model.Poll(Life)); }
    std::string Start(int zone, int seconds = 600) {
        return Sent(Model.Start(Life, zone, seconds));
    }
    std::string Stop(int zone) { return Sent(Model.StopZone(Life, zone)); }
    std::string Maintain() {
        return Sent(Model.Maintain(Life, [](auto&) -> Result<void> { return Error("worked"); }));
    }

    kit::FakeClock Clock;
    const Context Life = Context::Root(Clock);
    kit::Log Log;
    fakeController Fake;
    Controller Model;
};

TEST(Replies, AreChecked) {
    kit::FakeClock clock;
    const auto life = Context::Root(clock);
    fakeController fake;
    const Client client(fake, life);
    const auto state = [&](const char* reply) {
        fake.Answer("4C", reply);
        return client.ReadState({sip::CombinedState}).error().Text();
    };
    EXPECT_EQ(state("004C01"), "rainbird: command 4C refused: not supported");
    // The reason is a set of bits, and 0A holds two of them. One without a name, 10, is shown in
    // decimal.
    EXPECT_EQ(state("004C0A"), "rainbird: command 4C refused: bad length, checksum error");
    EXPECT_EQ(state("004C10"), "rainbird: command 4C refused: code 16");
    EXPECT_EQ(state("0005"), "rainbird: unexpected reply 00 05");
    fake.Answer("39", "0140");
    EXPECT_EQ(kit::Show(client.RunZone(1, 1)), "rainbird: acknowledged 40, sent 39");
    // The mask is 05 00 00 80. Its first octet has the bits of zones 1 and 3, and the top bit of
    // the fourth is zone 32.
    fake.Answer("03", "830005000080");
    EXPECT_EQ(ZonesText(*client.ReadZones()), "[1 3 32]");
}

TEST(Controller, StacksRunsIfSupported) {
    yard y;
    EXPECT_EQ(y.Start(9), "rainbird: no zone 9");
    EXPECT_EQ(y.Start(1, 61), "4B000102");
    EXPECT_EQ(y.Start(1), "");  // already started, though no poll has seen it
    EXPECT_EQ(y.Maintain(), irrigation::ErrZoneBusy.Text);
    EXPECT_EQ(y.Start(2, 20000), "4B0002FF");
    EXPECT_EQ(y.Start(2), "");
    // Zone 2 still waits on the stack. Stopping it only notes the wish, and the next start
    // withdraws that, so neither sends a command.
    EXPECT_EQ(y.Stop(2), "");
    EXPECT_EQ(y.Start(2), "");
    EXPECT_EQ(y.Model.Snapshot().Awaited, (std::set{1, 2}));
    EXPECT_EQ(y.Stop(1), "4200");

    y.Fake.Water(2);
    EXPECT_EQ(y.Poll(), "");
    EXPECT_TRUE(y.Model.Snapshot().Awaited.empty());
    EXPECT_EQ(y.Start(3), "4B00030A");
    y.Fake.Answer("42", "01");  // a malformed reply is no refusal
    EXPECT_EQ(y.Stop(2), "rainbird: unexpected reply 014200");
    // The refused advance is followed by a stop of all zones, which also drops zone 3 from the
    // stack. The refusal is remembered, so stopping zone 4 later sends just 40.
    y.Fake.Answer("42", "004200");
    EXPECT_EQ(y.Stop(2), "4200 40");
    EXPECT_TRUE(y.Model.Snapshot().Awaited.empty());
    y.Fake.Water(0);
    EXPECT_EQ(y.Start(4, 0), "4B000401");
    EXPECT_EQ(y.Stop(4), "40");

    y.Fake.Water(0, false);
    EXPECT_EQ(y.Poll(), "");
    EXPECT_EQ(y.Start(1), ErrWateringOff.Text);
}

TEST(Controller, EndsAStoppedZoneWhenItLeavesTheStack) {
    yard y;
    const auto pollWith = [&](int zone) {
        y.Fake.Water(zone);
        return y.Poll();
    };
    y.Start(1);
    y.Start(2);
    EXPECT_EQ(y.Stop(1), "4200");
    EXPECT_EQ(y.Start(3), "4B00030A");  // behind 2, which no poll has seen yet
    y.Start(4);
    EXPECT_EQ(y.Stop(2) + y.Stop(4), "");
    EXPECT_EQ(y.Model.Snapshot().Awaited, std::set{3});

    // The reply is malformed, so zone 2 stays unwanted and the next poll sends the advance again.
    y.Fake.Answer("42", "01");
    EXPECT_EQ(pollWith(2), "4200");
    y.Fake.Answer("42", "0142");
    EXPECT_EQ(pollWith(2), "4200");
    EXPECT_EQ(pollWith(3), "");
    EXPECT_EQ(pollWith(0), "");  // the pause between two zones
    EXPECT_EQ(pollWith(4), "4200");

    // Someone empties the stack at the controller. Later runs of these zones aren't Home's.
    EXPECT_EQ(pollWith(1), "");
    EXPECT_EQ(y.Start(4), "4B00040A");
    EXPECT_EQ(y.Stop(4), "");
    // Two idle polls 15 s apart make the model forget that zone 4 was to be stopped. The single
    // idle poll above didn't.
    for (const int zone : {2, 0, 0, 4}) {
        EXPECT_EQ(pollWith(zone), "") << zone;
        y.Clock.Advance(15s);
    }

    // A stop that the controller never received expires too.
    for (const auto silence : {2min, 3min}) {
        // Each stop fails at the refresh but is noted. After 2 minutes it still takes effect,
        // after 3 no longer.
        pollWith(1);
        y.Fake.Answer("4C", "00");
        y.Stop(1);
        y.Clock.Advance(silence);
        EXPECT_EQ(pollWith(1), silence == 2min ? "4200" : "");
    }
}

TEST(Controller, QueuesRunsIfStackingIsUnsupported) {
    yard y({0x3B});
    EXPECT_EQ(y.Start(1), "3900010A");
    // The list is evaluated from left to right. Zone 3 is stopped before its turn, and the second
    // start of zone 2 leaves its first run of 1 minute in place, as 39000201 shows below.
    for (const auto& sent : {y.Start(2, 60), y.Start(3), y.Start(4), y.Start(2), y.Stop(3)}) {
        EXPECT_EQ(sent, "");
    }
    y.Fake.Water(1);
    y.Clock.Advance(100s);
    EXPECT_EQ(y.Poll(), "");
    EXPECT_EQ(y.Model.Snapshot().State.Remaining, 500);  // by our own count
    y.Fake.Answer("3B", "BB000000012C000001000000");
    EXPECT_EQ(y.Poll(), "");
    EXPECT_EQ(y.Model.Snapshot().State.Remaining, 300);

    y.Fake.Water(0);
    EXPECT_EQ(y.Maintain(), irrigation::ErrZoneBusy.Text);
    // Fails the command before the fake carries it out, with an error that allows a repeat, so
    // zone 2 stays queued and goes out at the next poll.
    y.Fake.Wire = [](ByteView command, const auto& carryOut) -> Result<Bytes> {
        if (command[0] == sip::RunZone) return ErrBusy;
        return carryOut();
    };
    EXPECT_EQ(y.Poll(), "");
    y.Fake.Wire = {};
    EXPECT_EQ(y.Poll(), "39000201");
    y.Fake.Answer("39", "003902");
    EXPECT_EQ(y.Poll(), "");  // zone 2 may have started without showing yet
    y.Clock.Advance(15s);
    // Zone 4 is refused by the prepared answer and dropped: the next poll sends nothing, and
    // Maintain finds the queue empty.
    EXPECT_EQ(y.Poll(), "3900040A");
    EXPECT_EQ(y.Poll(), "");
    EXPECT_EQ(y.Maintain(), "worked");
    y.Fake.Water(3);  // by hand, since the last poll
    EXPECT_EQ(y.Maintain(), irrigation::ErrZoneBusy.Text);
}

// The controller's own program starts, or goes on to its next zone, between polls.
TEST(Controller, ReadsTheActiveZoneBeforeItStartsOrStops) {
    yard y;
    EXPECT_EQ(y.Poll(), "");
    y.Fake.Water(3);
    EXPECT_EQ(y.Start(1), "4B00010A");
    EXPECT_EQ(y.Model.Snapshot().Awaited, std::set{1});
    EXPECT_EQ(y.Stop(1), "");
    y.Fake.Water(1);
    EXPECT_EQ(y.Poll(), "4200");

    y.Fake.Water(1);
    EXPECT_EQ(y.Poll(), "");
    y.Fake.Water(2);
    EXPECT_EQ(y.Stop(1), "") << "would end zone 2";
    EXPECT_EQ(y.Stop(2), "4200");

    yard old(std::set<uint8_t>{});
    EXPECT_EQ(old.Poll(), "");
    old.Fake.Water(3);
    EXPECT_EQ(old.Start(1), "") << "would end zone 3";
    EXPECT_EQ(old.Model.Snapshot().Awaited, std::set{1});
}

TEST(Controller, StopsAZoneThatNoPollHasShownYet) {
    yard y;
    y.Start(1);
    y.Start(2);
    // The fake reports no zone, but a run stacked a moment ago still counts as active, so the stop
    // is sent.
    EXPECT_EQ(y.Poll(), "");
    EXPECT_EQ(y.Stop(1), "4200");
    EXPECT_EQ(y.Poll(), "");
    EXPECT_EQ(y.Model.Snapshot().Awaited, std::set{2});
}

TEST(Controller, EndsAStoppedZoneOnceEvenIfAnAnswerIsLost) {
    yard y;
    y.Fake.Water(1);
    EXPECT_EQ(y.Poll(), "");
    y.Fake.Answer("4C", "00");
    // The stop is noted before the state is read, so Ending is set although the call fails.
    EXPECT_EQ(y.Stop(1), "rainbird: unexpected reply 00");
    EXPECT_TRUE(y.Model.Snapshot().Ending);
    y.Fake.Water(1);
    EXPECT_EQ(y.Poll(), "4200");

    // An advance sent because of an old report could end the next zone, so the model holds back.
    // 15 s later the same report is believed.
    EXPECT_EQ(y.Poll(), "") << "the controller reports an old state: zone 2 waters now";
    EXPECT_EQ(y.Model.Snapshot().State.ActiveZone, 0);
    y.Clock.Advance(15s);
    EXPECT_EQ(y.Poll(), "4200") << "zone 1 didn't end";
}

TEST(Controller, ForgetsItsQueueWhenSwitchedOff) {
    yard y(std::set<uint8_t>{});
    y.Start(1);
    y.Start(2);
    EXPECT_EQ(y.Model.Snapshot().Awaited, (std::set{1, 2}));
    // C800 reports the switch as off, C801 as on. Zone 2 left the queue while it was off, so it
    // doesn't start a minute later.
    y.Fake.Answer("48", "C800");
    EXPECT_EQ(y.Poll(), "");
    y.Fake.Answer("48", "C801");
    y.Clock.Advance(1min);
    EXPECT_EQ(y.Poll(), "");
}

TEST(Controller, NoZoneStartsDuringScheduleWork) {
    yard y;
    Result<void> started;
    const auto work = [&](irrigation::Schedule&) -> Result<void> {
        // The start waits for the turn that Maintain holds during the work. Once its 30 s timer
        // exists, the clock is moved on and the start gives up.
        const Thread home("home", [&] { started = y.Model.Start(Scope(y.Life, 30s), 1, 60); });
        y.Clock.AwaitTimer(30s);
        y.Clock.Advance(30s);
        return {};
    };
    EXPECT_EQ(y.Sent(y.Model.Maintain(y.Life, work)), "");
    EXPECT_EQ(kit::Show(started), ErrTimeout.Text);
}

TEST(Controller, SendsNothingToAStrangerAtItsAddressAndSearchesUntilItAnswers) {
    yard y;
    const std::string other =
        "rainbird: 10.0.0.7 is now serial 00000000000000FF, not 0123456789ABCDEF; not using it";
    EXPECT_EQ(y.Poll(), "");
    y.Fake.Answer("05", "8500000000000000FF");
    EXPECT_EQ(y.Start(1), other);
    EXPECT_EQ(y.Maintain(), other);

    kit::Log seen;
    y.Fake.Search = [&]() -> std::string {
        seen.Print()("look");
        if (seen.Count("look") < 3) return "";
        y.Fake.Answer("05", "850123456789ABCDEF");
        return "10.0.0.9";
    };
    const Worker loop(y.Life, "loop", [&](const Context& context) {
        y.Model.Run(context,
                    [&](const auto& outcome) { seen.Print()(outcome ? "good" : "failed"); });
    });
    // Starts at 2 because Run doesn't pause after its first poll.
    size_t polls = 2;
    for (const auto pause : {15s, 60s, 60s}) {
        ASSERT_TRUE(seen.Await("failed", polls++));
        y.Clock.AwaitTimer(pause);
        // The second failure is followed by 15 s, the third and fourth by 60 s, and the fault
        // shows from the third on.
        EXPECT_EQ(y.Model.Snapshot().Fault, pause == 60s);
        y.Clock.Advance(pause);
    }
    ASSERT_TRUE(seen.Await("good"));
    EXPECT_EQ(seen.Text(), "failed\nfailed\nfailed\nlook\nfailed\nlook\nfailed\nlook\ngood\n");
    // Start, Maintain and the polls all met the same stranger, yet it is logged once.
    EXPECT_EQ(y.Log.Text(), other + "\nrainbird: controller moved to 10.0.0.9\n");
    EXPECT_EQ(y.Fake.TakeChanges(), "");
}

}  // namespace
}  // namespace tarnwel::rainbird
