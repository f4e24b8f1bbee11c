// On/Off and Level Control, alone and together.

#include <gtest/gtest.h>

#include "base/text.h"
#include "base/thread.h"
#include "matter/cluster/color_control.h"
#include "matter/cluster/level_control.h"
#include "matter/cluster/on_off.h"
#include "tests/kit/clock.h"
#include "tests/matter/cluster_probe.h"

namespace tarnwel::cluster {
namespace {

using matter::ClusterProbe;
using matter::Null;
using matter::Uint;
using namespace std::chrono_literals;

constexpr uint32_t Off = 0, On = 1, Toggle = 2, OffWithEffect = 0x40, Recall = 0x41,
                   TimedOff = 0x42;

// Each value's index is its tag, and a negative value is written as null: {1, 250, -1} gives tags
// 0 and 1 as numbers and tag 2 as null.
std::function<void(tlv::Writer&)> numbers(std::vector<int> values) {
    return [values = std::move(values)](tlv::Writer& to) {
        for (size_t i = 0; i < values.size(); i++) {
            const auto tag = static_cast<uint8_t>(i);
            if (values[i] < 0) {
                to.Null(tag);
            } else {
                to.Uint(tag, static_cast<uint64_t>(values[i]));
            }
        }
    };
}

// Both callbacks append to one string, so a test sees the order of the calls across the two
// clusters as well as their values.
class LightTest : public testing::Test {
protected:
    LightTest() {
        light->OnChange = [this](bool on) { owner += on ? "on " : "off "; };
        level->OnChange = [this](uint8_t now) { owner += Format("{} ", now); };
    }

    // Empties the record, so the next check sees only what came after this one.
    std::string heard() { return std::exchange(owner, ""); }

    // Leaves out the level while the light is off; tests that care about it ask the cluster
    // itself.
    std::string state() { return light->On() ? Format("on {}", level->Level()) : "off"; }

    kit::FakeClock clock;
    // The order of these members matters: the level cluster is built on the light, and the probes
    // on both.
    const std::shared_ptr<OnOff> light = std::make_shared<OnOff>(false, clock);
    const std::shared_ptr<LevelControl> level = LevelControl::New(light, 100, clock);
    ClusterProbe onOff{light, clock};
    ClusterProbe levels{level, clock};
    std::string owner;
};

TEST_F(LightTest, Switching) {
    // The steps share one light, so each starts from the state that the one before left. Recall
    // lights it after OffWithEffect but does nothing after a plain Off.
    const struct {
        uint32_t command;
        const char* told;
        const char* heard;
    } steps[] = {
        {Toggle, "0x0", "on "},
        {On, "", ""},
        {OffWithEffect, "0x0 0x4000", "off "},
        {Recall, "0x0 0x4000", "on "},
        {Off, "0x0", "off "},
        {Recall, "", ""},
        {Off, "", ""},
    };
    for (const auto& step : steps) {
        // Every command gets the two fields that OffWithEffect needs; the others succeed with them
        // too.
        EXPECT_EQ(onOff.Invoke(step.command, numbers({0, 0})), "ok");
        EXPECT_EQ(onOff.Told(), step.told) << step.command;
        EXPECT_EQ(heard(), step.heard) << step.command;
    }
    // One field short.
    EXPECT_EQ(onOff.Invoke(OffWithEffect, numbers({0})), "im: INVALID_COMMAND");
    EXPECT_EQ(onOff.Invoke(0x43), "im: UNSUPPORTED_COMMAND");
}

TEST_F(LightTest, TimedOff) {
    // The first field is 1 here, and the light is off, so nothing may happen.
    EXPECT_EQ(onOff.Invoke(TimedOff, numbers({1, 30, 20})), "ok") << "only when on";
    EXPECT_EQ(heard(), "");
    EXPECT_EQ(onOff.Invoke(TimedOff, numbers({0, 30, 20})), "ok");
    EXPECT_EQ(heard(), "on ");
    // 30 tenths are 3 s, so one tenth is left after 2.9 s and the light goes off at the next.
    clock.Advance(2900ms);
    EXPECT_EQ(onOff.Read(0x4001), "1");
    EXPECT_EQ(heard(), "");
    clock.Advance(100ms);
    EXPECT_EQ(heard(), "off ");
    EXPECT_EQ(onOff.Read(0x4002), "0");

    // With a wait still running, the command doesn't light the lamp. It only shortens the wait,
    // from 50 to its own 20.
    EXPECT_EQ(onOff.Write(0x4002, Uint(50)), "ok");
    EXPECT_EQ(onOff.Invoke(TimedOff, numbers({0, 30, 20})), "ok") << "too soon after the last";
    EXPECT_EQ(onOff.Read(0x4002), "20");
    EXPECT_FALSE(light->On());
    clock.Advance(10s);
    EXPECT_EQ(onOff.Read(0x4002), "0");
    // Drops the reports of the countdown, so that the check below covers only the time after it.
    onOff.Told();
    clock.Advance(10s);
    EXPECT_EQ(onOff.Told(), "") << "nothing left to count";

    EXPECT_EQ(onOff.Invoke(TimedOff, numbers({0, 0xFFFF, 0})), "im: CONSTRAINT_ERROR");
    EXPECT_EQ(onOff.Invoke(TimedOff, numbers({0, 5})), "im: INVALID_COMMAND");
}

TEST_F(LightTest, Writes) {
    // The probe is part of the row, so one table covers both clusters. The two level attributes
    // differ at their lower end: 0x0011 refuses 0 and 0x4000 takes it.
    const struct {
        ClusterProbe& probe;
        uint32_t attribute;
        tlv::Node value;
        const char* want;
    } cases[] = {
        {onOff, 0x4003, Uint(2), "ok"},
        {onOff, 0x4003, Uint(3), "im: CONSTRAINT_ERROR"},
        {onOff, 0x4003, Null(), "ok"},
        {onOff, 0x4001, matter::Truth(true), "im: INVALID_DATA_TYPE"},
        {onOff, 0x4001, Uint(0x10000), "im: CONSTRAINT_ERROR"},
        {onOff, 0x0000, matter::Truth(true), "im: UNSUPPORTED_WRITE"},
        {levels, 0x0011, Uint(0), "im: CONSTRAINT_ERROR"},
        {levels, 0x0011, Uint(255), "im: CONSTRAINT_ERROR"},
        {levels, 0x4000, Uint(0), "ok"},
        {levels, 0x000F, Uint(4), "im: CONSTRAINT_ERROR"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(c.probe.Write(c.attribute, c.value), c.want) << c.attribute;
    }
}

// Fields: level, time in tenths, options mask and override.
TEST_F(LightTest, MovesAtOnce) {
    // Commands without the switch are held back while the light is off, so it goes on first.
    light->Set(true);
    heard();
    // Each step starts at the level the one before left: 254 - 250 is 4, then 4 - 50 stops at 1.
    // Going up 9 gives 10, and 10 - 50 with the switch (command 6) ends at 1 and turns the light
    // off. Refused commands must leave the state alone. A time or rate of -1 is null, which moves
    // at once.
    const struct {
        const char* name;
        uint32_t command;
        std::vector<int> fields;
        const char* answer;
        const char* state;
    } steps[] = {
        {"to 200", 0, {200, 0, 0, 0}, "ok", "on 200"},
        {"to 0", 0, {0, -1, 0, 0}, "ok", "on 1"},
        {"too high", 0, {255, 0, 0, 0}, "im: CONSTRAINT_ERROR", "on 1"},
        {"no override", 0, {9, 0, 0}, "im: INVALID_COMMAND", "on 1"},
        {"up", 1, {0, -1, 0, 0}, "ok", "on 254"},
        {"no such way", 1, {2, -1, 0, 0}, "im: CONSTRAINT_ERROR", "on 254"},
        {"rate 0", 1, {1, 0, 0, 0}, "im: INVALID_COMMAND", "on 254"},
        {"step down", 2, {1, 250, -1, 0, 0}, "ok", "on 4"},
        {"step far down", 2, {1, 50, -1, 0, 0}, "ok", "on 1"},
        {"step of 0", 2, {1, 0, -1, 0, 0}, "im: INVALID_COMMAND", "on 1"},
        {"step up with the switch", 6, {0, 9, -1, 0, 0}, "ok", "on 10"},
        {"down with the switch", 6, {1, 50, -1, 0, 0}, "ok", "off"},
        {"while off", 0, {50, 0, 0, 0}, "ok", "off"},
        {"with the switch", 4, {60, 0, 0, 0}, "ok", "on 60"},
        {"no such command", 8, {0, 0}, "im: UNSUPPORTED_COMMAND", "on 60"},
    };
    for (const auto& step : steps) {
        EXPECT_EQ(levels.Invoke(step.command, numbers(step.fields)), step.answer) << step.name;
        EXPECT_EQ(state(), step.state) << step.name;
    }
}

TEST_F(LightTest, ReportsALongMoveOnceASecond) {
    light->Set(true);
    heard();
    levels.Told();
    // From 100 to 200 in 20 tenths, so 50 levels a second. The remaining time is reported at the
    // start because the move is longer than a second.
    EXPECT_EQ(levels.Invoke(0, numbers({200, 20, 0, 0})), "ok");
    EXPECT_EQ(levels.Told(), "0x1");
    clock.Advance(1500ms);
    EXPECT_EQ(levels.Told(), "0x0");
    // The report at one second said 150; the level has gone on to 175 without another.
    EXPECT_EQ(heard(), "150 ");
    EXPECT_EQ(level->Level(), 175);
    clock.Advance(5s);
    EXPECT_EQ(levels.Told(), "0x0 0x1");
    EXPECT_EQ(heard(), "200 ");

    // Half a second is too short for a report of the remaining time at its start, yet its end must
    // report both attributes.
    EXPECT_EQ(levels.Invoke(0, numbers({100, 5, 0, 0})), "ok");
    clock.Advance(5s);
    EXPECT_EQ(levels.Told(), "0x0 0x1") << "somebody may have subscribed meanwhile";

    EXPECT_EQ(levels.Invoke(0, numbers({200, 100, 0, 0})), "ok");
    clock.Advance(3s);
    heard();
    // After 3 s of 10 the level is 130, which the owner was told at that same second. An equal
    // reading is therefore an echo and must not end the move.
    level->Set(level->Level());  // the device repeats our command
    EXPECT_TRUE(level->Moving());
    level->Set(42);
    EXPECT_FALSE(level->Moving());
    clock.Advance(20s);
    EXPECT_EQ(state(), "on 42");
    // The owner gave the 42 itself, so it isn't told, and nothing of the ended move may follow.
    EXPECT_EQ(heard(), "");
}

TEST_F(LightTest, StopAndTheSwitchEndAMove) {
    light->Set(true);
    // Down from 100 at 10 levels a second: 50 after 5 s, where Stop must hold it.
    EXPECT_EQ(levels.Invoke(5, numbers({1, 10, 0, 0})), "ok");
    clock.Advance(5s);
    heard();
    EXPECT_EQ(levels.Invoke(3, numbers({0, 0})), "ok");
    EXPECT_EQ(state(), "on 50");
    // With OnLevel set, switching off drops the level to 1, and switching on brings 128. The owner
    // hears "off" without the 1.
    EXPECT_EQ(levels.Write(0x0011, Uint(128)), "ok");
    light->Set(false);
    EXPECT_EQ(level->Level(), 1);
    EXPECT_EQ(heard(), "off ");
    light->Set(true);
    EXPECT_EQ(state(), "on 128");
    EXPECT_EQ(heard(), "on 128 ");
    // Report stands for a change that the device made, and unlike Set it leaves the level where it
    // is.
    light->Report(false);
    EXPECT_EQ(level->Level(), 128) << "the device went off by itself";
}

// Without that report they would show the level of the last full second forever.
TEST_F(LightTest, AnInterruptedMoveReportsItsLevel) {
    // Each case cuts the move from 100 to 200 after 0.5 s of 2 s, at 125. No full second has
    // passed, so the subscribers have not heard of a level on the way.
    const struct {
        const char* name;
        std::function<void()> cut;
    } cases[] = {
        {"stopped",
         [&] {
             levels.Invoke(3, numbers({0, 0}));
         }},
        {"switched off", [&] { light->Set(false); }},
        {"sent to where it is",
         [&] {
             levels.Invoke(0, numbers({125, 0, 0, 0}));
         }},
        {"found there by the device", [&] { level->Set(125); }},
    };
    for (const auto& c : cases) {
        // One case switches the light off, so each round puts the light and the level back first.
        light->Set(true);
        level->Set(100);
        levels.Invoke(0, numbers({200, 20, 0, 0}));
        clock.Advance(500ms);
        levels.Told();
        c.cut();
        // A move that was not really ended would reach 200 in this minute.
        clock.Advance(1min);
        EXPECT_EQ(level->Level(), 125) << c.name;
        EXPECT_EQ(levels.Told(), "0x0 0x1") << c.name;
    }
}

TEST_F(LightTest, WhileOffOnlyOptionsLetItMove) {
    // The override replaces the option bits that the mask selects: options 0 with mask 1 and
    // override 1 give 1, and the level moves; options 1 with mask 1 and override 0 give 0, and it
    // stays. The last row shows that the second bit alone doesn't help.
    const struct {
        int options;
        int mask;
        int override;
        bool moves;
    } cases[] = {
        {0, 0, 1, false}, {0, 1, 1, true}, {1, 0, 0, true}, {1, 1, 0, false}, {2, 2, 2, false},
    };
    for (const auto& c : cases) {
        // Set works while the light is off, so it can restore the level between the cases.
        level->Set(100);
        levels.Write(0x000F, Uint(c.options));
        EXPECT_EQ(levels.Invoke(0, numbers({50, 0, c.mask, c.override})), "ok");
        EXPECT_EQ(level->Level(), c.moves ? 50 : 100) << c.options << c.mask << c.override;
        EXPECT_FALSE(light->On());
    }
}

TEST_F(LightTest, AFadeToOffSwitchesOffAtItsEnd) {
    light->Set(true);
    // The command tells the switch "on" although it is on already, which arrives as a repeat and
    // not as a change.
    light->OnRepeat = [this](bool) { owner += "again "; };
    heard();
    EXPECT_EQ(levels.Invoke(4, numbers({1, 5, 0, 0})), "ok");
    clock.Advance(400ms);
    // After 400 of 500 ms: 99 * 0.4 / 0.5 is 79.2, cut to 79, and 100 - 79 is 21.
    EXPECT_EQ(state(), "on 21");
    EXPECT_EQ(heard(), "again ");
    clock.Advance(100ms);
    EXPECT_EQ(heard(), "off 1 ");
}

TEST_F(LightTest, AFadeToOffLeavesADarkLightOff) {
    // 0 is raised to 1, so both are a fade to off and neither may light the lamp at its start.
    for (const int lowest : {0, 1}) {
        level->Set(100);
        EXPECT_EQ(levels.Invoke(4, numbers({lowest, 20, 0, 0})), "ok");
        clock.Advance(1min);
        EXPECT_EQ(heard().find("on"), std::string::npos) << lowest;
        EXPECT_EQ(state(), "off");
    }
}

// A light's clusters call each other and their owner, and the owner calls them: from the threads of
// controllers, the device and the clock at once.
TEST(Light, NoDeadlock) {
    kit::FakeClock clock;
    const auto light = std::make_shared<OnOff>(false, clock);
    const auto level = LevelControl::New(light, 100, clock);
    const auto color = NewColorControl(light, true, 153, 500, {}, clock);
    // Reads all three clusters from inside their callbacks. A callback made with a cluster's mutex
    // held would block here.
    const auto look = [&](const auto&) {
        static_cast<void>(std::tuple(light->On(), level->Level(), color->Color()));
    };
    light->OnChange = look;
    level->OnChange = look;
    color->OnChange = look;
    ClusterProbe onOff(light, clock);
    ClusterProbe levels(level, clock);
    ClusterProbe colors(color, clock);
    const auto often = [](std::function<void(int)> act) {
        return Thread("light", [act = std::move(act)] {
            // Keeps the number below 250, a valid level for the commands and for Set.
            for (int i = 0; i < 500; i++) act(i % 250);
        });
    };
    {
        const Thread threads[] = {
            often([&](int i) {
                onOff.Invoke(i % 2 ? Toggle : TimedOff, numbers({0, 2, 1}));
            }),
            often([&](int i) {
                // Alternates between commands 0 and 4, without and with the switch. A time of 0 to
                // 2 tenths mixes jumps with timed moves.
                levels.Invoke(i % 2 * 4, numbers({i, i % 3, 0, 0}));
            }),
            often([&](int i) {
                colors.Invoke(3, numbers({i, i % 3, 0, 0}));
            }),
            often([&](int i) { level->Set(static_cast<uint8_t>(i)); }),
            often([&](int) { clock.Advance(50ms); }),
        };
    }
    // The longest time used above is 2 tenths, so a second is enough for what the threads left
    // running.
    clock.Advance(1s);
    EXPECT_FALSE(level->Moving() || color->Moving());
    EXPECT_EQ(onOff.Read(0x4001), "0");
}

}  // namespace
}  // namespace tarnwel::cluster
