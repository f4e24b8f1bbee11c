/*
 * Drives the controller as Home would, by writing encoded messages to Control, and checks the
 * answers, events, log lines and kept text. The fixture holds one bulb, a fake clock and a
 * recorder for the text given to Saved. Tests that need steps call Run on a second thread and
 * advance the clock once that thread waits on it; the real clock serves only as a limit on how
 * long a test waits.
 */
#include "homekit/adaptive/controller.h"

#include <gtest/gtest.h>

#include <atomic>

#include "base/base64.h"
#include "base/thread.h"
#include "homekit/hap/makers.h"
#include "tests/kit/clock.h"
#include "tests/kit/log.h"
#include "tests/kit/octets.h"

namespace tarnwel::adaptive {
namespace {

using namespace std::chrono_literals;

// Records the events that Home would get.
struct listener : hap::Publisher {
    std::function<void(int64_t value)> Heard;
    void SendEvent(const hap::Characteristic& from,
                   const std::optional<hap::Value>& value) override {
        // An event may come without a value; then the characteristic's present one counts.
        if (Heard) Heard(value.value_or(from.Value()).WholeOr());
    }
};

class AdaptiveLighting : public testing::Test {
protected:
    // The controller refuses messages with other ids, so schedule() uses the same two: 10 for what
    // it moves, 9 for the brightness it follows.
    AdaptiveLighting() {
        controller->Brightness->IID = 9;
        controller->ColorTemperature->IID = 10;
        controller->Logf = log.Print();
        controller->Saved = [this](const std::optional<std::string>& text) { kept = text; };
    }

    // From 400 to 200 mireds within an hour.
    static Schedule schedule() {
        Schedule made;
        made.IID = 10;
        made.Start = Bytes(8);
        // With factor 0 the brightness has no influence and the value falls evenly: 300 mireds
        // after 30 minutes.
        made.Curve = {{400, 0, 0ms, 0ms}, {200, 0, 1h, 0ms}};
        made.AdjustIID = 9;
        made.MaxBrightness = 100;
        return made;
    }

    // Gives the first two octets of the answer, which are the type and length of its outer item,
    // or the text of the error.
    std::string write(const Bytes& request) {
        const auto answer = controller->Control->OnWrite(EncodeBase64(request));
        return answer ? Hex(*answer->Octets()).substr(0, 4) : answer.error().Text();
    }

    // Declared before the controller, which keeps a reference to it and so must be destroyed
    // first.
    kit::FakeClock clock;
    const std::shared_ptr<listener> home = std::make_shared<listener>();
    const std::shared_ptr<Controller> controller =
        Controller::New(hap::Brightness(), hap::ColorTemperature(140, 380), clock);
    kit::Log log;
    std::optional<std::string> kept;
};

TEST_F(AdaptiveLighting, HomeSwitchesItOnAndOff) {
    const Bytes read = kit::FromHex("0103 01010a");
    // An update with an instance id but no item 3 means off.
    const Bytes off = kit::FromHex("0205 0103 01010a");
    Schedule foreign = schedule();
    foreign.IID = 9;
    EXPECT_EQ(write(read), "") << "nothing to read yet";
    // Type 2 with 22 octets: 3 for the id, 14 for the parameters, 3 for an elapsed time of zero
    // and 2 for the header of the item around them.
    EXPECT_EQ(write(schedule().Update()), "0216");
    EXPECT_EQ(write(foreign.Update()), "hap: status -70410");
    foreign = schedule();
    foreign.AdjustIID = 10;
    EXPECT_EQ(write(foreign.Update()), "hap: status -70410");
    EXPECT_EQ(write(kit::FromHex("0103 010109")), "hap: status -70410");
    EXPECT_EQ(write(schedule().Update()).substr(0, 2), "02");
    EXPECT_EQ(write(read).substr(0, 2), "01");
    EXPECT_EQ(controller->Count->Value().WholeOr(), 1);
    EXPECT_EQ(write(off), "0200");
    EXPECT_FALSE(controller->Active());
    EXPECT_FALSE(kept);
    // Already off, so this must add no second "off" to the log.
    controller->Disable();
    EXPECT_EQ(ListText(log.Lines()),
              "[adaptive lighting: on adaptive lighting: Home renewed the schedule adaptive "
              "lighting: off]");
}

TEST_F(AdaptiveLighting, FollowsTheCurveToItsEnd) {
    std::string events;
    controller->ColorTemperature->publish(home, 2);
    home->Heard = [&](int64_t mireds) { events += Format("{} ", mireds); };
    Queue<int> applied(100);
    controller->Apply = [&](int mireds) { applied.Offer(mireds); };
    Schedule dimmed = schedule();
    // At brightness 2 this adds 0.5 to each value, which makes the rounding visible: after 60
    // minutes 200.5 becomes 201.
    dimmed.Curve[0].Factor = dimmed.Curve[1].Factor = 0.25;
    controller->Brightness->SetValue(2);
    ASSERT_EQ(write(dimmed.Update()).substr(0, 2), "02");

    SystemClock real;
    const Scope patience(Context::Root(real), 30s);
    // Declared before the scope, so that the scope is destroyed first and Run can end before the
    // thread object goes.
    Thread run;
    const Scope running(Context::Root(clock));
    run = Thread("light", [&, life = Context(running)] { controller->Run(life); });
    EXPECT_EQ(kit::Show(applied.Pop(patience)), "380") << "the bulb's own limit";
    EXPECT_EQ(kit::Show(applied.Pop(patience)), "380") << "once more for the start";
    std::vector<std::string> values;
    for (int minute = 1; minute <= 60; minute++) {
        // The thread must be waiting before the clock moves; otherwise its minute would begin only
        // after the advance and Pop would wait in vain.
        clock.AwaitTimer(60s);
        clock.Advance(60s);
        values.push_back(kit::Show(applied.Pop(patience)));
    }
    EXPECT_EQ(ListText({values.end() - 4, values.end()}), "[211 207 204 201]") << "halves go up";
    EXPECT_EQ(controller->ColorTemperature->Value().WholeOr(), 201);
    // After ten minutes the curve is at 400 - 33.3 + 0.5, hence 367. The values between are
    // applied to the light but not sent.
    EXPECT_EQ(events, "380 367 334 301 267 234 201 ") << "at once, then every ten minutes";

    // At exactly 60 minutes the curve still has its last value; the step after that finds it
    // ended.
    clock.AwaitTimer(60s);
    clock.Advance(60s);
    ASSERT_TRUE(log.Await("adaptive lighting: off"));
    EXPECT_EQ(log.Lines()[1], "adaptive lighting: the schedule has ended");
    EXPECT_EQ(controller->Count->Value().WholeOr(), 0);
    EXPECT_FALSE(kept);
}

TEST_F(AdaptiveLighting, AColourChosenWhileItStartsEndsIt) {
    controller->Count->publish(home, 2);
    // Disable runs here inside the report of the start, so that report has to go round once more
    // and end with Count at 0 and nothing kept.
    home->Heard = [&](int64_t) { controller->Disable(); };
    ASSERT_EQ(write(schedule().Update()).substr(0, 2), "02");
    EXPECT_FALSE(controller->Active());
    EXPECT_EQ(controller->Count->Value().WholeOr(), 0);
    EXPECT_FALSE(kept) << "or it would be back after a restart";
}

TEST_F(AdaptiveLighting, NothingIsAppliedOnceAColourIsChosen) {
    Signal applying;
    std::atomic<bool> applied = false;
    controller->Apply = [&](int) {
        applying.Set();
        // Leaves Disable time to arrive while Apply is still running. If it didn't wait, applied
        // would still be false at the check below.
        std::this_thread::sleep_for(20ms);
        applied = true;
    };
    ASSERT_EQ(write(schedule().Update()).substr(0, 2), "02");
    Thread run;
    const Scope running(Context::Root(clock));
    run = Thread("light", [&, life = Context(running)] { controller->Run(life); });
    SystemClock real;
    ASSERT_TRUE(applying.Wait(Scope(Context::Root(real), 30s)));
    controller->Disable();
    EXPECT_TRUE(applied);
}

TEST_F(AdaptiveLighting, SettingTheClockMovesNothing) {
    ASSERT_EQ(write(schedule().Update()).substr(0, 2), "02");
    const std::string before = *kept;
    Thread run;
    const Scope running(Context::Root(clock));
    run = Thread("light", [&, life = Context(running)] { controller->Run(life); });
    clock.AwaitTimer(60s);
    // Moves the wall clock a year ahead. The running schedule counts in monotonic time and goes
    // on, but the kept beginning has to move along, or Restore would find the curve long ended.
    clock.StepWall(24h * 365);
    clock.Advance(60s);
    clock.AwaitTimer(60s);
    EXPECT_TRUE(controller->Active());
    ASSERT_NE(*kept, before);
    EXPECT_EQ(kit::Show(controller->Restore(*kept)), "ok") << "as after a restart";
    EXPECT_TRUE(Hex(*controller->Control->OnRead()->Octets()).ends_with("030260ea")) << "60,000 ms";
}

TEST_F(AdaptiveLighting, GoesOnAfterARestart) {
    ASSERT_EQ(write(schedule().Update()).substr(0, 2), "02");
    const std::string text = *kept;
    controller->Disable();
    clock.Advance(30min);
    EXPECT_EQ(kit::Show(controller->Restore(text)), "ok");
    EXPECT_TRUE(controller->Active());
    EXPECT_FALSE(kept) << "not saved again";
    // Item 3 is the elapsed time in little-endian order: 40 77 1b 00 is 0x1b7740, or 1,800,000.
    EXPECT_TRUE(Hex(*controller->Control->OnRead()->Octets()).ends_with("030440771b00"))
        << "1,800,000 ms have passed";
    controller->Disable();
    clock.Advance(1h);
    EXPECT_EQ(kit::Show(controller->Restore(text)), "adaptive: the kept schedule has ended");
    // Times from a damaged file, far outside any real date, must be refused without a schedule
    // being started.
    for (const char* time : {"-9000000000000000", "9000000000000000000"}) {
        // The time is the last field, so the text after the last colon can be replaced.
        const std::string edited = text.substr(0, text.rfind(':') + 1) + time + "}";
        EXPECT_EQ(kit::Show(controller->Restore(edited)), "adaptive: the kept schedule has ended");
    }
    EXPECT_EQ(kit::Show(controller->Restore("{\"control\":\"AQMBAQo=\"}")),
              "adaptive: no schedule kept");
}

}  // namespace
}  // namespace tarnwel::adaptive
