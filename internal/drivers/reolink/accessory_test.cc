/*
 * Tests the accessory from both ends: through the characteristics and methods that Home and the
 * camera's page use, and through the list of calls that a simulated camera received. Time is a
 * fake clock that moves only when a test advances it, while the accessory's workers run on threads
 * of their own. Tests therefore wait for a timer, a call or a log line before they go on.
 * Camera.Take returns the calls since the last Take, so its place in a test matters.
 */
#include "internal/drivers/reolink/accessory.h"

#include "base/base64.h"
#include "internal/drivers/reolink/simulated_camera_test.h"
#include "tests/kit/accessory/accessory.h"
#include "tests/kit/clock.h"
#include "tests/kit/eventually.h"
#include "tests/kit/octets.h"

namespace tarnwel::reolink {
namespace {

using namespace std::chrono_literals;
namespace command = protocol::command;
namespace type = hap::characteristic;

// Gives a look at the camera as one line, such as "picture 1:Gate" or "picture fixed", with the
// text of a failure at the end.
std::string show(const cards::CameraLook& seen) {
    std::string text = seen.Picture.empty() ? "" : "picture ";
    for (const auto& view : seen.Views) text += Format("{}:{} ", view.ID, view.Name);
    if (seen.Fixed) text += "fixed ";
    return std::string(Trim(seen.Failure ? text + seen.Failure->Text() : text));
}

// Made is declared after the clock, the log, the ids and the simulated camera, so it is destroyed
// before the things it uses.
class ReolinkCamera : public testing::Test {
public:
    ReolinkCamera() { Camera.SetViews({{1, "Gate"}}); }

    // A second call destroys the earlier accessory and builds a new one with the same IDs, much
    // like a restart with a changed account.
    void Make(Account camera) {
        camera.Name = "Yard";
        Made.emplace(Root, camera, IDs,
                     AccessoryOptions{.Dial = Camera.Dial(), .Logf = Log.Print()});
        Home.Services = Made->Services().value();
        Made->Start();
    }

    hap::Characteristic& Char(hap::TypeCode service, hap::TypeCode characteristic) const {
        return *Home.Service(service)->Char(characteristic);
    }
    // For values that another thread sets. The value is compared as text, so a flag may read "1"
    // or "true" depending on its type.
    bool Becomes(hap::TypeCode service, hap::TypeCode characteristic, const char* want) const {
        return kit::Eventually(
            [&] { return kit::ValueText(Char(service, characteristic).Value()) == want; });
    }

    // Waits for a timer of this length, then moves the clock by it.
    void Pass(Duration time) {
        // Without this wait the clock could move before the worker has set its timer, which would
        // then run from the later time and not fire.
        Clock.AwaitTimer(time);
        Clock.Advance(time);
    }

    kit::FakeClock Clock;
    const Context Root = Context::Root(Clock);
    kit::Log Log;
    kit::MemoryIDs IDs;
    SimulatedCamera Camera;
    std::optional<Accessory> Made;
    hap::Accessory Home;
};

TEST_F(ReolinkCamera, ServicesKeepTheirIdsWhenOthersAreAddedOrRemoved) {
    const auto ids = [&] {
        std::string text;
        for (const auto& service : Home.Services) {
            text += Format("{}={} ", service->IID, service->Type.substr(0, 4));
        }
        return text;
    };
    // The switch for "Gate" keeps 80 although another view now stands before it and its name is in
    // capitals. The new services, among them the switch for "Pond", take numbers not used before.
    Make({.Serial = "7", .Views = {{2, "Gate"}}});
    EXPECT_EQ(ids(), "1=3E 16=110 32=112 48=113 64=C685 80=49 ");
    Make({.Serial = "7", .Hook = "key", .Views = {{1, "Pond"}, {2, "GATE"}}});
    EXPECT_EQ(ids(),
              "1=3E 16=110 32=112 48=113 64=C685 96=85 112=204 128=21A 144=129 160=49 80=49 ");
    Clock.Advance(24h);
    EXPECT_EQ(Camera.Take(), "");  // nobody watched
}

TEST_F(ReolinkCamera, EventsShowAsMotionForAWhile) {
    // Both events arrive at the same moment, and `want` is how long motion then shows. Being awake
    // doesn't shorten the 30 s, a doorbell outranks stillness in one event, and stillness alone
    // never turns the sensor on, hence 0 in the last row.
    const struct {
        protocol::Event first, second;
        int want;  // seconds
    } cases[] = {
        {{.Motion = true}, {.Awake = true}, 30}, {{.Still = true, .Doorbell = true}, {}, 30},
        {{.Motion = true}, {.Asleep = true}, 5}, {{.Motion = true}, {.Still = true}, 5},
        {{.Awake = true}, {.Still = true}, 0},
    };
    Make({.Serial = "7", .Mail = "box"});
    const auto& motion = Char(hap::service::MotionSensor, type::MotionDetected);
    for (const auto& c : cases) {
        Made->Push(c.first);
        Made->Push(c.second);
        int seconds = 0;
        // The limit of 99 ends the loop if motion should never stop.
        for (; seconds < 99 && motion.Value() == hap::Value(true); seconds++) Clock.Advance(1s);
        EXPECT_EQ(seconds, c.want);
    }
}

TEST_F(ReolinkCamera, ThePictureOfWhoComesIsTakenBeforeTheRecordingStarts) {
    const auto selection = kit::FromHex(
        "0116 0104a00f0000 020101 030b 010100 0206 0104a00f0000 0220 010100 020e 010101 020102"
        "0302d007 0402a00f 030b 01028007 02023804 03011e 0311 010100 020c 010101 020100 030101"
        "040120");
    for (const auto& event : {protocol::Event{.Doorbell = true}, {.Motion = true}}) {
        Make({.Serial = "7", .Mail = "box"});
        ASSERT_TRUE(hap::WriteAsController(
            Home, Char(hap::service::CameraRecordingManagement, "209"), EncodeBase64(selection)));
        Made->Push(event);
        // The sensor is already on, so this must not fetch a second picture; the list below has a
        // single snap.
        Made->Push({.Motion = true});  // it goes on
        ASSERT_TRUE(Camera.Heard.Await("live"));
        // The logout between the snap and the stream shows that the picture was finished before
        // the recording connected.
        EXPECT_EQ(Camera.Take(), "dial, snap main, logout, dial, live mainStream");
        Made.reset();
        // Drops the calls made while closing, so the next round starts with an empty list.
        Camera.Take();
    }
}

TEST_F(ReolinkCamera, ThePageShowsASettingThatTheCameraDidNotTake) {
    Make({.Serial = "7"});
    // The camera will give this same answer after a write, so switching the light off appears to
    // have no effect. That must show as a problem with the one setting, with its old value "1",
    // and not as a failure of the whole call.
    Camera.Answer(command::GetLights, "<LedState><lightState>open</lightState></LedState>");
    const auto read = Made->Settings(Root);
    ASSERT_EQ(read.Settings.size(), 1) << read.Failure.value_or(Error("none")).Text();
    EXPECT_EQ(read.Settings[0].Kind, cards::Control::Check);

    const auto written = Made->SetSettings(Root, {{read.Settings[0].Key, "0"}}, {});
    EXPECT_FALSE(written.Failure);
    EXPECT_EQ(written.Problems.size(), 1);
    EXPECT_EQ(written.Settings.at(0).Value, "1");
}

TEST_F(ReolinkCamera, SteeringHoldsItsConnectionForAMinute) {
    Make({.Serial = "7"});
    EXPECT_EQ(show(Made->Steering().Look(Root)), "picture 1:Gate");
    EXPECT_EQ(Camera.Take(), "dial, views, snap main");
    // Fourteen rounds, from 4 s to 56 s, each ask for the views once on the open connection. The
    // fifteenth timer reaches 60 s and brings the logout instead, after which the next look has to
    // dial again.
    for (auto idle = 4s; idle < 60s; idle += 4s) {
        Pass(4s);
        ASSERT_TRUE(Camera.Heard.Await("views"));
        ASSERT_EQ(Camera.Take(), "views");
    }
    Pass(4s);
    ASSERT_TRUE(Camera.Heard.Await("logout"));
    Made->Steering().Look(Root);
    EXPECT_EQ(Camera.Take(), "logout, dial, views, snap main");

    // The connection is lost while steering still holds it. The next look must dial again by
    // itself and show no failure.
    Camera.Cut();
    EXPECT_EQ(show(Made->Steering().Look(Root)), "picture 1:Gate");
    Made->Close();
    EXPECT_EQ(Camera.Take(), "dial, views, snap main, logout");
}

TEST_F(ReolinkCamera, AFailureAfterATurnDoesNotRepeatItOrHangUp) {
    Make({.Serial = "7"});
    Made->Steering().Look(Root);
    Camera.Take();
    // Only the picture fails; the turn itself and the list of views succeed, so the views still
    // show beside the failure.
    Camera.Answer(command::Snapshot, "", 500);
    // Turn waits on the clock, so it needs its own thread while this one moves the time.
    Thread turning("turn", [&] {
        EXPECT_EQ(show(Made->Steering().Turn(Root, cards::Direction::Up, cards::Stride::Medium)),
                  "1:Gate no picture: reolink: the camera sent no picture (500)");
    });
    Pass(900ms);
    Pass(500ms);
    turning.Join();
    // One turn, and neither a dial nor a logout: the connection from the look before is kept in
    // spite of the 500.
    EXPECT_EQ(Camera.Take(), "turn Up, turn Stop, views, snap sub");
}

// The rows share one connection and run in order, so only the first has a "dial". "pOND" matches
// "Pond" without regard to case and saves over id 2. "<Tree>" loses its brackets and takes 3, the
// first id free among 1, 2 and 4. With 64 views the refusal follows the reading of the list, and a
// name with nothing usable in it is refused before any call.
TEST_F(ReolinkCamera, AViewReplacesOneOfTheSameNameOrTakesTheFirstFreeId) {
    std::vector<protocol::View> full;
    for (int id = 1; id <= 64; id++) full.push_back({id, "View"});
    const std::vector<protocol::View> some = {{1, "Gate"}, {2, "Pond"}, {4, "Shed"}};
    const struct {
        std::vector<protocol::View> views;
        const char* name;
        const char* asked;
        const char* failure;
    } cases[] = {
        {some, "pOND", "dial, views, preset setPos 2 pOND, views, snap main", ""},
        {some, "<Tree>", "views, preset setPos 3 Tree, views, snap main",
         "the camera answered, but doesn't list the view"},
        {full, "Tree", "views", "the camera keeps at most 64 views: save over one of them instead"},
        {some, " & ", "", "give the view a name"},
    };
    Make({.Serial = "7"});
    for (const auto& c : cases) {
        Camera.SetViews(c.views);
        const auto seen = Made->Steering().SaveView(Root, c.name);
        EXPECT_EQ(seen.Failure ? seen.Failure->Text() : "", c.failure);
        EXPECT_EQ(Camera.Take(), c.asked);
    }
}

TEST_F(ReolinkCamera, AFixedCameraStillGivesItsPicture) {
    Make({.Serial = "7"});
    // A camera that doesn't support presets counts as fixed, not as failing, so the picture is
    // still fetched.
    Camera.Answer(command::Presets, "", protocol::status::Unsupported);
    EXPECT_EQ(show(Made->Steering().Look(Root)), "picture fixed");
}

TEST_F(ReolinkCamera, ASwitchMovesTheCameraAndTurnsOffAgain) {
    Make({.Serial = "7", .Views = {{3, "Gate"}}});
    auto& on = Char(hap::service::Switch, type::On);
    // The first round reaches the view; the second runs after the camera has become unreachable.
    // The switch goes off 2 s later in both, so a failed move doesn't leave it on.
    for (const auto* line : {"to view \"Gate\" for Home", "view \"Gate\" not reached: no route"}) {
        ASSERT_TRUE(hap::WriteAsController(Home, on, true));
        ASSERT_TRUE(Log.Await(Format("reolink Yard: {}", line)));
        EXPECT_EQ(on.Value(), hap::Value(true));
        Pass(2s);
        ASSERT_TRUE(Becomes(hap::service::Switch, type::On, "false"));
        Camera.SetUnreachable(true);
    }
    // The last "dial" is the attempt that failed. The logout before it shows that a switch, unlike
    // the steering page, doesn't hold its connection.
    EXPECT_EQ(Camera.Take(), "dial, preset toPos 3, logout, dial");
}

// The clock stands still, so no timeout can end the calls.
TEST_F(ReolinkCamera, CloseEndsAMoveAndAllCallsThatWaitBehindIt) {
    Make({.Serial = "7", .Hook = "key", .Views = {{3, "Gate"}}});
    Camera.Answer(command::Preset, "", 0);
    ASSERT_TRUE(hap::WriteAsController(Home, Char(hap::service::Switch, type::On), true));
    ASSERT_TRUE(Camera.Heard.Await("toPos"));
    {
        // Close may run before or after these calls begin to wait behind the move, and in either
        // case both must come back with a failure.
        const Thread page("page", [&] { EXPECT_TRUE(Made->Settings(Root).Failure); });
        const Thread tile("tile", [&] { EXPECT_FALSE(Made->Picture(Root)); });
        Made->Close();
    }
    Made.reset();
    Clock.Advance(1h);
    // Neither waiting call reached the camera; the list holds only the move and its logout. A move
    // ended by Close isn't logged as a view not reached, either.
    EXPECT_EQ(Camera.Take(), "dial, preset toPos 3, logout");
    EXPECT_FALSE(Log.Has("not reached"));
}

TEST_F(ReolinkCamera, TheBatteryIsReadAfterTwelveHoursWithoutAReading) {
    Camera.SetUnreachable(true);
    Make({.UID = "95270000ABCDEFGH"});
    ASSERT_TRUE(Log.Await("battery not read"));
    Pass(5min);  // a second try, which isn't logged
    ASSERT_TRUE(Camera.Heard.Await("dial", 2));
    // The third try is now waiting on its timer, so the picture below is the next thing to dial.
    Clock.AwaitTimer(5min);

    Camera.SetUnreachable(false);
    Camera.SetBattery(20);
    // The picture's connection also serves to read the battery, which has no reading yet, so the
    // two share one dial.
    ASSERT_TRUE(Made->Picture(Root));
    EXPECT_EQ(Camera.Take(), "dial, dial, dial, snap main, battery, logout");
    EXPECT_TRUE(Becomes(hap::service::Battery, type::StatusLowBattery, "0"));
    // The watcher wakes, finds a reading that is 5 min old and sleeps for the rest of the twelve
    // hours without calling the camera.
    Pass(5min);
    Clock.AwaitTimer(12h - 5min);
    EXPECT_EQ(Camera.Take(), "");

    // 20% still counts as enough and 19% as low, so the two readings lie on either side of the
    // limit.
    Camera.SetBattery(19);
    Clock.Advance(12h - 5min);
    EXPECT_TRUE(Becomes(hap::service::Battery, type::StatusLowBattery, "1"));
    EXPECT_EQ(Log.Text(),
              "reolink Yard: battery not read: no route; trying again\n"
              "reolink Yard: battery 20%\n");
}

TEST_F(ReolinkCamera, OneWithoutABatteryIsAskedForItOnce) {
    // This answer settles that there is no battery. Neither the later picture nor a whole day
    // brings another question, and the level stays unknown.
    Camera.Answer(command::Battery, "", 405);
    Make({.UID = "95270000ABCDEFGH"});
    ASSERT_TRUE(Log.Await("has no battery"));
    ASSERT_TRUE(Made->Picture(Root));
    Clock.Advance(24h);
    EXPECT_EQ(Camera.Take(), "dial, battery, logout, dial, snap main, logout");
    EXPECT_FALSE(Char(hap::service::Battery, type::BatteryLevel).IsKnown());
}

// A refusal may only mean that the camera is busy. It is taken for a missing battery once refusals
// have gone on for an hour: the read 1 ms earlier still leaves the matter open.
TEST_F(ReolinkCamera, ABusyOneMayHaveABattery) {
    Camera.Answer(command::Battery, "", protocol::status::Refused);
    Make({.UID = "95270000ABCDEFGH"});
    const auto readWithSettings = [&] { EXPECT_FALSE(Made->Settings(Root).Failure); };
    readWithSettings();
    Clock.Advance(1h - 1ms);
    readWithSettings();
    EXPECT_FALSE(Log.Has("has no battery"));
    Clock.Advance(1ms);
    readWithSettings();
    EXPECT_TRUE(Log.Await("has no battery"));
}

TEST_F(ReolinkCamera, KeepingAwakeBacksOffAndShowsAFault) {
    Camera.SetUnreachable(true);
    Make({.Serial = "7", .KeepAwake = true});
    size_t tries = 0;
    for (const auto pause : {10s, 20s, 20s}) {
        Clock.AwaitTimer(pause);
        // Stopping 1 s short of the pause, with the timer still set for that second, shows that no
        // attempt came early.
        Clock.Advance(pause - 1s);
        Clock.AwaitTimer(1s);
        ASSERT_EQ(Camera.Heard.Count("dial"), ++tries);
        ASSERT_TRUE(Becomes(hap::service::MotionSensor, type::StatusFault, "1"));
        // The camera stays away for the first three attempts and answers the fourth.
        Camera.SetUnreachable(tries < 3);
        Clock.Advance(1s);
    }
    ASSERT_TRUE(Log.Await("listening"));
    EXPECT_TRUE(Becomes(hap::service::MotionSensor, type::StatusFault, "0"));
    Camera.Cut();
    ASSERT_TRUE(Log.Await("closed"));
    // The wait is 10 s again and not 20 s, because the events heard in between reset the pauses.
    Pass(10s);
    ASSERT_TRUE(Log.Await("listening", 2));
    // Three failed attempts for the same reason leave a single "no route" line.
    EXPECT_EQ(Log.Text(),
              "reolink Yard: kept awake so Home can record it\n"
              "reolink Yard: kept awake for motion, but: no route; trying again\n"
              "reolink Yard: kept awake, listening for motion\n"
              "reolink Yard: kept awake for motion, but: closed; trying again\n"
              "reolink Yard: kept awake, listening for motion\n");
}

}  // namespace
}  // namespace tarnwel::reolink
