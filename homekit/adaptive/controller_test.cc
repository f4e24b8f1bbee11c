#include "homekit/adaptive/controller.h"

#include <gtest/gtest.h>

#include "base/base64.h"
#include "base/thread.h"
#include "homekit/hap/makers.h"
#include "tests/kit/clock.h"
#include "tests/kit/octets.h"

namespace tarnwel::adaptive {
namespace {

using namespace std::chrono_literals;

struct events : hap::Publisher {
    std::atomic<int> count = 0;
    void SendEvent(const hap::Characteristic&, const std::optional<hap::Value>&) override {
        count++;
    }
};

class AdaptiveLighting : public testing::Test {
protected:
    AdaptiveLighting() {
        controller->Brightness->IID = 9;
        controller->ColorTemperature->IID = 10;
        controller->ColorTemperature->publish(home, 2);
        controller->Log = [this](const std::string& line) { log.push_back(line); };
        controller->Saved = [this](const std::optional<std::string>& text) { kept = text; };
        controller->Apply = [this](int mireds) {
            applied = mireds;
            wake.Set();
        };
    }

    // From 400 to 200 mireds within an hour.
    static Schedule schedule() {
        Schedule made;
        made.IID = 10;
        made.Start = Bytes(8);
        made.Curve = {{400, 0, 0ms, 0ms}, {200, 0, 1h, 0ms}};
        made.AdjustIID = 9;
        made.MaxBrightness = 100;
        return made;
    }

    std::string write(const Bytes& request) {
        const auto answer = controller->Control->OnWriteValue(EncodeBase64(request));
        return answer ? Hex(*answer->Octets()).substr(0, 4) : answer.error().Text();
    }

    kit::FakeClock clock;
    const std::shared_ptr<events> home = std::make_shared<events>();
    const std::shared_ptr<Controller> controller =
        Controller::New(hap::Brightness(), hap::ColorTemperature(140, 380), clock);
    std::vector<std::string> log;
    std::optional<std::string> kept;
    std::atomic<int> applied = 0;
    Signal wake;
};

TEST_F(AdaptiveLighting, HomeSwitchesItOnAndOff) {
    const Bytes read = kit::FromHex("0103 01010a");
    const Bytes off = kit::FromHex("0205 0103 01010a");
    Schedule foreign = schedule();
    foreign.IID = 9;
    EXPECT_EQ(write(read), "") << "nothing to read yet";
    EXPECT_EQ(write(schedule().Update()), "0216");
    EXPECT_EQ(write(foreign.Update()), "hap: status -70410");
    EXPECT_EQ(write(kit::FromHex("0103 010109")), "hap: status -70410");
    EXPECT_EQ(write(schedule().Update()).substr(0, 2), "02");
    EXPECT_EQ(write(read).substr(0, 2), "01");
    EXPECT_EQ(controller->Count->Value().WholeOr(), 1);
    EXPECT_EQ(write(off), "0200");
    EXPECT_FALSE(controller->Active());
    EXPECT_FALSE(kept);
    controller->Disable();
    EXPECT_EQ(ListText(log),
              "[adaptive lighting: on adaptive lighting: Home renewed the schedule adaptive "
              "lighting: off]");
}

TEST_F(AdaptiveLighting, FollowsTheCurveToItsEnd) {
    ASSERT_EQ(write(schedule().Update()).substr(0, 2), "02");
    SystemClock real;
    const Scope life(Context::Root(clock));
    const Scope patience(Context::Root(real), 30s);
    std::vector<int> seen;
    {
        Scope running(life);
        Thread run("light", [&] { controller->Run(running); });
        ASSERT_TRUE(wake.Wait(patience));
        EXPECT_EQ(applied, 380) << "the bulb's own limit";
        for (int minute = 1; minute <= 30; minute++) {
            // The loop may not wait yet when the clock is moved.
            do clock.Advance(60s);
            while (!*wake.WaitFor(patience, 100ms));
        }
        running.Cancel();
    }
    EXPECT_LE(applied, 300);
    EXPECT_LE(home->count, 5) << "an event every ten minutes at most";
    EXPECT_GE(home->count, 3);

    clock.Advance(2h);
    Scope running(life);
    Thread run("light", [&] { controller->Run(running); });
    while (controller->Active()) std::this_thread::yield();
    running.Cancel();
    run.Join();
    EXPECT_EQ(log.back(), "adaptive lighting: off");
}

TEST_F(AdaptiveLighting, GoesOnAfterARestart) {
    ASSERT_EQ(write(schedule().Update()).substr(0, 2), "02");
    const std::string text = *kept;
    controller->Disable();
    clock.Advance(30min);
    EXPECT_EQ(kit::Show(controller->Restore(text)), "ok");
    EXPECT_TRUE(controller->Active());
    controller->Disable();
    clock.Advance(1h);
    EXPECT_EQ(kit::Show(controller->Restore(text)), "adaptive: the kept schedule has ended");
    for (const char* time : {"-9000000000000000", "9000000000000000000"}) {
        const std::string edited = text.substr(0, text.rfind(':') + 1) + time + "}";
        EXPECT_EQ(kit::Show(controller->Restore(edited)), "adaptive: the kept schedule has ended");
    }
    EXPECT_EQ(kit::Show(controller->Restore("{\"control\":\"AQMBAQo=\"}")),
              "adaptive: no schedule kept");
}

}  // namespace
}  // namespace tarnwel::adaptive
