// Thermostats, valves and locks.

#include <gtest/gtest.h>

#include "base/text.h"
#include "matter/cluster/door_lock.h"
#include "matter/cluster/thermostat.h"
#include "matter/cluster/valve_control.h"
#include "tests/kit/clock.h"
#include "tests/matter/cluster_probe.h"

namespace tarnwel::cluster {
namespace {

using matter::ClusterProbe;
using matter::Int;
using matter::Null;
using matter::Uint;
using namespace std::chrono_literals;

// The callbacks append to one string, so a test checks their order and number as well as their
// values.
class Devices : public testing::Test {
protected:
    kit::FakeClock clock;
    std::string heard;
};

// A thermostat that can only heat drops the automatic and cooling modes even though they were
// asked for; off, mode 0, is there without being listed.
TEST_F(Devices, ThermostatKeepsItsModesAndLimits) {
    const auto heater = NewThermostat(
        {.Heat = true, .Modes = {SystemMode::Auto, SystemMode::Heat, SystemMode::Cool}});
    heater->OnMode = [&](SystemMode mode) { heard += Format("mode {} ", static_cast<int>(mode)); };
    heater->OnSetpoint = [&](bool heating, int16_t value) {
        heard += Format("{} {} ", heating ? "heat" : "cool", value);
    };
    ClusterProbe probe(heater, clock);
    const struct {
        uint32_t attribute;
        tlv::Node value;
        const char* want;
    } cases[] = {
        {0x12, Int(3100), "im: CONSTRAINT_ERROR"},
        {0x12, Uint(2000), "ok"},  // as it is
        {0x12, Int(2150), "ok"},
        {0x12, Uint(40000), "im: CONSTRAINT_ERROR"},
        {0x12, Null(), "im: INVALID_DATA_TYPE"},
        {0x11, Int(2600), "im: UNSUPPORTED_WRITE"},
        {0x1C, Uint(1), "im: CONSTRAINT_ERROR"},
        {0x1C, Uint(4), "ok"},
        {0x1C, Uint(0), "ok"},
        {0x1B, Uint(5), "ok"},
        {0x1B, Uint(6), "im: CONSTRAINT_ERROR"},
    };
    for (const auto& c : cases) EXPECT_EQ(probe.Write(c.attribute, c.value), c.want);
    // The first write repeats the current 2000. The owner hears of it all the same, but
    // subscribers are told of 0x12 just once, for 2150.
    EXPECT_EQ(heard, "heat 2000 heat 2150 mode 4 mode 0 ");
    EXPECT_EQ(probe.Told(), "0x12 0x1c 0x1c");
    // The write of 5 was answered with ok, yet the value stays that of a device that only heats.
    EXPECT_EQ(probe.Read(0x1B), "2");

    // Captures by value, because the returned function runs after these parameters are gone.
    const auto change = [](int side, int tenths) {
        return [=](tlv::Writer& to) {
            to.Uint(0, static_cast<uint64_t>(side));
            to.Int(1, tenths);
        };
    };
    heard.clear();
    EXPECT_EQ(probe.Invoke(0, change(2, 5)), "ok");
    EXPECT_EQ(probe.Invoke(0, change(0, 127)), "ok");
    EXPECT_EQ(probe.Invoke(0, change(0, 127)), "ok");
    // The command counts in tenths of a degree and the setpoint in hundredths: 5 adds 50 to 2150.
    // Then 127 would give 3470, which is cut to 3000. The third command finds the setpoint there
    // already and calls nobody. Side 2 means both, which is accepted with heating alone.
    EXPECT_EQ(heard, "heat 2200 heat 3000 ");
    EXPECT_EQ(probe.Invoke(0, change(0, 200)), "im: INVALID_COMMAND");
    EXPECT_EQ(probe.Invoke(0, change(1, 1)), "im: INVALID_COMMAND") << "it can't cool";

    probe.Told();
    heater->SetSetpoint(true, 5000);
    heater->SetSetpoint(false, 2000);
    heater->SetRunning(1);
    heater->SetLocalTemperature(2110);
    heater->SetLocalTemperature(2110);
    // Only the first local temperature is news. The heating setpoint is at its limit already,
    // there is no cooling one, and the running state is an attribute that this thermostat lacks.
    EXPECT_EQ(probe.Told(), "0x0");
    EXPECT_EQ(probe.Read(0x29), "im: UNSUPPORTED_ATTRIBUTE");
}

TEST_F(Devices, BothSidesOfAThermostatMoveAtOnce) {
    const auto both = NewThermostat({.Heat = true, .Cool = true, .MinHeat = 2500, .MinCool = 2550});
    // Captures by reference: a shared pointer kept inside the thermostat's own callback would keep
    // it alive for good.
    both->OnSetpoint = [&](bool heating, int16_t) {
        const auto [heat, cool] = both->Setpoints();
        heard += Format("{} {}/{} ", heating ? "heat" : "cool", heat, cool);
    };
    // The device's own change isn't echoed to OnSetpoint, so nothing is heard before the command.
    both->SetSetpoint(true, 2700);
    ClusterProbe probe(both, clock);
    const auto lower = [](tlv::Writer& to) {
        to.Uint(0, 2);
        to.Int(1, -10);
    };
    EXPECT_EQ(probe.Invoke(0, lower), "ok");
    // Both values are stored before the first callback, so each call sees the final pair. Ten
    // tenths take the heating from 2700 to 2600, and the cooling ends at its minimum of 2550.
    EXPECT_EQ(heard, "heat 2600/2550 cool 2600/2550 ");
    EXPECT_EQ(probe.Told(), "0x12 0x11");
}

// The owner's side of a valve, which only logs what it is asked to do. Tests play the device with
// Report(), CloseAt() and SetRemaining().
class Valve : public Devices {
protected:
    Valve() {
        valve->OnOpen = [this](ValveControl::Seconds time) {
            // An opening without a time is logged without a number, which sets it apart from a
            // timed one.
            heard += time ? Format("open {} ", *time) : "open ";
        };
        valve->OnClose = [this] { heard += "close "; };
        valve->OnDefault = [this](ValveControl::Seconds) { heard += "default "; };
    }

    std::string open(const std::function<void(tlv::Writer&)>& fields = {}) {
        return probe.Invoke(0, fields);
    }

    const std::shared_ptr<ValveControl> valve = std::make_shared<ValveControl>(clock);
    ClusterProbe probe{valve, clock};
};

// The countdown doesn't begin with the command. The valve stays in transition until the device
// reports that it is open, and the seconds run only from CloseAt().
TEST_F(Valve, ClosesWhenTheTimeIsUp) {
    EXPECT_EQ(open([](tlv::Writer& to) { to.Uint(0, 3); }), "ok");
    EXPECT_EQ(probe.Told(), "0x5 0x4 0x0 0x3 event 0x0 {0: 2}");
    EXPECT_EQ(valve->State().Current, ValveState::Transitioning);
    EXPECT_EQ(valve->State().Target, ValveState::Open);
    clock.Advance(1h);
    EXPECT_EQ(probe.Read(3), "3") << "the device hasn't accepted it yet";
    valve->Report(ValveState::Open);
    EXPECT_FALSE(valve->State().Target);
    valve->CloseAt(clock.Now().Mono + 3s, 3);
    probe.Told();
    clock.Advance(1s);
    EXPECT_EQ(probe.Read(3), "2");
    clock.Advance(1s);
    EXPECT_EQ(probe.Told(), "") << "the seconds fall in silence";
    clock.Advance(1s);
    // When the time is up the duration and the remaining time become null, and the valve is in
    // transition again until the device reports that it is closed.
    EXPECT_EQ(probe.Told(), "0x0 0x3 0x5 0x4 event 0x0 {0: 2}");
    EXPECT_EQ(probe.Read(3), "null");
    EXPECT_EQ(heard, "open 3 close ");
    valve->Report(ValveState::Closed);
    EXPECT_EQ(probe.Told(), "0x4 0x5 event 0x0 {0: 0}");
}

// Without CloseAt() the cluster has no deadline of its own, so not even an hour brings a close.
// The device's SetRemaining() does the counting.
TEST_F(Valve, ADeviceThatEndsByItselfIsNeverClosed) {
    EXPECT_EQ(open([](tlv::Writer& to) { to.Uint(0, 30); }), "ok");
    valve->Report(ValveState::Open);
    probe.Told();
    valve->SetRemaining(60);  // it counts in minutes
    // A remaining time that grows, here from 30 to 60, also becomes the new duration and is
    // reported; a falling one is not.
    EXPECT_EQ(probe.Told(), "0x0 0x3");
    valve->SetRemaining(50);
    EXPECT_EQ(probe.Told(), "") << "the seconds fall in silence";
    EXPECT_EQ(probe.Read(0) + " " + probe.Read(3), "60 50");
    clock.Advance(1h);
    valve->SetRemaining(0);
    EXPECT_EQ(probe.Read(0) + " " + probe.Read(3), "null null");
    EXPECT_EQ(heard, "open 30 ");
}

TEST_F(Valve, DefaultOpenDuration) {
    EXPECT_EQ(probe.Write(1, Uint(0)), "im: CONSTRAINT_ERROR");
    EXPECT_EQ(probe.Write(1, Uint(600)), "ok");
    EXPECT_EQ(probe.Write(1, Uint(600)), "ok");
    EXPECT_EQ(open(), "ok");
    // An explicit null means open without end and overrides the default of 600, whereas a missing
    // field takes the default.
    EXPECT_EQ(open([](tlv::Writer& to) { to.Null(0); }), "ok");
    EXPECT_EQ(probe.Read(3), "null");
    EXPECT_EQ(probe.Write(1, Null()), "ok");
    // Writing the same default a second time calls nobody, so "default" appears for the first 600
    // and for the null.
    EXPECT_EQ(heard, "default open 600 open default ");
    const struct {
        std::function<void(tlv::Writer&)> fields;
        const char* want;
    } cases[] = {
        {[](tlv::Writer& to) { to.Uint(0, 0); }, "im: CONSTRAINT_ERROR"},
        {[](tlv::Writer& to) { to.Uint(1, 0); }, "im: CONSTRAINT_ERROR"},
        {[](tlv::Writer& to) { to.Uint(1, 300); }, "im: INVALID_COMMAND"},
        {[](tlv::Writer& to) { to.String(0, "x"); }, "im: INVALID_COMMAND"},
    };
    // Zero is the right type but out of range. The 300 doesn't fit the field and the string is of
    // the wrong type, so both make the whole command invalid.
    for (const auto& c : cases) EXPECT_EQ(open(c.fields), c.want);
}

TEST_F(Valve, NothingMovesWithAFault) {
    EXPECT_EQ(open([](tlv::Writer& to) { to.Uint(0, 100); }), "ok");
    EXPECT_EQ(open([](tlv::Writer& to) { to.Uint(0, 50); }), "ok");
    probe.Told();
    EXPECT_EQ(open([](tlv::Writer& to) { to.Uint(0, 60); }), "ok");
    EXPECT_EQ(probe.Told(), "0x0 0x3") << "longer again";
    valve->CloseAt(clock.Now().Mono + 60s, 60);
    valve->SetFault(1);
    EXPECT_EQ(probe.Told(), "0x9 event 0x1 {0: 1}");
    heard.clear();
    EXPECT_EQ(open(), "im: FAILURE (cluster status 0x2)");
    EXPECT_EQ(probe.Invoke(1), "im: FAILURE (cluster status 0x2)");
    EXPECT_EQ(heard, "");
    valve->Report(ValveState::Closed);
    // Far past the 60-second deadline set above, so a countdown that had survived would be heard
    // as a close.
    clock.Advance(10min);
    EXPECT_EQ(heard, "") << "no countdown is left";
}

// An unlock command leaves a pending operation with its requester, and the lock's next matching
// state turns that into an event. Fields 3 and 4 of the event are the fabric and the node from the
// probe's subject, 1 and 77; a change that nobody asked for has null there.
TEST_F(Devices, LockEventsNameTheController) {
    const auto door = std::make_shared<DoorLock>(0, LockState::Locked, clock);
    door->OnUnlock = [&](const Requester& who) { heard += Format("unlock {} ", who.NodeID); };
    ClusterProbe probe(door, clock);
    probe.Ctx.Subject = {dm::AuthMode::CASE, 1, 77, {}};
    EXPECT_EQ(probe.Invoke(1), "ok");
    EXPECT_EQ(heard, "unlock 77 ");
    EXPECT_EQ(door->Pending(), LockOperationType::Unlock);
    door->SetState(LockState::Unlocked);
    EXPECT_EQ(probe.Told(), "0x0 event 0x2 {0: 1, 1: 7, 2: null, 3: 1, 4: 77}");
    door->SetState(LockState::Locked);
    EXPECT_EQ(probe.Told(), "0x0 event 0x2 {0: 0, 1: 0, 2: null, 3: null, 4: null}") << "by hand";
    door->SetState(LockState::Locked);
    EXPECT_EQ(probe.Told(), "");

    // A command stays pending until the lock reports its state, and is confirmed even when nothing
    // had to move.
    EXPECT_EQ(probe.Invoke(1), "ok");
    door->SetState(LockState::NotFullyLocked);
    door->SetState(LockState::Locked);
    // Neither state matches the pending unlock, so it isn't used up. The halfway state is reported
    // without an event, and the return to locked counts as done by hand.
    EXPECT_EQ(probe.Told(), "0x0 0x0 event 0x2 {0: 0, 1: 0, 2: null, 3: null, 4: null}");
    EXPECT_EQ(door->Pending(), LockOperationType::Unlock);
    door->SetState(LockState::Unlocked);
    probe.Told();
    EXPECT_EQ(probe.Invoke(1), "ok");
    door->SetState(LockState::Unlocked);
    // The state was unlocked before, so there is no attribute report, just the event that confirms
    // the command.
    EXPECT_EQ(probe.Told(), "event 0x2 {0: 1, 1: 7, 2: null, 3: 1, 4: 77}");

    EXPECT_EQ(probe.Invoke(1), "ok");
    // After this long the command has lapsed, and a failure no longer has a requester to name.
    clock.Advance(61s);
    door->Failed(LockOperationType::Unlock);
    EXPECT_EQ(probe.Told(), "") << "too late";
    EXPECT_EQ(probe.Invoke(1), "ok");
    door->Failed(LockOperationType::Unlock);
    const char* failed = "event 0x3 {0: 1, 1: 7, 2: 0, 3: null, 4: 1, 5: 77}";
    EXPECT_EQ(probe.Told(), failed);
    // An unlock that carries a code is refused at once, with the same error event as a failed
    // operation.
    EXPECT_EQ(probe.Invoke(1, [](tlv::Writer& to) { to.OctetString(0, Bytes(4)); }), "im: FAILURE");
    EXPECT_EQ(probe.Told(), failed) << "codes can't be checked";
    EXPECT_EQ(probe.Invoke(0), "im: FAILURE") << "no callback is set";
}

}  // namespace
}  // namespace tarnwel::cluster
