// Compares each cluster's description with the standard, and its behaviour with its description.

#include <gtest/gtest.h>

#include "base/text.h"
#include "matter/cluster/basic_information.h"
#include "matter/cluster/color_control.h"
#include "matter/cluster/diagnostics.h"
#include "matter/cluster/door_lock.h"
#include "matter/cluster/identify.h"
#include "matter/cluster/level_control.h"
#include "matter/cluster/sensors.h"
#include "matter/cluster/switch.h"
#include "matter/cluster/thermostat.h"
#include "matter/cluster/valve_control.h"
#include "tests/kit/clock.h"
#include "tests/matter/cluster_probe.h"

namespace tarnwel::cluster {
namespace {

using std::make_shared;

// A table is built from a cluster's description, with numbers in hexadecimal. Switch has ID
// 0x003B, revision 2, feature map 0x6, attributes 0 and 1 and events 1 and 3, hence "3b r2 f6: 0
// 1; events 1 3". A letter after = is the privilege needed to write, so the thermostat's 11=O is
// its cooling setpoint with Operate.
TEST(Tables, MatchTheStandardAndTheClusters) {
    // Declared before the cases so that it outlives the clusters built with it.
    kit::FakeClock clock;
    // Clusters with optional parts appear more than once. The thermostat that heats and cools has
    // f3, while the one that only cools has f2 and lacks 3, 4 and 12; it also lacks 29, as Running
    // isn't set.
    const struct {
        std::shared_ptr<dm::Cluster> cluster;
        const char* table;
    } cases[] = {
        {make_shared<Identify>(clock), "3 r5 f0: 0=O 1; commands 0/M 40/M"},
        {make_shared<OnOff>(true, clock),
         "6 r6 f1: 0 4000 4001=O 4002=O 4003=M; commands 0 1 2 40 41 42"},
        {LevelControl::New(nullptr, 1, clock),
         "8 r6 f3: 0 1 2 3 f=O 11=O 4000=M; commands 0 1 2 3 4 5 6 7"},
        {make_shared<BasicInformation>(BasicInformation::Product{.SerialNumber = "1"}),
         "28 r4 f0: 0 1 2 3 4 5=M 6=A 7 8 9 a f 12 13 15 16; events 0"},
        {make_shared<Ethernet>("eth0"), "31 r2 f4: 0/A 1/A[] 4=A 5/A 6/A 7/A"},
        {make_shared<GeneralDiagnostics>(clock, 0, 0, nullptr),
         "33 r2 f0: 0[] 1 2 4 8; commands 0/M 1; answers 2; events 3"},
        {make_shared<BridgedDeviceBasicInformation>("", "", "", ""),
         "39 r4 f0: 1 3 5=M 11 12; events 3"},
        {make_shared<Switch>(), "3b r2 f6: 0 1; events 1 3"},
        {make_shared<BooleanState>(true), "45 r1 f0: 0; events 0"},
        {make_shared<ValveControl>(clock), "81 r1 f0: 0 1=O 3 4 5 9; commands 0 1; events 0 1"},
        {make_shared<DoorLock>(0, std::nullopt, clock),
         "101 r8 f0: 0 1 2 25 26; commands 0,timed 1,timed; events 0 2 3"},
        {NewThermostat({.Heat = true, .Cool = true, .Running = true}),
         "201 r8 f3: 0 3 4 5 6 11=O 12=O 1b=M 1c=M 29; commands 0"},
        {NewThermostat({.Cool = true}), "201 r8 f2: 0 5 6 11=O 1b=M 1c=M; commands 0"},
        {NewColorControl(nullptr, true, 153, 500, {}, clock),
         "300 r7 f19: 0 1 2 3 4 7 8 f=O 10 4001 400a 400b 400c 400d 4010=M; "
         "commands 0 1 2 3 4 5 6 7 8 9 a 47 4b 4c"},
        {NewColorControl(nullptr, false, 153, 500, {}, clock),
         "300 r7 f10: 2 7 8 f=O 10 4001 400a 400b 400c 400d 4010=M; commands a 47 4b 4c"},
        {make_shared<TemperatureMeasurement>(), "402 r4 f0: 0 1 2"},
        {make_shared<RelativeHumidityMeasurement>(), "405 r3 f0: 0 1 2"},
        {make_shared<OccupancySensing>(true), "406 r5 f2: 0 1 2; events 0"},
    };
    for (const auto& c : cases) {
        matter::ClusterProbe probe(c.cluster, clock);
        // EXPECT rather than ASSERT, so a mismatch in one cluster doesn't keep the others from
        // being compared.
        EXPECT_EQ(probe.Table(), c.table);
        // The table is the label here, because the text from Untruths alone might not tell which
        // cluster failed.
        EXPECT_EQ(probe.Untruths(), "") << c.table;
    }
}

}  // namespace
}  // namespace tarnwel::cluster
