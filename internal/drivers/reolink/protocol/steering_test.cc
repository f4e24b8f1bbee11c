/*
 * Runs the steering functions against a fake camera and a clock that the tests move, and compares
 * the results and the documents the camera heard. Where the code is expected to sleep for a turn
 * or between tries, a second thread moves the clock on, so the tests needn't wait in real time.
 * The documents are compared in the order they were sent, which shows that the stop follows the
 * turn.
 */
#include "internal/drivers/reolink/protocol/steering.h"

#include "base/thread.h"
#include "internal/drivers/reolink/protocol/fake_camera_test.h"

namespace tarnwel::reolink::protocol {
namespace {

using namespace std::chrono_literals;
using kit::Show;

class Steering : public CameraTest {
protected:
    // Moves the clock past several waits of the same length, one after the other.
    Thread pass(int waits, Duration each) {
        return Thread("time", [this, waits, each] {
            for (int i = 0; i < waits; i++) {
                // Advances only once the code under test has set its timer. If the clock moved
                // earlier, that timer would start too late to be reached.
                clock.AwaitTimer(each);
                clock.Advance(each);
            }
        });
    }

    static std::string control(std::string_view fields) {
        return Format(
            "<body><PtzControl version=\"1.1\"><channelId>0</channelId>{}</PtzControl></body>",
            fields);
    }
    const std::string stop = control("<command>Stop</command>");
};

TEST_F(Steering, TurnsAndStops) {
    camera.Answer(command::Steer, 200);
    // The thread is kept in a variable because it has to live while Turn sleeps.
    const auto time = pass(1, 700ms);
    const auto began = clock.Now().Mono;
    EXPECT_EQ(Show(Turn(context, *conn, "left", 700ms)), "ok");
    EXPECT_EQ(clock.Now().Mono - began, 700ms);
    EXPECT_EQ(camera.Heard(command::Steer),
              control("<command>Left</command><speed>32</speed>") + stop);
}

TEST_F(Steering, StopsAfterARefusedTurn) {
    // 500 isn't the busy status, so there are no retries and nothing has to move the clock. The
    // stop is refused as well, but the result names the turn.
    camera.Answer(command::Steer, 500);
    const auto turned = Turn(context, *conn, "up", 1s);
    EXPECT_EQ(Show(turned), "reolink: the camera refused to turn up (status 500)");
    EXPECT_TRUE(Is(turned.error(), ErrRefused));
    EXPECT_EQ(camera.Heard(command::Steer),
              control("<command>Up</command><speed>32</speed>") + stop);
}

TEST_F(Steering, StopsTheTurnWithoutDelayingACancelledCaller) {
    // Cancels without replying, and the stop gets no reply either. Only stopGrace ends that wait,
    // hence 1 s on the clock instead of the hour.
    camera.On[command::Steer] = [&](const Request&) { context.Cancel(); };
    const auto began = clock.Now().Mono;
    EXPECT_EQ(Show(Turn(context, *conn, "down", 1h)), "cancelled");
    EXPECT_TRUE(camera.Heard(command::Steer).ends_with(stop));
    EXPECT_EQ(clock.Now().Mono - began, 1s);
}

TEST_F(Steering, TriesABusyCameraTwentyTimes) {
    // The first call meets 20 refusals and fails; the second meets the other 19 and succeeds on
    // its twentieth try. Each call pauses 19 times, which makes the 38 waits below.
    int busy = 39;
    camera.On[command::Preset] = [&](const Request& to) {
        camera.Reply(to, busy-- > 0 ? 400 : 200);
    };
    const auto time = pass(38, 300ms);
    EXPECT_EQ(Show(GoToView(context, *conn, 3)),
              "reolink: the camera refused to go to the view (status 400)");
    EXPECT_EQ(Show(GoToView(context, *conn, 3)), "ok");
}

TEST_F(Steering, SavesAndVisitsViews) {
    camera.Answer(command::Preset, 200);
    // This call and the next fail before anything is sent, so the camera hears only the two after
    // them.
    EXPECT_EQ(Show(SaveView(context, *conn, 1, " \"' ")), "reolink: view 1 \"\"");
    EXPECT_EQ(Show(GoToView(context, *conn, 65)), "reolink: view 65");
    EXPECT_EQ(Show(SaveView(context, *conn, 64, "Gate & drive")), "ok");
    EXPECT_EQ(Show(GoToView(context, *conn, 1)), "ok");
    const std::string head =
        "<body><PtzPreset version=\"1.1\"><channelId>0</channelId><presetList><preset>";
    const std::string tail = "</preset></presetList></PtzPreset></body>";
    EXPECT_EQ(camera.Heard(command::Preset),
              head + "<id>64</id><name>Gate drive</name><command>setPos</command>" + tail + head +
                  "<id>1</id><command>toPos</command>" + tail);
}

TEST_F(Steering, ListsViews) {
    std::string presets = "<preset><id> 9 </id><name> Gate </name></preset>";
    // Only the first 3 is kept, and without a name it becomes "View 3". 0 and 70 are out of range,
    // the second 3 is a duplicate, and x is no number.
    for (const auto* id : {"3", "0", "3", "70", "x"}) {
        presets += Format("<preset><id>{}</id></preset>", id);
    }
    camera.Answer(command::Presets, 200,
                  "<PtzPreset><presetList>" + presets + "</presetList></PtzPreset>");
    EXPECT_EQ(Views(context, *conn).value(), (std::vector<View>{{9, "Gate"}, {3, "View 3"}}));
    camera.Answer(command::Presets, 200, "<Other/>");
    EXPECT_EQ(Views(context, *conn).error().Text(), "reolink: saved views: no PtzPreset");
    camera.Answer(command::Presets, 405);
    const auto fixed = Views(context, *conn).error();
    EXPECT_EQ(fixed.Text(), "this camera can't turn (saved views: status 405)");
    EXPECT_TRUE(Is(fixed, ErrCantTurn));
}

TEST_F(Steering, CleansNames) {
    const std::string thirty(30, 'a');
    // The last three test the limit of 31 octets: c would be the 32nd, ü has two octets and is
    // dropped whole, and the space left at the end is trimmed.
    const std::pair<std::string, std::string> cases[] = {
        {"<b>Tür</b>\t&'x\"", "b Tür /b x"},
        {"a\xFF\uFFFDz", "a z"},
        {thirty + "bc", thirty + "b"},
        {thirty + "ü", thirty},
        {thirty + " b", thirty},
    };
    for (const auto& [text, want] : cases) EXPECT_EQ(ViewName(text), want);
}

}  // namespace
}  // namespace tarnwel::reolink::protocol
