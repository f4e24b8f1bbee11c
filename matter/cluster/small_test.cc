// Identify, buttons, sensors, information and diagnostics.

#include <gtest/gtest.h>

#include <cmath>

#include "base/text.h"
#include "base/thread.h"
#include "matter/cluster/basic_information.h"
#include "matter/cluster/diagnostics.h"
#include "matter/cluster/identify.h"
#include "matter/cluster/sensors.h"
#include "matter/cluster/switch.h"
#include "tests/kit/clock.h"
#include "tests/matter/cluster_probe.h"

namespace tarnwel::cluster {
namespace {

using matter::ClusterProbe;
using matter::Text;
using matter::Truth;
using matter::Uint;
using namespace std::chrono_literals;

// GoogleTest makes a new fixture for each test, so the clock and `heard` start afresh. `heard`
// collects what the callbacks were given, in order.
class Clusters : public testing::Test {
protected:
    kit::FakeClock clock;
    std::string heard;
};

TEST_F(Clusters, IdentifyReportsItsStartAndEnd) {
    const auto identify = std::make_shared<Identify>(clock, 2);
    identify->OnIdentify = [&](bool on) { heard += on ? "on " : "off "; };
    identify->OnEffect = [&](uint8_t effect, uint8_t variant) {
        heard += Format("effect {}/{} ", effect, variant);
    };
    ClusterProbe probe(identify, clock);
    // Makes the writer of a command's fields: a single number in field 0.
    const auto seconds = [](uint64_t value) {
        return [value](tlv::Writer& to) { to.Uint(0, value); };
    };
    EXPECT_EQ(probe.Invoke(0, seconds(10)), "ok");
    clock.Advance(9s);
    EXPECT_EQ(identify->Identifying(), 1);
    // One report for the start and none for the seconds that passed, although the time left went
    // from 10 to 1.
    EXPECT_EQ(probe.Told(), "0x0");
    clock.Advance(1s);
    // `Told` gives only what came since the last call, so this is the report of the end alone.
    EXPECT_EQ(probe.Told(), "0x0");
    EXPECT_EQ(heard, "on off ");
    // Writing the attribute starts it just as the command does. The three commands that follow
    // change a run that is already under way.
    EXPECT_EQ(probe.Write(0, Uint(5)), "ok");
    EXPECT_EQ(probe.Invoke(0, seconds(20)), "ok");
    EXPECT_EQ(probe.Invoke(0, seconds(3)), "ok");
    EXPECT_EQ(probe.Invoke(0, seconds(0)), "ok");
    // Longer than any of the times above, so an end left over from one of them would show up as
    // another report or "off".
    clock.Advance(1min);
    EXPECT_EQ(probe.Told(), "0x0 0x0 0x0 0x0");
    // Four changes of the time, but only one more on and off: a new time during a run doesn't call
    // `OnIdentify` again.
    EXPECT_EQ(heard, "on off on off ");
    // Field 1 is missing here. The same command with both fields is accepted next.
    EXPECT_EQ(probe.Invoke(0x40, seconds(1)), "im: INVALID_COMMAND");
    EXPECT_EQ(probe.Invoke(0x40,
                           [](tlv::Writer& to) {
                               to.Uint(0, 1);
                               to.Uint(1, 0);
                           }),
              "ok");
    EXPECT_EQ(heard, "on off on off effect 1/0 ");
    // One more than 16 bits can hold.
    EXPECT_EQ(probe.Write(0, Uint(0x10000)), "im: CONSTRAINT_ERROR");
    EXPECT_EQ(probe.Write(1, Uint(1)), "im: UNSUPPORTED_WRITE");
}

TEST_F(Clusters, APressIsTwoEventsInOrder) {
    const auto button = std::make_shared<Switch>();
    ClusterProbe probe(button, clock);
    button->Press();
    // The order matters: each event comes after the report of attribute 0x1 that belongs to it,
    // and the press comes before the release.
    EXPECT_EQ(probe.Told(), "0x1 event 0x1 {0: 1} 0x1 event 0x3 {0: 1}");
    EXPECT_EQ(probe.Read(0), "2");
    // The position is back at 0, as the press has ended by the time `Press` returns.
    EXPECT_EQ(probe.Read(1), "0");
}

TEST_F(Clusters, SensorsReportOnlyChanges) {
    const auto contact = std::make_shared<BooleanState>(true);
    ClusterProbe state(contact, clock);
    // The contact starts as known and true, so this is no change: no report and no event.
    contact->Set(true);
    EXPECT_EQ(state.Told(), "");
    contact->Set(false);
    EXPECT_EQ(state.Told(), "0x0 event 0x0 {0: false}");

    const auto presence = std::make_shared<OccupancySensing>(false);
    ClusterProbe occupancy(presence, clock);
    presence->Set(true);
    // Repeats the state on purpose. The single report and event below belong to the first call.
    presence->Set(true);
    EXPECT_EQ(occupancy.Told(), "0x0 event 0x0 {0: 1}");
    EXPECT_EQ(occupancy.Read(0), "1");
}

TEST_F(Clusters, MeasurementsAreClampedThenRounded) {
    const auto warmth = std::make_shared<TemperatureMeasurement>();
    const auto humidity = std::make_shared<RelativeHumidityMeasurement>();
    ClusterProbe celsius(warmth, clock);
    ClusterProbe percent(humidity, clock);
    // Each value goes to both sensors. 21.125 is 2112.5 hundredths and rounds up to 2113; -0.125
    // is -12.5 and rounds away from zero to -13, while humidity stops at 0.
    const struct {
        double value;
        const char* celsius;
        const char* percent;
    } cases[] = {
        {21.125, "2113", "2113"}, {-0.125, "-13", "0"},           {-300, "-27315", "0"},
        {400, "32766", "10000"},  {std::nan(""), "null", "null"},
    };
    for (const auto& c : cases) {
        warmth->SetCelsius(c.value);
        humidity->SetPercent(c.value);
        EXPECT_EQ(celsius.Read(0), c.celsius) << c.value;
        EXPECT_EQ(percent.Read(0), c.percent) << c.value;
    }
    // Discards the reports of the loop, so that the next check sees only the two calls below.
    celsius.Told();
    warmth->SetCelsius(20);
    // Differs from 20 by a tenth of a hundredth, which rounding removes.
    warmth->SetCelsius(20.001);
    EXPECT_EQ(celsius.Told(), "0x0");
    EXPECT_EQ(celsius.Read(1), "null");
    ClusterProbe ranged(std::make_shared<TemperatureMeasurement>(-4000, 6000), clock);
    // With a range given, the limits are numbers instead of null.
    EXPECT_EQ(ranged.Read(1) + " " + ranged.Read(2), "-4000 6000");
}

TEST_F(Clusters, NodeInformation) {
    BasicInformation::Product product;
    product.VendorName = "Tarnwel";
    product.SoftwareVersion = 7;
    const auto plain = std::make_shared<BasicInformation>(product);
    plain->OnChange = [&](const std::string& label, const std::string& location) {
        heard = label + "|" + location;
    };
    ClusterProbe probe(plain, clock);
    // The event is there before anything is called on the cluster, and carries the software
    // version set above.
    EXPECT_EQ(probe.Told(), "event 0x0 {0: 7}");
    // The order counts: "DE" is accepted first, and the bad locations after it must leave it in
    // place.
    const struct {
        uint32_t attribute;
        tlv::Node value;
        const char* want;
    } cases[] = {
        {6, Text("DE"), "ok"},
        {6, Text("DEU"), "im: CONSTRAINT_ERROR"},
        {6, Text("D"), "im: CONSTRAINT_ERROR"},
        {5, Text(std::string(33, 'x')), "im: CONSTRAINT_ERROR"},
        {5, Uint(1), "im: INVALID_DATA_TYPE"},
        {1, Text("x"), "im: UNSUPPORTED_WRITE"},
        {5, Text("Home"), "ok"},
    };
    // What the location reads as before one is set.
    EXPECT_EQ(probe.Read(6), "\"XX\"");
    for (const auto& c : cases) EXPECT_EQ(probe.Write(c.attribute, c.value), c.want);
    // `heard` holds only the last call, the one for "Home". It still has "DE", so neither "DEU"
    // nor "D" was stored.
    EXPECT_EQ(heard, "Home|DE");
    EXPECT_EQ(probe.Read(0x13), "{0: 3, 1: 3}");

    // Without a serial number the attribute can't be read and isn't listed either. The list is
    // written in decimal, so 0x0F is looked for as "15,".
    EXPECT_EQ(probe.Read(0x0F), "im: UNSUPPORTED_ATTRIBUTE");
    EXPECT_EQ(probe.Read(0xFFFB).find("15,"), std::string::npos);
    product.SerialNumber = "S1";
    ClusterProbe numbered(std::make_shared<BasicInformation>(product), clock);
    EXPECT_EQ(numbered.Read(0x0F), "\"S1\"");
    EXPECT_NE(numbered.Read(0xFFFB).find("15,"), std::string::npos);
}

// Two controllers write at once, and the disk is slow for the first.
TEST_F(Clusters, TheLastLabelsAreKept) {
    const auto node = std::make_shared<BasicInformation>(BasicInformation::Product());
    ClusterProbe probe(node, clock);
    Mutex disk;
    Thread second;
    node->OnChange = [&](const std::string& label, const std::string& location) {
        // Only the first write finds the location empty. The second passes "DE", so it doesn't
        // start another thread.
        if (location.empty()) {
            second = Thread("second", [&] { probe.Write(6, Text("DE")); });
            // Gives the second write time to overtake this one. If its callback ran now, "Home|"
            // would be stored after "Home|DE" and the location would be lost.
            std::this_thread::sleep_for(50ms);
        }
        const MutexLock lock(disk);
        heard = label + "|" + location;
    };
    probe.Write(5, Text("Home"));
    // The second write must be over here, as `heard` is read next without the lock.
    second = Thread();
    EXPECT_EQ(heard, "Home|DE");

    // Changes what controllers read, but must not call `OnChange`, which is for their writes.
    node->SetLabels("Hall", "FR");
    EXPECT_EQ(probe.Read(5) + probe.Read(6), R"("Hall""FR")");
    EXPECT_EQ(heard, "Home|DE") << "it comes from the owner";
}

TEST_F(Clusters, BridgedDevice) {
    const auto device =
        std::make_shared<BridgedDeviceBasicInformation>("Tarnwel", "Timer", "t1", "Timer 1");
    device->OnLabel = [&](const std::string& label) { heard += label; };
    ClusterProbe probe(device, clock);
    // Already the state of a new device: the reports below have 0x11 only once, for the later
    // false.
    device->SetReachable(true);
    device->SetLabel("Egg");
    EXPECT_EQ(heard, "");
    EXPECT_EQ(probe.Write(5, Text("Tea")), "ok");
    EXPECT_EQ(heard, "Tea");
    device->SetReachable(false);
    // 0x5 appears twice, for the owner's label and for the controller's, though `OnLabel` heard
    // only the second.
    EXPECT_EQ(probe.Told(), "0x5 0x5 0x11 event 0x3 {0: false}");
    EXPECT_EQ(probe.Read(5) + probe.Read(0x11), "\"Tea\"false");
}

TEST_F(Clusters, Diagnostics) {
    NetworkInterface wired{"eth0", true, {1, 2, 3, 4}, {{192, 0, 2, 1}}, {Bytes(16)}, 2};
    ClusterProbe probe(
        std::make_shared<GeneralDiagnostics>(clock, 9, 0, [wired] { return std::vector{wired}; }),
        clock);
    EXPECT_EQ(probe.Told(), "event 0x3 {0: 0}");
    // Moves the wall clock alone. The time since the start must not include this hour.
    clock.StepWall(1h);
    clock.Advance(1900ms);
    // 1.9 seconds count as 1: whole seconds, rounded down.
    EXPECT_EQ(probe.Read(2), "1");
    EXPECT_EQ(probe.Read(0),
              "[{0: \"eth0\", 1: true, 2: null, 3: null, 4: 000000000000, 5: [c0000201], 6: "
              "[00000000000000000000000000000000], 7: 2}]");
    EXPECT_EQ(probe.Invoke(1), "0x2 {0: 1900, 1: 1792269709900}");
    const auto trigger = [](tlv::Writer& to) {
        to.OctetString(0, Bytes(16));
        to.Uint(1, 1);
    };
    EXPECT_EQ(probe.Invoke(0, trigger), "im: CONSTRAINT_ERROR");
    // Without its fields the command gets another error than above, where both were given.
    EXPECT_EQ(probe.Invoke(0), "im: INVALID_COMMAND");

    ClusterProbe network(std::make_shared<Ethernet>("eth0"), clock);
    EXPECT_EQ(network.Write(4, Truth(false)), "ok");
    // One write, two reports: the list in attribute 1 repeats the new state in its own field 1.
    EXPECT_EQ(network.Told(), "0x4 0x1");
    // 65746830 is "eth0" as ASCII bytes in hex.
    EXPECT_EQ(network.Read(1), "[{0: 65746830, 1: false}]");
    EXPECT_EQ(network.Write(4, Uint(0)), "im: INVALID_DATA_TYPE");
    // Needs a machine whose loopback interface is called "lo", as on Linux. An unknown name gives
    // an empty list, not an error.
    EXPECT_EQ(InterfaceInfo("lo", 2).size(), 1U);
    EXPECT_TRUE(InterfaceInfo("none", 2).empty());
}

}  // namespace
}  // namespace tarnwel::cluster
