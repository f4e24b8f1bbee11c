/*
 * Runs the whole driver against a hub that the test plays by hand. Each dial puts the far end of a
 * memory stream into callers; accept takes it, and then hear and say exchange WebSocket frames
 * with the driver. Time in the driver is home.Clock, which moves only when a test advances it,
 * while patience limits the real waiting. A session's request ids count from 1, and connect uses
 * up the first, so a test's own first write is heard as 2.
 */
#include "internal/drivers/harmony/driver.h"

#include <gtest/gtest.h>

#include <future>

#include "base/text.h"
#include "base/wait.h"
#include "internal/drivers/harmony/client.h"
#include "tests/kit/driver/card.h"
#include "tests/kit/driver/driver.h"
#include "tests/kit/octets.h"

namespace tarnwel::harmony {
namespace {

using namespace std::chrono_literals;

// Covers the odd entries of a saved list: -1 gets no switch, 8 has no label and is named "Activity
// 8", and the second 7 is dropped. Two switches remain.
constexpr std::string_view savedHub =
    R"({"harmony":[{"id":"42","host":"::7","domain":"a.test","name":"Den","activities":[)"
    R"({"id":"-1","label":"PowerOff"},{"id":"7","label":"TV"},{"id":"8","label":""},)"
    R"({"id":"7","label":"Twice"}]}]})";
// The iids of the On characteristics for activities 7 and 8. The one just below otherOn is that
// switch's name.
constexpr uint64_t tvOn = 34;
constexpr uint64_t otherOn = 50;

// The test plays the hub. Calls that wait for the hub run on other threads.
class Harmony : public testing::Test {
protected:
    // Each session in these tests must be dialled with this URL, whether the domain was saved or
    // has just been read from provisioning. An IPv6 address such as ::7 needs its brackets here.
    Harmony() {
        home.World.Shared.Of<Network>()->Dial = [this](const Context&, const std::string& url,
                                                       const http::HeaderList& headers) {
            EXPECT_EQ(url, "ws://[::7]:8088/?domain=a.test&hubId=42");
            EXPECT_EQ(headers.Get("Origin"), "http://sl.dhg.myharmony.com");
            auto [ours, theirs] = kit::MemoryStream::Pair();
            callers.Offer(std::move(theirs));
            return std::make_unique<ws::Conn>(std::move(ours), Bytes(), home.Clock);
        };
    }

    // Blocks until the driver dials. The stream of an earlier connection is destroyed when the new
    // one takes its place.
    void accept() { hub = callers.Pop(patience).value(); }

    // Reads one octet at a time, so that it stops exactly at the end of a frame. The buffer is
    // local, and octets of a following frame would be lost with it.
    ws::Frame hear() {
        Bytes received;
        while (true) {
            if (const auto frame = ws::ReadFrame(received, 1000).value()) return *frame;
            hub->Read(patience, {&received.emplace_back(), 1}).value();
        }
    }

    void say(std::string_view text) {
        Bytes frame;
        ws::AppendFrame(frame, ws::Opcode::Text, AsBytes(text), {});
        ASSERT_TRUE(hub->Write(patience, frame));
    }

    // Sends a notification as the hub does unasked, so it has no id.
    void report(std::string_view activity, int status) {
        say(Format(R"({{"type":"connect.stateDigest?notify",)"
                   R"("data":{{"activityId":"{}","activityStatus":{}}}}})",
                   activity, status));
    }

    // Answers the driver's first request, which asks for the current activity. The text of running
    // goes in without quotes, so the hub's result is a number here.
    void connect(const std::string& running) {
        accept();
        EXPECT_EQ(json::Parse(hear().Payload).value()["hbus"]["id"].Text(), "1");
        say(R"({"id":1,"code":200,"data":{"result":)" + running + "}}");
    }

    const hap::Accessory& accessory() const { return *home.Running.Accessories.at(0); }
    // Waits for values that the hub has confirmed, or for an unreachable hub. Without the check of
    // Presence, switches that are false from the start would match before anything was heard.
    bool shows(const std::string& values) const {
        return kit::Eventually([&] {
            const bool isHeard = accessory().Presence() != hap::Presence::Unheard;
            return (isHeard || !accessory().Reachable()) && kit::ValuesText(accessory()) == values;
        });
    }
    // A write blocks until the hub answers, and the test's thread has to give that answer, so the
    // write runs on another.
    std::future<std::string> write(uint64_t iid, bool on) const {
        return std::async(std::launch::async, [this, iid, on] {
            return kit::WriteCharacteristic(accessory(), iid, on);
        });
    }

    // Members are destroyed in reverse order. realClock must outlive patience, and callers must
    // outlive home, whose Dial puts streams into it.
    SystemClock realClock;
    const Scope patience{Context::Root(realClock), kit::Patience};
    Queue<std::unique_ptr<kit::MemoryStream>> callers{4};
    kit::DriverHome home{Driver()};
    std::unique_ptr<kit::MemoryStream> hub;
};

TEST_F(Harmony, AddingAgainKeepsOnlyTheName) {
    home.SetAccounts(R"({"harmony":[{"id":"42","host":"old","name":"Den"}]})");
    EXPECT_EQ(kit::CardFlow(home.Card("harmony")).Submit({{"host", "hub"}}),
              "error: no Harmony Hub answers at hub: harmony: provisioning: 404 Not Found");
    // 59 is the length of ProvisionRequest, which is posted as it stands.
    EXPECT_EQ(home.Web.TakeRequests().at(0).Body.size(), 59);

    home.Web.Answer(
        "http://[::7]:8088/",
        kit::Reply(R"({"data":{"activeRemoteId":42,"discoveryServer":"https://a.test/D"}})"));
    // Runs the command on another thread while this one answers its request for the activities.
    // The address ::07 is dialled and saved in its short form ::7.
    const auto add = [&](std::string_view answer) {
        auto said = std::async(std::launch::async, [&] { return home.Run({"add", "-host=::07"}); });
        accept();
        hear();
        say(answer);
        EXPECT_EQ(Hex(AsBytes(hear().Payload)), "03e8");  // closed with 1000
        return said.get();
    };
    // The entry without an id is dropped. The one with -1 is saved but not counted, which leaves
    // 1.
    EXPECT_EQ(
        add(R"({"id":"1","data":{"activity":[{"id":-1},{"id":7,"label":"TV"},{"label":"?"}]}})"),
        "saved Den at ::7 with 1 activities; restart the helper to bring it into Home\n");
    add(R"({"id":"1","data":{"activity":[{"id":-1},{"id":7}]}})");  // without the labels
    EXPECT_EQ(add(R"({"id":"1","code":200})"), "error: harmony: config: no data");
    // The address "old" is replaced, while Den stays because no name was given. Activity 7 still
    // has the label TV after a list without labels, and the add that failed has changed nothing.
    EXPECT_EQ(home.AccountsText(),
              R"({"harmony":[{"id":"42","host":"::7","domain":"a.test","name":"Den",)"
              R"("activities":[{"id":"-1","label":""},{"id":"7","label":"TV"}]}]})");
    EXPECT_EQ(home.Run({"list"}), "Den  ::7  harmony:42  1 activities\n");
}

TEST_F(Harmony, SwitchesAndHubFollowEachOther) {
    home.SetAccounts(savedHub);
    ASSERT_EQ(home.Start(), "ok");
    EXPECT_EQ(accessory().Presence(), hap::Presence::Unheard);
    const auto tv = accessory().Services.at(1)->Char(hap::characteristic::On);
    tv->Restore(true);  // from the last run
    EXPECT_EQ(write(tvOn, false).get(), "-70402") << "it may run, and the hub can't be told";
    connect("-1");
    // The hub's word replaces the restored value: tv was true, but no activity runs.
    ASSERT_TRUE(shows("34=false 50=false"));
    report("8", 2);
    ASSERT_TRUE(shows("34=false 50=true"));
    EXPECT_EQ(kit::ReadCharacteristic(accessory(), otherOn - 1), "\"Activity 8\"");

    auto written = write(tvOn, true);
    EXPECT_EQ(hear().Payload,
              R"({"hbus":{"cmd":"harmony.activityengine?runactivity","id":"2","params":{)"
              R"("activityId":"7","args":{"rule":"start"},"async":"true","timestamp":0}},)"
              R"("hubId":"42","timeout":30})");
    // The first answer settles the call. 100 isn't above 299 and so counts as success, and the 500
    // with the same id comes too late to matter.
    say(R"({"id":"2","code":100})");
    say(R"({"id":"2","code":500})");
    EXPECT_EQ(written.get(), "ok");
    report("8", 2);  // for an earlier start
    report("7", 2);
    // Returns although the test gives no answer: the hub has gone on to 7, so there is nothing of
    // 8 to stop.
    EXPECT_EQ(write(otherOn, false).get(), "ok");  // nothing is sent
    EXPECT_EQ(kit::ValuesText(accessory()), "34=true 50=false");

    written = write(tvOn, false);
    // Turning off the running activity's switch is sent as a start of -1, the hub's id for all
    // off.
    EXPECT_NE(hear().Payload.find(R"("id":"3","params":{"activityId":"-1")"), std::string::npos);
    say(R"({"id":"3","code":503})");
    EXPECT_EQ(written.get(), "-70402");
    // After a refused off the activity still runs, so its switch must stay on.
    EXPECT_EQ(kit::ValuesText(accessory()), "34=true 50=false");

    // Status 0 means that all is off, whichever activity the message names.
    report("7", 0);
    EXPECT_TRUE(shows("34=false 50=false"));
}

TEST_F(Harmony, ASceneThatStartsAnotherActivityTurnsNothingOff) {
    home.SetAccounts(savedHub);
    ASSERT_EQ(home.Start(), "ok");
    connect("8");
    ASSERT_TRUE(shows("34=false 50=true"));

    const auto tv = accessory().Services.at(1)->Char(hap::characteristic::On);
    const auto other = accessory().Services.at(2)->Char(hap::characteristic::On);
    // Tells each write what else the scene asks for. From this an off can see that another
    // activity is to start, which ends the running one without a separate request.
    const hap::Session scene{.Request = {{other.get(), false}, {tv.get(), true}}};
    auto written = std::async(std::launch::async, [&] {
        // The operands run in order: first the on, which the hub refuses, then the off, which
        // succeeds without a request. A request for the off would get no answer from this test.
        return !hap::WriteAsController(accessory(), *tv, true, scene) &&
               hap::WriteAsController(accessory(), *other, false, scene);
    });
    hear();
    say(R"({"id":"2","code":503})");
    EXPECT_TRUE(written.get());
    EXPECT_EQ(kit::ValuesText(accessory()), "34=false 50=true") << "it still runs";

    // Now the off comes first. It must send nothing here either, so the first message heard is the
    // start of 7.
    written = std::async(std::launch::async, [&] {
        return hap::WriteAsController(accessory(), *other, false, scene) &&
               hap::WriteAsController(accessory(), *tv, true, scene);
    });
    EXPECT_NE(hear().Payload.find(R"("activityId":"7")"), std::string::npos);
    say(R"({"id":"3","code":200})");
    EXPECT_TRUE(written.get());
    EXPECT_TRUE(shows("34=true 50=false"));
}

TEST_F(Harmony, SilenceALateAnswerAndALostConnection) {
    home.SetAccounts(savedHub);
    ASSERT_EQ(home.Start(), "ok");
    connect("-1");
    ASSERT_TRUE(shows("34=false 50=false"));
    // The timer has to exist before the clock moves, or advancing would not count towards it.
    home.Clock.AwaitTimer(50s);

    auto written = write(tvOn, true);
    hear();
    // A start that gets no answer fails after 30 seconds.
    home.Clock.Advance(30s);
    EXPECT_EQ(written.get(), "-70402");
    // These 20 seconds and the 30 before them make up the 50 of the timer, after which the driver
    // pings the silent hub.
    home.Clock.Advance(20s);
    EXPECT_EQ(hear().Opcode, ws::Opcode::Ping);

    written = write(otherOn, true);
    hear();
    // The second write has id 3, so this late answer to the first must not settle it. Closing the
    // stream is what makes it fail.
    say(R"({"id":"2","code":200})");  // for another call
    hub->Close();
    EXPECT_EQ(written.get(), "-70402");
    ASSERT_TRUE(shows("unreachable 34=false 50=false"));

    // The driver waits 15 seconds before it dials again. The new session starts its ids at 1, as
    // connect expects.
    home.Clock.AwaitTimer(15s);
    home.Clock.Advance(15s);
    connect("7");
    ASSERT_TRUE(shows("34=true 50=false"));

    written = write(otherOn, true);
    hear();
    // The end of the bridge's context fails the write that still waits, and the hub is sent a
    // Close frame.
    home.Life->Cancel();
    EXPECT_EQ(written.get(), "-70402");
    EXPECT_EQ(hear().Opcode, ws::Opcode::Close);
}

// After a start without an answer, the activity may run.
TEST_F(Harmony, AnOffThatTheHubRefusesIsSentAgain) {
    home.SetAccounts(savedHub);
    ASSERT_EQ(home.Start(), "ok");
    connect("-1");
    ASSERT_TRUE(shows("34=false 50=false"));
    auto written = write(tvOn, true);
    hear();
    home.Clock.Advance(30s);
    EXPECT_EQ(written.get(), "-70402");
    // The switch shows false, but the unanswered start may have worked, so an off can't be
    // skipped. A refusal doesn't settle this, and the second off must be sent as well.
    for (const int id : {3, 4}) {
        written = write(tvOn, false);
        EXPECT_NE(hear().Payload.find(R"("activityId":"-1")"), std::string::npos);
        say(Format(R"({{"id":"{}","code":503}})", id));
        EXPECT_EQ(written.get(), "-70402");
    }
}

TEST_F(Harmony, AnOffCountsWhileTheOnIsUnderWay) {
    home.SetAccounts(savedHub);
    ASSERT_EQ(home.Start(), "ok");
    connect("-1");
    ASSERT_TRUE(shows("34=false 50=false"));

    auto on = write(tvOn, true);
    hear();
    auto off = write(tvOn, false);
    // The off has to be under way before the on is answered; otherwise the two writes would merely
    // follow each other.
    home.Clock.AwaitTimer(10s);
    say(R"({"id":"2","code":200})");
    // The off is sent although the hub has not yet reported that 7 runs: the accepted start is
    // enough.
    EXPECT_NE(hear().Payload.find(R"("id":"3","params":{"activityId":"-1")"), std::string::npos);
    say(R"({"id":"3","code":200})");
    EXPECT_EQ(on.get() + off.get(), "okok");
    EXPECT_EQ(kit::ValuesText(accessory()), "34=false 50=false");
}

// The other tests leave provisioning unanswered, and the saved data is then enough to connect.
// Here an answer comes, but with the remote ID 43 instead of the saved 42, and that must stop the
// driver.
TEST_F(Harmony, AnotherHubAtItsAddressIsNotTakenForIt) {
    home.Web.Answer("http://[::7]:8088/", kit::Reply(R"({"data":{"activeRemoteId":43}})"));
    home.SetAccounts(savedHub);
    ASSERT_EQ(home.Start(), "ok");
    ASSERT_TRUE(shows("unreachable 34=false 50=false"));
    EXPECT_TRUE(
        kit::Eventually([&] { return home.Health->List()[0].Err.ends_with("43, not 42"); }));
    // The ID is compared before the dial, so the wrong hub never gets a connection.
    EXPECT_EQ(callers.Size(), 0);
}

}  // namespace
}  // namespace tarnwel::harmony
