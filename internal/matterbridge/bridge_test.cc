/*
 * Tests the mirror from both of its ends at once: HomeKit characteristics on one side, the
 * clusters of the Matter endpoints on the other. The fixture collects accessories in `sources`,
 * and start() builds a Bridge over them and wraps the clusters it hands out in probes. A test then
 * sends commands through a probe or sets a characteristic, and compares the driver's recorded
 * writes with what the clusters show. Time is a fake clock that a test moves by hand, while the
 * mirror's threads are real, so a test has to wait for the mirror before it looks. The temporary
 * folder outlives a mirror, so a second start() acts as a restart that finds the saved numbers and
 * time limits.
 */
#include "internal/matterbridge/bridge.h"

#include <gtest/gtest.h>

#include <map>
#include <random>

#include "base/join.h"
#include "homekit/hap/builder.h"
#include "internal/matterbridge/source.h"
#include "platform/json/value.h"
#include "tests/kit/accessory/accessory.h"
#include "tests/kit/clock.h"
#include "tests/kit/eventually.h"
#include "tests/kit/folder.h"
#include "tests/kit/log.h"
#include "tests/kit/octets.h"
#include "tests/matter/cluster_probe.h"
#include "tests/matter/fields.h"

namespace tarnwel::matterbridge {
namespace {

using namespace std::chrono_literals;
using hap::CharacteristicPtr;
using matter::With;
namespace service = hap::service;

// Matter's ids of the clusters, attributes and commands that the tests use.
constexpr uint32_t onOff = 0x06, off = 0, on = 1, toggle = 2, onWithTimedOff = 0x42,
                   offWaitTime = 0x4002;
// Levels go up to 254 and HomeKit's brightness to 100, so a percentage is a level divided by 2.54:
// level 127 is 50 %. Transition times are in tenths of a second.
constexpr uint32_t levelControl = 0x08, moveToLevel = 0, stopMove = 3, moveToLevelWithOnOff = 4;
constexpr uint32_t information = 0x39, vendorName = 1, productName = 3, nodeLabel = 5,
                   reachable = 0x11, uniqueID = 0x12;
constexpr uint32_t booleanState = 0x45;
constexpr uint32_t valve = 0x81, defaultDuration = 1, remainingTime = 3, currentState = 4,
                   targetState = 5, valveFault = 9, openValve = 0, closeValve = 1;
constexpr uint32_t doorLock = 0x101, lockDoor = 0, unlockDoor = 1;
// Temperatures here are in hundredths of a degree: 1000 is 10 °C. Of the modes, the tests use 0
// for off, 3 for cool and 4 for heat.
constexpr uint32_t thermostat = 0x201, minHeat = 3, maxHeat = 4, coolSetpoint = 0x11,
                   heatSetpoint = 0x12, systemMode = 0x1C, runningState = 0x29;
constexpr uint32_t colorControl = 0x300, currentHue = 0, mireds = 7, colorMode = 8,
                   moveToHueAndSaturation = 6, moveToTemperature = 0x0A;
// Attribute 0 of these clusters is the reading itself, which is why read() takes 0 as its default.
constexpr uint32_t temperature = 0x402, humidity = 0x405, occupancy = 0x406;

// Fills the place of the groups cluster that Bridge::Add asks its caller for. It holds no data: a
// read succeeds and writes nothing. In the table of device types it shows up as the cluster "4".
struct noGroups : dm::Cluster {
    const dm::Info& Info() const override { return info; }
    Result<void> Read(const dm::Ctx&, uint32_t, tlv::Writer&, tlv::Tag) override { return {}; }
    // A member and not a temporary, since Info() returns a reference to it.
    const dm::Info info{.ID = 0x04};
};

// Each test gets a new fixture, with an empty folder and no accessories. The usual order is add(),
// then start(), then commands and changes; startWith() does the first two for a single device.
class Mirror : public testing::Test {
protected:
    // Adds an accessory whose driver accepts every write, unless `driver` says otherwise.
    hap::AccessoryPtr add(hap::TypeCode type, const std::vector<CharacteristicPtr>& characteristics,
                          const std::string& name = "Lamp") {
        for (const auto& one : characteristics) {
            // The captured `type` is the characteristic's own and hides the parameter of the same
            // name, which is the service's.
            one->OnWrite = [this, type = one->Type](const hap::Value& value) -> Result<void> {
                // Recorded before the driver is asked, so written() also lists writes that are
                // refused or still under way.
                calls.Print()(type + "=" + kit::ValueText(value));
                return driver ? driver(value) : Result<void>();
            };
        }
        // The counter gives each accessory a key of its own. A test that lowers `made` first gets
        // the same accessory again, as after a restart.
        hap::Builder builder(ids, Format("test:{}", ++made), {.Name = name, .Model = "M1"});
        builder.Add("main", type, characteristics);
        // "virtual" has to match the driver that start() puts into the config, or the accessory is
        // left out. The bridge's name becomes the first part of the key in matter-ids.json.
        sources.push_back({"virtual", "Tarnwel Bridge", *builder.Build(), "Maker"});
        return sources.back().Acc;
    }

    // Starts or restarts the mirror over `sources`. Returns the endpoint numbers, such as "[1000
    // 1050]", or the error's text. After an error `mirror` is null, so read() and written() can't
    // be used then.
    std::string start() {
        // The old mirror goes first. Its destructor waits for the writes it has accepted, so two
        // mirrors don't drive the same accessories at once.
        mirror.reset();
        probes.clear();
        endpoints.clear();
        auto opened = Bridge::New(folder.Path(), {{"virtual"}}, sources, clock, log.Print());
        if (!opened) return opened.error().Text();
        mirror = *std::move(opened);
        const auto join = [this](const dm::Endpoint& endpoint) -> Result<void> {
            endpoints.push_back(endpoint);
            for (const auto& cluster : endpoint.Clusters) {
                // The probe is built in place, under the endpoint's number and the cluster's id.
                probes.try_emplace({endpoint.ID, cluster->Info().ID}, cluster, clock);
            }
            return {};
        };
        // The parent, 1, is just a number here: no node checks it, since `join` merely keeps the
        // endpoints.
        EXPECT_TRUE(mirror->Add(join, 1, [](const auto&) { return std::make_shared<noGroups>(); }));
        std::vector<std::string> numbers;
        // The numbers come in ascending order, because Bridge::New sorts its links by endpoint
        // before Add walks through them.
        for (const auto& endpoint : endpoints) numbers.push_back(std::to_string(endpoint.ID));
        return ListText(numbers);
    }

    // Starts again with only this accessory, and with new numbers.
    void startWith(hap::TypeCode type, const std::vector<CharacteristicPtr>& characteristics) {
        sources.clear();
        // Without known numbers the device gets 1000 again, which is the default endpoint of
        // cluster(). The folder's other files stay.
        folder.Write("matter-ids.json", "{}");
        accessory = add(type, characteristics);
        start();
    }

    matter::ClusterProbe& cluster(uint32_t id, uint16_t endpoint = 1000) {
        // Throws if the endpoint or the cluster doesn't exist, so a missing device ends the test
        // instead of passing unseen.
        return probes.at({endpoint, id});
    }

    // These two first wait until both sides are in step.
    std::string read(uint32_t id, uint32_t attribute = 0) {
        // While a driver is held in a write, use cluster(id).Read() instead: Sync waits for that
        // write, and the test would stand still until its patience runs out.
        mirror->Sync();
        return cluster(id).Read(attribute);
    }
    std::string written() {  // the driver's writes since the last call: "25=true 8=50"
        mirror->Sync();
        // Takes the lines out of the record, so the next call starts empty. "25=true\n8=50\n"
        // becomes "25=true 8=50".
        std::string text = calls.Take();
        std::replace(text.begin(), text.end(), '\n', ' ');
        return std::string(Trim(text));
    }

    // "ok" means that the cluster took the command. The write to the driver comes later, so even a
    // command that the driver then refuses passes here; its failure shows in `log` and in the
    // values that are put back.
    void invoke(uint32_t id, uint32_t command, const matter::Fields& fields = {}) {
        EXPECT_EQ(cluster(id).Invoke(command, fields), "ok");
    }

    // The driver stays in each write until `release` is set, and then returns `outcome`.
    void slowDriver(const Result<void>& outcome = {}) {
        // `entered` tells the test that a write has reached the driver. Tests set `release` once
        // for each write that they let go. If they forget one, the expectation fails when the
        // patience ends, so the mirror's thread isn't stuck for good.
        driver = [this, outcome](const hap::Value&) {
            entered.Set();
            EXPECT_TRUE(release.Wait(patience));
            return outcome;
        };
    }

    // The text returns in the log, after the description of the command: "turning on: no answer".
    static Result<void> refuse(const hap::Value&) { return Error("no answer"); }

    // Moves when a test advances it, so fades and time limits run exactly as far as the test says.
    kit::FakeClock clock;
    // For limits on waiting. The fake clock stands still while a test waits for a thread, so it
    // could not end such a wait.
    SystemClock realTime;
    // One limit for the whole test, counted from the construction of the fixture, not a new one
    // for each wait.
    const Scope patience{Context::Root(realTime), kit::Patience};
    kit::TemporaryFolder folder{kit::TemporaryFolder::Place::Memory};
    // What the mirror reports. `calls` holds the driver's writes, so that the two can be compared
    // separately.
    kit::Log log;
    kit::Log calls;
    kit::MemoryIDs ids;
    int made = 0;
    Signal entered;
    Signal release;
    // While it is empty, writes are accepted. It is looked up at each write, so a test can change
    // it after the start.
    std::function<Result<void>(const hap::Value&)> driver;
    std::vector<Source> sources;
    // The accessory that startWith() made last, or the one that a test has put here itself.
    hap::AccessoryPtr accessory;
    std::vector<dm::Endpoint> endpoints;
    std::map<std::pair<uint16_t, uint32_t>, matter::ClusterProbe> probes;
    // Declared last and so destroyed first: while the mirror waits for its last writes, the
    // driver, the signals, the records and the clock must still exist.
    std::unique_ptr<Bridge> mirror;
};

// Tests refer to the parts by their position: 0 is the wanted mode, 1 the measured temperature, 2
// the set point and 3 what the heater is doing. `states` lists the modes that the wanted mode may
// take; the set point goes from 10 to 38 °C.
std::vector<CharacteristicPtr> thermostatOf(std::vector<int64_t> states) {
    return {hap::TargetHeatingCooling(std::move(states)), hap::CurrentTemperature(),
            hap::TargetTemperature(10, 38), hap::CurrentHeatingCooling()};
}

// The drivers keep the order of the file. Names are compared with their case, so "MQTT" isn't
// "mqtt", and an error names the file and the wrong entry.
TEST(MirrorConfig, NamesKnownDriversOnce) {
    const std::pair<const char*, const char*> cases[] = {
        {R"({"drivers":["mqtt","flo"]})", "[mqtt flo]"},
        {"{}", "[]"},
        {R"({"drivers":["MQTT"]})", "matter.json: no driver \"MQTT\""},
        {R"({"drivers":["flo","mqtt","flo"]})", "matter.json: flo listed twice"},
    };
    for (const auto& [text, want] : cases) {
        const auto config = Parse(text, {"flo", "mqtt"});
        EXPECT_EQ(config ? ListText(config->Drivers) : config.error().Text(), want);
    }
    // A field that isn't known makes the whole config fail.
    EXPECT_FALSE(Parse(R"({"drivers":[],"more":1})", {}));
    // A missing file is no error: Load succeeds, and there is no config in its result.
    EXPECT_FALSE(Load(kit::TemporaryFolder().Path(), {})->has_value());
}

// The characteristics decide as much as the service does. A light with a hue but no saturation
// counts as dimmable, 101, and needs both to become 10d. A service that lacks a needed part, such
// as a lock without a target state, gives no device, and neither does a thermostat whose modes are
// just 0 and 3.
TEST_F(Mirror, ServicesBecomeDevices) {
    const struct {
        hap::TypeCode type;
        std::vector<CharacteristicPtr> characteristics;
        // Device type and revision, then the clusters, without the two that all have.
        const char* want;
    } cases[] = {
        {"80", {hap::ContactState()}, "15 r2: 45"},
        {"83", {hap::LeakDetected()}, "43 r1: 45"},
        {"85", {hap::MotionDetected()}, "107 r4: 406"},
        {"8A", {hap::CurrentTemperature()}, "302 r2: 402"},
        {"82", {hap::CurrentHumidity()}, "307 r2: 405"},
        {"D0", {hap::Active()}, "42 r1: 81"},
        {"45", {hap::LockCurrentState(), hap::LockTargetState()}, "a r3: 101"},
        {"4A", thermostatOf({}), "301 r4: 201"},
        {"47", {hap::On(), hap::Brightness()}, "10a r3: 4 6"},
        {"49", {hap::On()}, "10a r3: 4 6"},
        {"43", {hap::On(), hap::Hue(), hap::Saturation()}, "100 r3: 4 6"},
        {"43", {hap::On(), hap::Brightness(), hap::Hue()}, "101 r3: 4 6 8"},
        {"43", {hap::On(), hap::Brightness(), hap::ColorTemperature(0, 0)}, "10c r4: 4 6 8 300"},
        {"43", {hap::On(), hap::Brightness(), hap::Hue(), hap::Saturation()}, "10d r4: 4 6 8 300"},
        {"80", {hap::On()}, ""},
        {"45", {hap::LockCurrentState()}, ""},
        {"4A", thermostatOf({0, 3}), ""},
        {"87", {hap::SmokeDetected()}, ""},
    };
    for (const auto& c : cases) {
        startWith(c.type, c.characteristics);
        std::string text;
        for (const auto& endpoint : endpoints) {
            text +=
                Format("{:x} r{}:", endpoint.DeviceTypes[0].ID, endpoint.DeviceTypes[0].Revision);
            // Bridge::Add puts the identify cluster and the information first, then the groups for
            // devices that join them, then the device's own clusters.
            for (const auto& one : std::span(endpoint.Clusters).subspan(2))
                text += Format(" {:x}", one->Info().ID);
            EXPECT_EQ(endpoint.DeviceTypes.at(1).ID, 0x13U);
        }
        // A service that can't be mirrored adds no endpoint, so its text stays empty.
        EXPECT_EQ(text, c.want) << c.type;
    }
}

TEST_F(Mirror, NamesAndDevicesThatAreLeftOut) {
    // The name has 33 octets, since "ä" takes two. A cut at 32 would split that letter, so the
    // whole letter goes and 31 octets stay.
    add(service::Switch, {hap::On()}, std::string(31, 'x') + "ä");
    // The service's own name goes before that of the accessory, "Lamp".
    add(service::Switch, {hap::Name("Its own"), hap::On()});
    // Service 0 is the accessory's information, so 1 is the switch.
    add(service::Switch, {hap::On()})->Services[1]->Hidden = true;
    add(service::Switch, {hap::On()});
    // The config in start() names just "virtual", so this accessory is passed over.
    sources.back().Driver = "mqtt";
    ASSERT_EQ(start(), "[1000 1050]");
    EXPECT_EQ(read(information, nodeLabel), Quote(std::string(31, 'x')));
    EXPECT_EQ(read(information, vendorName) + read(information, productName), R"("Maker""M1")");
    EXPECT_EQ(cluster(information, 1050).Read(nodeLabel), "\"Its own\"");
}

// Lengths are counted in octets, and a Cyrillic letter takes two. The first accessory has 38 and
// its service 44, so the part " Light" keeps its 6 and the accessory's name gets 26. In the fourth
// row the service merely begins with the same letters, not with "Lamp" and a space, so it is cut
// as a whole. In the last the part alone is longer than 32, so nothing can be saved by shortening
// the accessory's name.
TEST_F(Mirror, PartsOfADeviceHaveDifferentNames) {
    const struct {
        std::string accessory;
        std::string service;
        std::string want;
    } cases[] = {
        {"Ворота гаража справа", "Ворота гаража справа Light", "Ворота гаража Light"},
        {"Ворота гаража справа", "Ворота гаража справа Motion", "Ворота гаража Motion"},
        {"Garage", "Garage Light", "Garage Light"},
        {"Lamp", "Lampadario della sala da pranzo grande", "Lampadario della sala da pranzo "},
        {"Lamp", "Lamp " + std::string(40, 'x'), "Lamp " + std::string(27, 'x')},
    };
    for (const auto& c : cases) {
        // Each row starts with no devices and no numbers, so its switch is at 1000, where read()
        // looks.
        sources.clear();
        folder.Write("matter-ids.json", "{}");
        add(service::Switch, {hap::Name(c.service), hap::On()}, c.accessory);
        start();
        EXPECT_EQ(read(information, nodeLabel), Quote(c.want));
    }
}

// Cut at the end, both doors would have the same label, and so would both sensors. Then labelOf
// runs again with cutMiddle, which keeps the last word. For the first door 26 octets are left
// beside " Light"; its last word with the space takes 13, and the other 13 hold just the first
// word and a space, which is trimmed.
TEST_F(Mirror, LongNamesThatDifferAtTheEndStayDifferent) {
    for (const std::string side : {"справа", "слева"}) {
        const auto door = "Ворота гаража " + side;
        add(service::Switch, {hap::Name(door + " Light"), hap::On()}, door);
        add(service::Switch, {hap::On()}, "Датчик в прихожей " + side);
    }
    // Numbers go by the accessory's id and not by the name, so door and sensor of one side come
    // before those of the other.
    ASSERT_EQ(start(), "[1000 1050 1051 1052]");
    std::string labels;
    for (const uint16_t endpoint : {1000, 1050, 1051, 1052}) {
        labels += cluster(information, endpoint).Read(nodeLabel);
    }
    EXPECT_EQ(
        labels,
        R"("Ворота справа Light""Датчик в п справа""Ворота г слева Light""Датчик в пр слева")");
}

TEST_F(Mirror, NumbersStayAndAreNeverReused) {
    for (int i = 0; i < 3; i++) add(service::Switch, {hap::On()});
    // The order of the list must not matter: the candidates are sorted by their ids before new
    // numbers are given out.
    std::swap(sources[0], sources[2]);
    EXPECT_EQ(start(), "[1000 1050 1051]");
    EXPECT_EQ(read(information, uniqueID), "\"91b1468dc4c4d7c05b44921dd480d25b\"");
    // A key is the bridge, the accessory's id and the service's id. The type is kept beside the
    // number, since a device that changes its type needs a new one; 266 is 0x010A.
    EXPECT_EQ(json::Encode(*json::Parse(folder.Read("matter-ids.json"))),
              R"({"next":1052,"endpoints":{"Tarnwel Bridge/2/16":1000,"Tarnwel Bridge/3/16":1050,)"
              R"("Tarnwel Bridge/4/16":1051},"types":{"Tarnwel Bridge/2/16":266,)"
              R"("Tarnwel Bridge/3/16":266,"Tarnwel Bridge/4/16":266}})");
    // The middle accessory, which had 1050, is gone. The new one gets 1052, and 1050 stays unused.
    sources.erase(sources.begin() + 1);
    add(service::Switch, {hap::On()});
    EXPECT_EQ(start(), "[1000 1051 1052]");
    // Another bridge name makes another key, so for the mirror this is a new device. Its old
    // number, 1052, isn't given out again either.
    sources.back().Bridge = "Den";
    EXPECT_EQ(start(), "[1000 1051 1053]");
}

// Bridge::New saves what it shows. LastShown turns that file back into sources, so the mirror can
// offer the same endpoints before the real accessories exist.
TEST_F(Mirror, AStartWithoutHomeKitShowsTheSameDevices) {
    add(service::Thermostat, thermostatOf({0, 1}), "Heater");
    add(service::Lightbulb, {hap::On(), hap::Brightness(), hap::ColorTemperature(153, 454)});
    add(service::LockMechanism, {hap::LockCurrentState(), hap::LockTargetState()}, "Door");
    // Has the heater's id on a child bridge with the same name, so just the separate key tells
    // them apart. Devices of such a bridge are sorted last, which puts the light at 1050, the lock
    // at 1051, the valve at 1052 and this one at 1053.
    add(service::Switch, {hap::On()}, "Child's")->AID = sources.front().Acc->AID;
    sources.back().SharesName = true;
    add(service::Valve, {hap::Active(), hap::StatusFault()}, "Garden");
    const auto shown = [&] {
        start();
        std::string text;
        for (const auto& endpoint : endpoints) {
            text += Format("{} {:x}", endpoint.ID, endpoint.DeviceTypes[0].ID);
            for (const auto& one : std::span(endpoint.Clusters).subspan(2)) {
                // The features count too: a cluster that came back with other features would be
                // another device for a controller.
                text += Format(" {:x}/{}", one->Info().ID, one->Info().FeatureMap);
            }
            for (const uint32_t known : {vendorName, productName, nodeLabel, uniqueID}) {
                text += " " + cluster(information, endpoint.ID).Read(known);
            }
            text += "\n";
        }
        return text;
    };
    const auto before = shown();
    // From here on the accessories are those made from the file; the fixture's drivers are no
    // longer behind them.
    sources = LastShown(folder.Path()).value();
    EXPECT_EQ(shown(), before);
    EXPECT_EQ(read(information, reachable), "false");
    EXPECT_EQ(cluster(doorLock, 1051).Read(0), "null") << "nobody knows, so it isn't unlocked";
    EXPECT_EQ(cluster(valve, 1052).Read(valveFault), "0") << "nobody knows of any";
    // The command is accepted, then fails for lack of a device, and the state goes back to off.
    EXPECT_EQ(cluster(onOff, 1050).Invoke(on), "ok");
    mirror->Sync();
    EXPECT_EQ(cluster(onOff, 1050).Read(0), "false");
    EXPECT_EQ(log.Text(), "matter endpoint 1050: turning on: hap: status -70402\n");
    sources = LastShown(folder.Path()).value();
    // The extra line end changes nothing for a reader of the file, but it would vanish if a start
    // wrote the file again.
    const auto unchanged = folder.Read("matter-shown.json") + "\n";
    folder.Write("matter-shown.json", unchanged);
    EXPECT_EQ(shown(), before) << "again";
    EXPECT_EQ(folder.Read("matter-shown.json"), unchanged) << "a start wears no memory card";
}

// Without a file nothing was mirrored, and a file without endpoints says the same. If the file
// can't be read, the answer is yes, since it may have held devices.
TEST_F(Mirror, AnUnreadableFileMayNameDevices) {
    EXPECT_FALSE(HasMirrored(folder.Path()));
    for (const auto& [file, want] :
         {std::pair(R"({"next":1200})", false), std::pair(R"({"endpoints":{"gone":1000}})", true),
          std::pair("{", true)}) {
        folder.Write("matter-ids.json", file);
        EXPECT_EQ(HasMirrored(folder.Path()), want) << file;
    }
}

// The next number is above those in use or retired, whatever "next" says: 7 with 1101 in use leads
// on to 1200, and a retired 1300 to 1301. 65534 is the last that can be given. A device that has
// its number already starts even when none are left.
TEST_F(Mirror, NumbersFromAnEarlierFile) {
    add(service::Switch, {hap::On()});
    const struct {
        const char* file;
        const char* want;
        const char* logged = "";
    } cases[] = {
        {R"({"next":1102})", "[1200]"},
        {R"({"next":7,"endpoints":{"gone":1101}})", "[1200]"},
        {R"({"next":1050,"retired":{"gone":[1300]}})", "[1301]"},
        {R"({"next":65534})", "[65534]"},
        {R"({"next":65535})", "matter-ids.json: no endpoint numbers left"},
        {R"({"endpoints":{"gone":65535}})", "matter-ids.json: no endpoint numbers left"},
        {R"({"next":65535,"endpoints":{"Tarnwel Bridge/2/16":1060}})", "[1060]"},
        {R"({"endpoints":{"Tarnwel Bridge/2/16":1005}})", "[1050]",
         "matter: Tarnwel Bridge/2/16 overlaps a helper endpoint: endpoint 1005 retired\n"},
        {R"({"endpoints":{"Tarnwel Bridge/2/16":1000},"types":{"Tarnwel Bridge/2/16":257}})",
         "[1050]",
         "matter: Tarnwel Bridge/2/16 is now device type 0x010a, was 0x0101: endpoint 1000 "
         "retired\n"},
    };
    for (const auto& c : cases) {
        folder.Write("matter-ids.json", c.file);
        EXPECT_EQ(start(), c.want) << c.file;
        // The second start reads what the first one saved and must come to the same result. As the
        // log is taken after both, a retirement may be reported just once.
        EXPECT_EQ(start(), c.want) << c.file << " again";
        EXPECT_EQ(log.Take(), c.logged);
    }
    // Follows the last row, where the device changed its type. With its new number it also has a
    // new unique id, so a controller doesn't take it for the old one.
    EXPECT_EQ(cluster(information, 1050).Read(uniqueID), "\"8a3850cc0e84362f4784c9a87e002a11\"")
        << "of the key with \"@1050\"";

    folder.Write("matter-ids.json", R"({"next":"many"})");
    // The first 17 characters are the file's name, the colon and the space; the rest is the
    // parser's wording. The file must stay as it was, since new numbers in it would replace those
    // that can't be read.
    EXPECT_EQ(start().substr(0, 17), "matter-ids.json: ");
    EXPECT_EQ(folder.Read("matter-ids.json"), R"({"next":"many"})");
}

// Both switches would have the key "Tarnwel Bridge/2/16". The child's gets "/child" added, unless
// the file knows the usual key, doesn't know the child's, and no device on the main bridge has
// taken it in this start. This last case is the row with 1060.
TEST_F(Mirror, AChildBridgeMayHaveTheMainOnesName) {
    add(service::Switch, {hap::On()}, "Child's");
    sources.back().SharesName = true;
    const auto child = sources;
    // The same id as the child's, on the main bridge. It is added second, yet is numbered first,
    // because devices of a bridge that shares its name are sorted after the others.
    add(service::Switch, {hap::On()}, "Main's")->AID = child.front().Acc->AID;
    const auto both = sources;

    const struct {
        const char* name;
        const char* file;  // nullptr: unchanged since the last start
        const std::vector<Source>& present;
        const char* want;
    } cases[] = {
        {"both", "{}", both, "1000 Main's, 1050 Child's"},
        {"the main one's is gone", nullptr, child, "1050 Child's"},
        {"it is back", nullptr, both, "1000 Main's, 1050 Child's"},
        {"the child's alone", "{}", child, "1000 Child's"},
        {"the main one's comes later", nullptr, both, "1000 Child's, 1050 Main's"},
        {"numbered by an earlier version", R"({"endpoints":{"Tarnwel Bridge/2/16":1060}})", child,
         "1060 Child's"},
    };
    for (const auto& c : cases) {
        // A row without a file goes on from the numbers that the row before it left, so the order
        // of the rows matters.
        if (c.file != nullptr) folder.Write("matter-ids.json", c.file);
        sources = c.present;
        start();
        EXPECT_EQ(JoinTexts(endpoints, ", ",
                            [&](const dm::Endpoint& one) {
                                const auto label = cluster(information, one.ID).Read(nodeLabel);
                                // Takes off the quotes around the label.
                                return Format("{} {}", one.ID, label.substr(1, label.size() - 2));
                            }),
                  c.want)
            << c.name;
    }
}

// Reads the clusters directly and waits, without Sync, which would copy the changes itself. So
// this shows that the mirror's own thread wakes up for them. Readings are in hundredths: -2.5 °C
// is -250 and 55 % is 5500. An open contact, 1 in HomeKit, is "false" in Matter.
TEST_F(Mirror, FollowsHomeKitByItself) {
    const struct {
        hap::TypeCode type;
        CharacteristicPtr source;
        uint32_t cluster;
        const char* first;
        hap::Value next;
        const char* want;
    } cases[] = {
        {service::ContactSensor, hap::ContactState(), booleanState, "true", 1, "false"},
        {service::LeakSensor, hap::LeakDetected(), booleanState, "false", 1, "true"},
        {service::MotionSensor, hap::MotionDetected(), occupancy, "0", true, "1"},
        {service::TemperatureSensor, hap::CurrentTemperature(), temperature, "0", -2.5, "-250"},
        {service::HumiditySensor, hap::CurrentHumidity(), humidity, "0", 55, "5500"},
        {service::Switch, hap::On(), onOff, "false", true, "true"},
    };
    for (const auto& c : cases) {
        startWith(c.type, {c.source});
        EXPECT_EQ(cluster(c.cluster).Read(0), c.first) << c.type;
        c.source->Update(c.next);
        EXPECT_TRUE(kit::Eventually([&] { return cluster(c.cluster).Read(0) == c.want; }))
            << c.type;
    }
    accessory->Lost();
    EXPECT_TRUE(kit::Eventually([&] { return cluster(information).Read(reachable) == "false"; }));
    // What came from HomeKit must not go back to the driver as a write.
    EXPECT_EQ(written(), "");
}

// This also holds for a device's first report: a subscriber gets the new values, but no event.
TEST_F(Mirror, NothingIsKnownBeforeTheFirstReport) {
    // Row by row, `reading` is the part whose first report is awaited. Where Matter allows it, the
    // unknown value is null; a contact or leak sensor has to show one of its two values.
    const auto heater = thermostatOf({});
    const struct {
        hap::TypeCode type;
        CharacteristicPtr reading;
        hap::Value first;
        std::vector<CharacteristicPtr> others;
        uint32_t cluster;
        const char* unknown;
        const char* known;
        uint32_t attribute = 0;
    } cases[] = {
        {service::ContactSensor, hap::ContactState(), 1, {}, booleanState, "true", "false"},
        {service::LeakSensor, hap::LeakDetected(), 1, {}, booleanState, "false", "true"},
        {service::TemperatureSensor, hap::CurrentTemperature(), 0, {}, temperature, "null", "0"},
        {service::HumiditySensor, hap::CurrentHumidity(), 0, {}, humidity, "null", "0"},
        {service::Thermostat,
         heater[1],
         0,
         {heater[0], heater[2], heater[3]},
         thermostat,
         "null",
         "0"},
        {service::Valve, hap::InUse(), 1, {hap::Active()}, valve, "null", "1", currentState},
        {service::LockMechanism,
         hap::LockCurrentState(),
         2,
         {hap::LockTargetState()},
         doorLock,
         "null",
         "0"},
    };
    for (const auto& c : cases) {
        sources.clear();
        folder.Write("matter-ids.json", "{}");
        auto all = c.others;
        all.push_back(c.reading);
        accessory = add(c.type, all);
        // Puts the accessory into the state of not having been heard yet, before the mirror first
        // looks at it.
        accessory->Await();
        start();
        // A thermostat or a valve is reachable before its first report, so that commands can
        // already be sent. The others in the table, the lock among them, wait for it.
        const bool takesCommands = c.type == service::Thermostat || c.type == service::Valve;
        EXPECT_EQ(read(information, reachable), takesCommands ? "true" : "false") << c.type;
        EXPECT_EQ(read(c.cluster, c.attribute), c.unknown) << c.type;
        // The value is set before the accessory counts as heard, so the first copy after that
        // finds the real value.
        c.reading->SetValue(c.first);
        accessory->Answered();
        EXPECT_EQ(read(information, reachable), "true") << c.type;
        EXPECT_EQ(read(c.cluster, c.attribute), c.known) << c.type;
        EXPECT_EQ(cluster(c.cluster).Told().find("event"), std::string::npos) << c.type;
        // An outage changes whether the device is reachable, but not its last value.
        accessory->Lost();
        EXPECT_EQ(read(information, reachable), "false") << c.type;
        EXPECT_EQ(read(c.cluster, c.attribute), c.known) << "the last that was told";
    }
}

// Here the first characteristic has a value from the last run, unlike in the test before. So the
// device is reachable and shows that value, although it hasn't been heard yet.
TEST_F(Mirror, TheLastRunsValuesStandUntilTheDeviceSpeaks) {
    const struct {
        hap::TypeCode type;
        std::vector<CharacteristicPtr> characteristics;
        hap::Value last;  // of the first one
        uint32_t cluster;
        const char* want;
        uint32_t attribute = 0;
    } cases[] = {
        {service::Lightbulb, {hap::On()}, true, onOff, "true"},
        {service::ContactSensor, {hap::ContactState()}, 1, booleanState, "false"},
        {service::MotionSensor, {hap::MotionDetected()}, true, occupancy, "1"},
        {service::LockMechanism,
         {hap::LockCurrentState(), hap::LockTargetState()},
         1,
         doorLock,
         "1"},
        {service::TemperatureSensor, {hap::CurrentTemperature()}, 21.5, temperature, "2150"},
        {service::Valve,
         {hap::InUse(), hap::Active(), hap::StatusFault()},
         1,
         valve,
         "1",
         currentState},
    };
    for (const auto& c : cases) {
        sources.clear();
        folder.Write("matter-ids.json", "{}");
        c.characteristics[0]->Restore(c.last);
        accessory = add(c.type, c.characteristics);
        accessory->Await();
        start();
        EXPECT_EQ(read(information, reachable), "true") << c.type;
        EXPECT_EQ(read(c.cluster, c.attribute), c.want) << c.type;
        // Empties the record of what a subscriber was told so far.
        cluster(c.cluster).Told();
        // The device confirms the value that is shown. Nothing new is known, so a subscriber is
        // told nothing.
        c.characteristics[0]->SetValue(c.last);
        accessory->Answered();
        mirror->Sync();
        EXPECT_EQ(cluster(c.cluster).Told(), "") << c.type;
    }
}

// AwaitDevices looks at the devices every 100 ms by the fake clock, and returns when none is
// unheard.
TEST_F(Mirror, AwaitsEachDevicesFirstWord) {
    const auto door = hap::ContactState();
    door->Restore(0);
    accessory = add(service::ContactSensor, {door});
    accessory->Await();
    start();
    Signal done;
    const Thread caller("caller", [&] {
        mirror->AwaitDevices(Context::Root(clock));
        done.Set();
    });
    // Waits until the caller sleeps between two looks. Without this the door might report before
    // the first look, and the waiting would not be tested.
    clock.AwaitTimer(100ms);
    door->SetValue(1);
    accessory->Answered();
    clock.Advance(100ms);
    EXPECT_TRUE(done.Wait(patience));
    // Needs no Sync: AwaitDevices copies the changes before it returns.
    EXPECT_EQ(cluster(booleanState).Read(0), "false");
}

// A sensor whose cover is off may still find water.
TEST_F(Mirror, AFaultIsNoAbsence) {
    // A fault leaves the sensor reachable, and its reading still counts.
    const auto leak = hap::LeakDetected();
    const auto fault = hap::StatusFault();
    startWith(service::LeakSensor, {leak, fault});
    fault->SetValue(1);
    leak->SetValue(1);
    EXPECT_EQ(read(information, reachable) + " " + read(booleanState), "true true");
}

// The commands ask for what HomeKit shows already: 128 is 50.4 % and so 50, which the light has.
// They are written all the same, since the device may have changed meanwhile. The exception is the
// timed "on" whose first field is 1, which accepts the command just when the light is on: there is
// nothing to turn on, and so nothing is written.
TEST_F(Mirror, ACommandIsSentWhateverHomeShows) {
    const auto heater = thermostatOf({});
    const auto lit = hap::On();
    const auto half = hap::Brightness();
    // The rows share these two. They are set once, and the writes in the rows ask for the same
    // values.
    lit->Update(true);
    half->Update(50);
    const struct {
        hap::TypeCode type;
        std::vector<CharacteristicPtr> characteristics;
        std::function<void()> command;
        const char* written;
    } cases[] = {
        {service::Switch, {hap::On()}, [&] { invoke(onOff, off); }, "25=false"},
        {service::Switch, {lit}, [&] { invoke(onOff, onWithTimedOff, With(0, 9, 0)); }, "25=true"},
        {service::Switch, {lit}, [&] { invoke(onOff, onWithTimedOff, With(1, 9, 0)); }, ""},
        {service::Lightbulb,
         {lit, half},
         [&] { invoke(levelControl, moveToLevel, With(128, 0, 0, 0)); },
         "8=50"},
        {service::Lightbulb,
         {lit, half},
         [&] { invoke(levelControl, moveToLevelWithOnOff, With(127, 0, 0, 0)); },
         "25=true 8=50"},
        {service::Lightbulb,
         {lit, half, hap::Hue(), hap::Saturation()},
         [&] { invoke(colorControl, moveToHueAndSaturation, With(0, 0, 0, 0, 0)); },
         "13=0 2F=0"},
        {service::Lightbulb,
         {lit, half, hap::ColorTemperature(153, 454)},
         [&] { invoke(colorControl, moveToTemperature, With(153, 0, 0, 0)); },
         "CE=153"},
        {service::Valve, {hap::Active()}, [&] { invoke(valve, closeValve); }, "B0=0"},
        {service::Thermostat, heater,
         [&] { cluster(thermostat).Write(systemMode, matter::Uint(0)); }, "33=0"},
        {service::Thermostat, heater,
         [&] { cluster(thermostat).Write(heatSetpoint, matter::Int(1000)); }, "35=10"},
    };
    for (const auto& c : cases) {
        for (const bool isHeard : {false, true}) {  // it may have changed since the last report
            startWith(c.type, c.characteristics);
            // After the start, so the clusters already show the values while the accessory counts
            // as unheard again.
            if (!isHeard) accessory->Await();
            EXPECT_EQ(read(information, reachable), "true");
            c.command();
            EXPECT_EQ(written(), c.written) << c.type;
        }
    }
}

// "On" brings a level along just when HomeKit doesn't have it yet. A level chosen in Matter while
// the light is off waits for the next "on"; one chosen in HomeKit is there already. A brightness
// of 0 can't be shown by a light that is on, so 1 is written with it.
TEST_F(Mirror, ALightComesOnAsItWasLeft) {
    const auto brightness = hap::Brightness();
    const auto hue = hap::Hue();
    const auto chooseLevel = [&](int level) {  // works even while it is off
        // The last two fields are the options' mask and value; 1 in both lets the command work
        // while the light is off.
        invoke(levelControl, moveToLevel, With(level, 0, 1, 1));
    };
    const struct {
        const char* name;
        std::function<void()> whileOff;
        const char* written;
    } cases[] = {
        {"dimmed in HomeKit", [&] { brightness->SetValue(40); }, "25=true"},
        {"coloured in HomeKit", [&] { hue->SetValue(200); }, "25=true"},
        {"slid to nothing in HomeKit", [&] { brightness->SetValue(0); }, "25=true 8=1"},
        {"slid to nothing in Matter",
         [&] {
             invoke(onOff, on);
             EXPECT_EQ(written(), "25=true");
             invoke(levelControl, moveToLevelWithOnOff, With(0, 0, 0, 0));
             EXPECT_EQ(written(), "25=false");
         },
         "25=true 8=1"},
        {"dimmed in Matter", [&] { chooseLevel(127); }, "25=true 8=50"},
        {"in Matter, then in HomeKit",
         [&] {
             chooseLevel(127);
             brightness->SetValue(70);
         },
         "25=true"},
        {"a device that knows better",
         [&] {
             chooseLevel(127);
             // The driver reports its own brightness in the middle of the "on". That is newer than
             // the level chosen in Matter, so 127 isn't written any more.
             driver = [&](const hap::Value&) { return brightness->SetValue(30), Result<void>(); };
         },
         "25=true"},
    };
    for (const auto& c : cases) {
        // The last row leaves a driver that changes the brightness.
        driver = {};
        brightness->Update(100);
        startWith(service::Lightbulb, {hap::On(), brightness, hue, hap::Saturation()});
        c.whileOff();
        mirror->Sync();
        invoke(onOff, on);
        EXPECT_EQ(written(), c.written) << c.name;
        // The level divided by 2.54 has to match HomeKit's percentage; one percent is left for
        // rounding.
        EXPECT_NEAR(std::stod(read(levelControl)) / 2.54,
                    static_cast<double>(brightness->Value().WholeOr()), 1)
            << c.name;
    }
    // The second field is the time in tenths: 10 is one second. It ends by an "off" from the
    // mirror.
    invoke(onOff, onWithTimedOff, With(0, 10, 0));
    EXPECT_EQ(written(), "25=true");
    clock.Advance(1s);
    EXPECT_EQ(written(), "25=false");
}

// 254 levels have to fit into about 100 percentages, so 127 and 128 are both 50 %. The level must
// stay as Matter set it, or a copy of the rounded value would move it again.
TEST_F(Mirror, RoundingStartsNoChase) {
    const auto brightness = hap::Brightness();
    startWith(service::Lightbulb, {hap::On(), brightness});
    for (int level = 254; level > 1; level--) {
        invoke(levelControl, moveToLevelWithOnOff, With(level, 0, 0, 0));
        ASSERT_EQ(read(levelControl), std::to_string(level));
    }
    // From 254 down to 2 there are 253 commands, with two writes each. Split finds one more, empty
    // piece after the last line end.
    EXPECT_EQ(Split(calls.Take(), '\n').size(), 2 * 253 + 1) << "on and the level, once each";
    // In this direction 0 % becomes 1, the lowest level, and a value over 100 % counts as 100.
    for (const auto& [percent, level] :
         {std::pair{50, "127"}, {0, "1"}, {100, "254"}, {300, "254"}}) {
        brightness->SetValue(percent);
        EXPECT_EQ(read(levelControl), level);
    }
    EXPECT_EQ(written(), "");
}

// During a fade, what the light reports isn't copied: it may lag or round, and would throw the
// fade off its course. Afterwards the light's word counts again.
TEST_F(Mirror, AFadeIsLeftAloneUntilItEnds) {
    const auto brightness = hap::Brightness();
    startWith(service::Lightbulb, {hap::On(), brightness});
    invoke(onOff, on);
    EXPECT_EQ(written(), "25=true");
    // From 254 to 54 in two seconds. Halfway the level is 154, which is 60.6 % and is written as
    // 61.
    invoke(levelControl, moveToLevel, With(54, 20, 0, 0));
    clock.Advance(1s);
    EXPECT_EQ(written(), "8=61");
    // 62 % would be level 157, but the fade's own 154 stays.
    brightness->SetValue(62);  // the device rounds in its own way
    EXPECT_EQ(read(levelControl), "154");
    clock.Advance(1s);
    EXPECT_EQ(written(), "8=21");
    EXPECT_EQ(read(levelControl), "54");

    driver = [&](const hap::Value& wanted) -> Result<void> {
        brightness->SetValue(wanted.WholeOr() - 1);  // and may say so at once
        return {};
    };
    invoke(levelControl, moveToLevel, With(254, 20, 0, 0));
    clock.Advance(1s);
    EXPECT_EQ(written(), "8=61");
    clock.Advance(1s);
    EXPECT_EQ(written(), "8=100");
    // The fade is over, so the 99 % that the light stored counts: 99 times 2.54 is 251.
    EXPECT_EQ(read(levelControl), "251") << "99 %";
    driver = {};

    // From 251 to 54 in ten seconds is 19.7 a second. The step after one second is 231, or 91 %.
    // The stop comes at 1.5 s, between two steps, so it writes where the fade is by then: 221, or
    // 87 %.
    invoke(levelControl, moveToLevel, With(54, 100, 0, 0));
    clock.Advance(1500ms);
    EXPECT_EQ(written(), "8=91");
    invoke(levelControl, stopMove, With(0, 0));
    EXPECT_EQ(written(), "8=87");
    clock.Advance(1min);
    EXPECT_EQ(written(), "") << "it doesn't begin again";
    // Without a transition time the level is written at once.
    invoke(levelControl, moveToLevel, With(54, 0, 0, 0));
    EXPECT_EQ(written(), "8=21");

    driver = refuse;
    invoke(levelControl, moveToLevel, With(254, 100, 0, 0));
    clock.Advance(1s);
    // 54 plus a tenth of the way to 254 is 74, or 29 %. The light refuses it and stays at 21 %, so
    // the level goes back to 53, which is 21 times 2.54.
    EXPECT_EQ(written(), "8=29");
    clock.Advance(10s);
    EXPECT_EQ(written(), "") << "a refusal ends the fade";
    EXPECT_EQ(read(levelControl), "53");
}

// Otherwise the next "on" would give it a level that it never had.
TEST_F(Mirror, AfterAFadeThatIsCutShortBothSidesHaveTheSameLevel) {
    const auto power = hap::On();
    const auto brightness = hap::Brightness();
    const struct {
        const char* name;
        std::function<void()> cut;
    } cases[] = {
        {"by Matter", [&] { invoke(onOff, off); }},
        {"by HomeKit", [&] { power->SetValue(false); }},
        {"while a step is under way",
         [&] {
             // The first step is held in the driver, and the second comes due meanwhile. The "off"
             // finds both unfinished.
             slowDriver();
             clock.Advance(1s);
             ASSERT_TRUE(entered.Wait(patience));
             clock.Advance(1s);  // this step waits
             invoke(onOff, off);
             // Lets the held step go; the next release is for the write that follows it.
             release.Set();
             ASSERT_TRUE(entered.Wait(patience));
             release.Set();
         }},
    };
    for (const auto& c : cases) {
        power->Update(true);
        brightness->Update(100);
        startWith(service::Lightbulb, {power, brightness});
        invoke(levelControl, moveToLevel, With(54, 100, 0, 0));
        clock.Advance(1500ms);
        mirror->Sync();
        c.cut();
        mirror->Sync();
        const auto left = brightness->Value().WholeOr();
        // At least one step was made, so this doesn't compare two untouched sides.
        EXPECT_LT(left, 100) << c.name;
        EXPECT_NEAR(std::stod(read(levelControl)) / 2.54, static_cast<double>(left), 0.5) << c.name;
        written();
        driver = {};
        invoke(onOff, on);
        // No level is sent along, since the light already has the one that Matter shows.
        EXPECT_EQ(written(), "25=true") << c.name;
    }
}

// However long the fade takes, the light ends off and at level 1, as with a time of 0. The next
// "on" then writes 1 %, not the last step of the fade.
TEST_F(Mirror, AFadeToOffEndsLikeOffAtOnce) {
    for (const int seconds : {0, 1, 3, 10}) {
        const auto power = hap::On();
        const auto brightness = hap::Brightness();
        power->Update(true);
        brightness->Update(100);
        startWith(service::Lightbulb, {power, brightness});
        // Holds the "off" until the clock has passed the end of the fade, so the end meets a write
        // that is still under way.
        driver = [&](const hap::Value& wanted) -> Result<void> {
            // The last step is over before the light is off.
            if (wanted == hap::Value(false)) EXPECT_TRUE(release.Wait(patience));
            return {};
        };
        invoke(levelControl, moveToLevelWithOnOff, With(0, seconds * 10, 0, 0));
        for (int i = 0; i < seconds; i++) {
            // Lets each step reach the light before the clock goes on; otherwise several steps
            // could become one write.
            mirror->Sync();
            clock.Advance(1s);
        }
        release.Set();
        written();
        EXPECT_EQ(power->Value(), hap::Value(false)) << seconds;
        EXPECT_EQ(read(levelControl), "1") << seconds;
        invoke(onOff, on);
        EXPECT_EQ(written(), "25=true 8=1") << seconds;
    }
}

// A new level cancels the "off" that was still to come at the end of the fade, also in what is
// saved for a restart.
TEST_F(Mirror, TheLowestLevelEndsAFadeToOff) {
    const auto power = hap::On();
    power->Update(true);
    startWith(service::Lightbulb, {power, hap::Brightness()});
    invoke(levelControl, moveToLevelWithOnOff, With(0, 100, 0, 0));
    mirror->Sync();
    clock.Advance(3s);
    written();
    invoke(levelControl, moveToLevel, With(1, 0, 0, 0));
    // Level 1 is 0.4 % and would round to 0, but a light that is on gets at least 1.
    EXPECT_EQ(written(), "8=1");
    start();
    clock.Advance(1min);
    EXPECT_EQ(written(), "");
}

// The time goes on while the mirror is down or the light is unheard. Of ten seconds, 3 and 4 are
// gone in the first row, so the rest takes three steps, one a second. After an hour just the end
// is left, written at once.
TEST_F(Mirror, AFadeGoesOnAfterARestart) {
    const auto power = hap::On();
    const auto brightness = hap::Brightness();
    const struct {
        uint32_t command;
        int to;
        Duration away;
        const char* written;
    } cases[] = {
        {moveToLevel, 127, 4s, "8=74 8=62 8=50"},
        {moveToLevel, 127, 1h, "8=50"},
        {moveToLevelWithOnOff, 0, 1h, "25=false"},
    };
    for (const auto& c : cases) {
        power->Update(true);
        brightness->Update(100);
        startWith(service::Lightbulb, {power, brightness});
        invoke(levelControl, c.command, With(c.to, 100, 0, 0));
        mirror->Sync();
        clock.Advance(3s);
        mirror->Sync();
        // Before the start, so the new mirror has to wait for the light's first report before it
        // goes on with the fade.
        accessory->Await();
        start();
        clock.Advance(c.away);
        written();
        accessory->Answered();
        std::string steps;
        for (int i = 0; i < 5; i++) {
            mirror->Sync();
            clock.Advance(1s);
            steps += written() + " ";
        }
        EXPECT_EQ(std::string(Trim(steps)), c.written);
        // A finished fade must be gone from the folder too, or this start would begin it again.
        start();
        clock.Advance(1min);
        EXPECT_EQ(written(), "") << "it is over";
    }
}

// Unlike a restart, the mirror keeps running and sees the light go and return. In the first row
// three seconds have brought it from 100 to 85 %. Two more pass without it, so five seconds are
// left for 35 %, which makes 7 % a step. Where the time has run out meanwhile, the end comes at
// once.
TEST_F(Mirror, AFadeGoesOnAfterAnOutage) {
    const auto power = hap::On();
    const auto brightness = hap::Brightness();
    const struct {
        uint32_t command;
        int to;
        int before, away;  // seconds
        const char* written;
    } cases[] = {
        {moveToLevel, 127, 3, 2, "8=78 8=71 8=64 8=57 8=50"},
        {moveToLevel, 127, 3, 60, "8=50"},
        {moveToLevel, 127, 9, 2, "8=50"},
        {moveToLevelWithOnOff, 0, 3, 60, "25=false"},
        {moveToLevelWithOnOff, 0, 9, 2, "25=false"},
    };
    for (const auto& c : cases) {
        power->Update(true);
        brightness->Update(100);
        startWith(service::Lightbulb, {power, brightness});
        invoke(levelControl, c.command, With(c.to, 100, 0, 0));
        // Waits for the writes before each second, so that each step is recorded by itself.
        const auto pass = [&](int seconds) {
            for (int i = 0; i < seconds; i++) {
                mirror->Sync();
                clock.Advance(1s);
            }
        };
        pass(c.before);
        written();
        accessory->Lost();
        pass(c.away);
        // Nothing is sent to a light that is away, and its steps aren't kept for later.
        EXPECT_EQ(written(), "");
        accessory->Answered();
        pass(10);
        EXPECT_EQ(written(), c.written) << c.before;
        start();
        clock.Advance(1min);
        EXPECT_EQ(written(), "") << "it is over";
    }
}

// The folder still holds the unfinished fade, but the light comes back without a brightness. The
// start must cope and write nothing.
TEST_F(Mirror, ALightMayLoseItsBrightnessDuringAFade) {
    const auto power = hap::On();
    power->Update(true);
    startWith(service::Lightbulb, {power, hap::Brightness()});
    invoke(levelControl, moveToLevel, With(127, 100, 0, 0));
    mirror->Sync();
    // The mirror has to be gone before the list of characteristics changes under it.
    mirror.reset();
    // Takes away the brightness, which is the last one in the list.
    accessory->Services.at(1)->Chars.pop_back();
    start();
    EXPECT_EQ(written(), "");
}

// The "off" at the end of the fade isn't given up after a refusal, nor repeated at once.
TEST_F(Mirror, AFadeToOffThatIsRefusedIsTriedOnceAMinute) {
    const auto power = hap::On();
    power->Update(true);
    startWith(service::Lightbulb, {power, hap::Brightness()});
    invoke(levelControl, moveToLevelWithOnOff, With(0, 20, 0, 0));
    mirror->Sync();
    int refused = 0;
    driver = [&](const hap::Value& wanted) -> Result<void> {
        // A brightness is a number and has no truth value, so the steps are accepted and just the
        // "off" is refused and counted.
        if (!wanted.Truth()) return {};
        refused++;
        return Error("no answer");
    };
    // 600 times 100 ms is one minute. The first try comes after two seconds, so two is a generous
    // limit.
    for (int i = 0; i < 600; i++) {
        clock.Advance(100ms);
        mirror->Sync();
    }
    EXPECT_LE(refused, 2);
    driver = {};
    // The driver works again. Two minutes leave room for the next try, whatever is left of the
    // current pause.
    clock.Advance(1min);
    mirror->Sync();
    clock.Advance(1min);
    mirror->Sync();
    EXPECT_EQ(power->Value(), hap::Value(false));
}

// While the driver is busy, several commands come together.
TEST_F(Mirror, ACommandEndsWhatWasStartedForAWhileBeforeIt) {
    const auto power = hap::On();
    const auto brightness = hap::Brightness();
    const auto timedOn = [&] { invoke(onOff, onWithTimedOff, With(0, 600, 0)); };
    const auto fade = [&] { invoke(levelControl, moveToLevel, With(54, 100, 0, 0)); };
    const auto offAndOn = [&] { invoke(onOff, off), invoke(onOff, on); };
    const struct {
        const char* name;
        std::function<void()> before, during;
    } cases[] = {
        {"a timed on, then off and on", timedOn, offAndOn},
        {"a fade, then off and on", fade, offAndOn},
        {"a fade, then a level", [] {},
         [&] { fade(), invoke(levelControl, moveToLevel, With(254, 0, 0, 0)); }},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        driver = {};
        power->Update(true);
        brightness->Update(100);
        startWith(service::Lightbulb, {power, brightness});
        c.before();
        mirror->Sync();
        clock.Advance(1500ms);
        mirror->Sync();
        // Holds just the first write, so those of `during` come together behind it. The flag lives
        // in the stored function and keeps its value from call to call.
        driver = [&, isFirst = true](const hap::Value&) mutable -> Result<void> {
            if (!std::exchange(isFirst, false)) return {};
            entered.Set();
            EXPECT_TRUE(release.Wait(patience));
            return {};
        };
        invoke(onOff, on);
        ASSERT_TRUE(entered.Wait(patience));
        c.during();
        release.Set();
        written();
        // Longer than the timed "on", which is 60 s, and than the fade, 10 s. Anything that was
        // left of them would show.
        clock.Advance(2min);
        EXPECT_EQ(written(), "");
    }
}

// Matter shows a colour either as hue and saturation, mode 0, or as a temperature, mode 2. HomeKit
// may change either one, and the newer counts.
TEST_F(Mirror, ColourIsTheFormThatChangedLast) {
    const auto lit = hap::On();
    const auto hue = hap::Hue();
    const auto white = hap::ColorTemperature(153, 454);
    lit->SetValue(true);
    startWith(service::Lightbulb, {lit, hap::Brightness(), hue, hap::Saturation(), white});
    // The mode first, then the value that belongs to it, since the other one is out of date.
    const auto shown = [&] {
        return read(colorControl, colorMode) + " " +
               read(colorControl, read(colorControl, colorMode) == "2" ? mireds : currentHue);
    };
    EXPECT_EQ(shown(), "2 303");
    invoke(colorControl, moveToHueAndSaturation, With(85, 127, 0, 0, 0));
    EXPECT_EQ(written(), "13=120 2F=50");
    EXPECT_EQ(shown(), "0 85");
    // Above the light's limit, so 454 is shown.
    white->SetValue(600);
    EXPECT_EQ(shown(), "2 454");
    hue->SetValue(180.4);
    EXPECT_EQ(shown(), "0 128");
    invoke(colorControl, moveToTemperature, With(200, 0, 0, 0));
    EXPECT_EQ(written(), "CE=200");
    EXPECT_EQ(shown(), "2 200");

    driver = refuse;
    invoke(colorControl, moveToHueAndSaturation, With(0, 254, 0, 0, 0));
    // After the refused hue the saturation isn't tried, and Matter goes back to the colour that
    // the light has.
    EXPECT_EQ(written(), "13=0");
    EXPECT_EQ(shown(), "0 128");
    EXPECT_EQ(log.Text(), "matter endpoint 1000: hue 0°: no answer\n");
}

// The lost accessory and the one without write permission fail before the driver is reached, so
// nothing is recorded. An exception from a driver counts as a refusal. If the driver accepts the
// write but stores another value, there is nothing to report, and Matter shows the stored one.
TEST_F(Mirror, MatterIsResetWhenAWriteIsRefused) {
    CharacteristicPtr power;
    const struct {
        std::function<void()> obstacle;
        const char* written;
        const char* logged;
    } cases[] = {
        {[&] { driver = refuse; }, "25=true", "no answer"},
        {[&] { accessory->Lost(); }, "", "hap: status -70402"},
        {[&] { power->Perms = hap::ReadNotify; }, "", "hap: status -70404"},
        {[&] { driver = [](const auto&) -> Result<void> { throw std::runtime_error("oops"); }; },
         "25=true", "crashed: oops"},
        // The driver stores another value.
        {[&] { driver = [&](const auto&) { return power->SetValue(false), Result<void>(); }; },
         "25=true", nullptr},
    };
    for (const auto& c : cases) {
        power = hap::On();
        startWith(service::Lightbulb, {power, hap::Brightness()});
        // After the start, since the fixture's driver and permissions have to be in place first.
        c.obstacle();
        invoke(levelControl, moveToLevelWithOnOff, With(100, 0, 0, 0));
        // The level isn't written after a failed "on", so a light that stays off gets no
        // brightness either.
        EXPECT_EQ(written(), c.written);
        EXPECT_EQ(read(onOff) + " " + kit::ValueText(power->Value()), "false false");
        EXPECT_EQ(log.Take(),
                  c.logged ? Format("matter endpoint 1000: turning on: {}\n", c.logged) : "");
    }
}

// Levels that come during a write replace each other, so just the last one, 127 or 50 %, is
// written. Other devices are copied meanwhile.
TEST_F(Mirror, ASlowDriverGetsTheLatestWishAndDelaysNothingElse) {
    const auto brightness = hap::Brightness();
    const auto motion = hap::MotionDetected();
    accessory = add(service::Lightbulb, {hap::On(), brightness});
    add(service::MotionSensor, {motion});
    start();
    slowDriver();
    invoke(onOff, on);
    ASSERT_TRUE(entered.Wait(patience));
    for (const int level : {10, 20, 127}) invoke(levelControl, moveToLevel, With(level, 0, 0, 0));
    // Older than the level that still waits to be written, so it must not replace 127 in Matter.
    brightness->SetValue(99);
    motion->SetValue(true);
    EXPECT_TRUE(kit::Eventually([&] { return cluster(occupancy, 1050).Read(0) == "1"; }));
    // Read directly, because Sync would wait for the driver that is held here.
    EXPECT_EQ(cluster(onOff).Read(0) + " " + cluster(levelControl).Read(0), "true 127")
        << "not undone";
    release.Set();
    ASSERT_TRUE(entered.Wait(patience));
    release.Set();
    EXPECT_EQ(written(), "25=true 8=50");
}

// HomeKit still shows "off" while the phone's "on" is under way. The "off" from Matter looks
// needless then, but must be sent, or the light could end on.
TEST_F(Mirror, AnOffFollowsThePhonesOnThatIsStillUnderWay) {
    const auto power = hap::On();
    startWith(service::Switch, {power});
    driver = [&](const hap::Value& wanted) -> Result<void> {
        // Just the "on" is held, so the "off" can pass it.
        if (!wanted.TruthOr()) return {};
        entered.Set();
        EXPECT_TRUE(release.Wait(patience));
        return Error("no answer");
    };
    Thread phone("phone", [&] { kit::WriteCharacteristic(*accessory, power->IID, true); });
    ASSERT_TRUE(entered.Wait(patience));
    invoke(onOff, off);
    EXPECT_EQ(written(), "25=true 25=false");
    release.Set();
    phone.Join();
    EXPECT_EQ(read(onOff), "false");
}

// A write from a phone that hasn't succeeded yet is no news for Matter. A subscriber must see
// neither the "on" nor its return to "off".
TEST_F(Mirror, APhonesCommandIsShownWhenTheDeviceHasIt) {
    const auto power = hap::On();
    startWith(service::Lightbulb, {power, hap::Brightness()});
    slowDriver(Error("no answer"));
    Thread phone("phone", [&] { kit::WriteCharacteristic(*accessory, power->IID, true); });
    ASSERT_TRUE(entered.Wait(patience));
    cluster(onOff).Told();
    // Gives the mirror a reason to look at the accessory while the write is under way.
    accessory->Disconnected();
    mirror->Sync();
    release.Set();
    phone.Join();
    mirror->Sync();
    EXPECT_EQ(cluster(onOff).Told(), "");
}

// A brightness after the "off" could turn the light on again, so the steps that come due must be
// left out as soon as the phone's write has begun.
TEST_F(Mirror, NoStepOfAFadeFollowsThePhonesOffThatIsStillUnderWay) {
    const auto power = hap::On();
    power->Update(true);
    startWith(service::Lightbulb, {power, hap::Brightness()});
    invoke(levelControl, moveToLevel, With(127, 100, 0, 0));
    mirror->Sync();
    slowDriver();
    Thread phone("phone", [&] { kit::WriteCharacteristic(*accessory, power->IID, false); });
    ASSERT_TRUE(entered.Wait(patience));
    // Two steps would come due in this time.
    clock.Advance(2s);
    EXPECT_EQ(written(), "25=false");
    release.Set();
    phone.Join();
}

// The set point is written while the mode is held. The refusal of the mode puts back the mode, but
// must not drop the waiting set point, so both are tried and both are logged.
TEST_F(Mirror, ACommandAfterTheRefusedOneGetsItsOwnTry) {
    startWith(service::Thermostat, thermostatOf({}));
    slowDriver(Error("no answer"));
    cluster(thermostat).Write(systemMode, matter::Uint(4));
    ASSERT_TRUE(entered.Wait(patience));
    cluster(thermostat).Write(heatSetpoint, matter::Int(2000));
    release.Set();
    ASSERT_TRUE(entered.Wait(patience));
    release.Set();
    // Both have gone back to HomeKit's values: off, and 10 °C.
    EXPECT_EQ(read(thermostat, systemMode) + " " + read(thermostat, heatSetpoint), "0 1000");
    EXPECT_EQ(log.Text(),
              "matter endpoint 1000: mode heat: no answer\nmatter endpoint 1000: set point 20 °C: "
              "no answer\n");
}

TEST_F(Mirror, ACommandInTheMiddleOfACopyIsNotUndone) {
    const auto parts = thermostatOf({});
    startWith(service::Thermostat, parts);
    // A copy reports the temperature before it sets the mode. The command arrives in between.
    dm::Node node(clock, crypto::SystemRandom());
    // Changes can be watched through a node, so the thermostat's cluster, the last of its
    // endpoint, is put into one as well.
    ASSERT_TRUE(node.AddEndpoint({.ID = 1, .Clusters = {endpoints[0].Clusters.back()}}));
    std::atomic<int> modeChanges = 0;
    // Runs in the thread that makes the change, hence the atomic counter. At the temperature it
    // holds the copy until the command has been accepted.
    const auto stopWatching = node.Watch([&](const dm::Change& change) {
        if (change.Path.Attribute == systemMode) modeChanges++;
        if (change.Path.Attribute != 0) return;
        entered.Set();
        EXPECT_TRUE(release.WaitFor(patience, 100ms)) << "runs out when the command has to wait";
    });
    parts[1]->SetValue(19.5);
    ASSERT_TRUE(entered.Wait(patience));
    // Has to return while the copy is held. If it waited for the copy, `release` would be set too
    // late and the wait above would fail.
    EXPECT_EQ(cluster(thermostat).Write(systemMode, matter::Uint(4)), "ok");
    release.Set();
    EXPECT_EQ(written(), "33=1");
    EXPECT_EQ(read(thermostat, systemMode), "4");
    // Counts the command's change. A second one would mean that the copy went on with the old
    // mode.
    EXPECT_EQ(modeChanges, 1);
    stopWatching();
}

// Random commands, changes at the light, refusals and restarts. At the end the light is as the last
// of them left it, or off if that was for a while, and both sides show the same.
TEST_F(Mirror, WhateverHappensToALightBothSidesEndEqual) {
    const auto power = hap::On();
    const auto brightness = hap::Brightness();
    for (unsigned seed = 0; seed < 40; seed++) {
        // The seed fixes the whole sequence, and `story` lists it, so a failure can be repeated.
        std::mt19937 random(seed);
        std::string story = Format("seed {}:", seed);
        bool lit = false;
        bool forAWhile = false;
        // A light that goes off loses its time limit; one that is on keeps it.
        const auto become = [&](bool now) {
            lit = now;
            forAWhile = forAWhile && now;
        };
        power->Update(false);
        startWith(service::Lightbulb, {power, brightness});
        for (int i = 0; i < 15; i++) {
            const unsigned what = random() % 10;
            const auto level = static_cast<int>(2 + random() % 253);
            // Half of the time there is no transition; otherwise it takes up to 5.9 seconds.
            const auto tenths = static_cast<int>(random() % 2 * (random() % 60));
            const bool works = !driver;
            story += Format(" {}/{}/{}", what, level, tenths);
            switch (what) {
                // A refused "on" leaves the light as it was, and so does a refused "off" below.
                case 0: invoke(onOff, on), become(lit || works); break;
                case 1: invoke(onOff, off), become(lit && !works); break;
                case 2:
                case 3:
                    // The time is 52 to 304 tenths, at most about half a minute, so it is over
                    // before the end of the test.
                    invoke(onOff, onWithTimedOff, With(0, 50 + level, 0));
                    lit = forAWhile = lit || works;
                    break;
                // Works on a light that is off just in odd steps, where the option is set.
                case 4: invoke(levelControl, moveToLevel, With(level, tenths, 1, i % 2)); break;
                case 5:
                    invoke(levelControl, moveToLevelWithOnOff, With(level, tenths, 0, 0));
                    become(lit || works);
                    break;
                case 6: power->SetValue(level % 2), become(level % 2 != 0); break;
                case 7: brightness->SetValue(level % 100 + 1); break;
                case 8:
                    // A restart, with the light unheard until the mirror is up.
                    accessory->Await();
                    start();
                    accessory->Answered();
                    break;
                default: driver = works ? refuse : decltype(driver)(); break;
            }
            mirror->Sync();
            // Half of the transition time, so that the next event often falls into the middle of a
            // fade.
            clock.Advance(tenths * 50ms);
            mirror->Sync();
            // The time limit may have ended just now. The model learns of it here.
            if (forAWhile && !power->Value().TruthOr()) become(false);
        }
        driver = {};
        // 100 seconds: enough for the longest time limit, and for the next try after a refusal,
        // which comes a minute later.
        for (int i = 0; i < 10; i++) {
            clock.Advance(10s);
            mirror->Sync();
        }
        EXPECT_EQ(power->Value(), hap::Value(lit && !forAWhile)) << story;
        EXPECT_EQ(read(onOff), kit::ValueText(power->Value())) << story;
        // A light that is off may keep a level for later, so the levels are compared when it is
        // on.
        invoke(onOff, on);
        EXPECT_NEAR(std::stod(read(levelControl)) / 2.54,
                    static_cast<double>(brightness->Value().WholeOr()), 0.5)
            << story;
    }
}

// Three threads work on the same light: a phone with the device, the clock that runs the fades,
// and Matter. Which one wins is open, but both sides must agree afterwards.
TEST_F(Mirror, ChangesOnBothSidesAtOnceEndEqual) {
    const auto power = hap::On();
    const auto brightness = hap::Brightness();
    startWith(service::Lightbulb, {power, brightness});
    for (unsigned round = 0; round < 50; round++) {
        {
            const Thread home("home", [&] {
                std::mt19937 random(round);
                for (int i = 0; i < 20; i++) {
                    power->SetValue(random() % 2);
                    kit::WriteCharacteristic(*accessory, brightness->IID, random() % 101);
                }
            });
            const Thread timers("timers", [&] { clock.Advance(300ms); });
            for (unsigned i = 0; i < 10; i++) {
                invoke(onOff, toggle);
                invoke(levelControl, moveToLevel,
                       With(1 + (round * 7 + i * 31) % 254, i % 3, 0, 0));
            }
        }
        // The fades take up to 0.2 seconds, so this ends the last one.
        clock.Advance(1s);
        const auto shown = read(onOff);  // read first, since the driver may still be working
        ASSERT_EQ(shown, kit::ValueText(power->Value())) << round;
        // Levels are compared for a light that is on; one that is off may hold a chosen level back
        // until the next "on".
        if (!power->Value().TruthOr()) continue;
        ASSERT_NEAR(std::stod(read(levelControl)) / 2.54,
                    static_cast<double>(brightness->Value().WholeOr()), 0.5);
    }
}

// If the mirror took its own copy for a command, the light would be switched by its own reports.
TEST_F(Mirror, HomeKitsChangesNeverComeBackAsWrites) {
    const auto power = hap::On();
    startWith(service::Switch, {power});
    for (int i = 0; i < 1000; i++) {
        // Off again as soon as Matter shows "on": an echo of "on" would now be a change.
        const Scope soon(Context::Root(realTime), kit::Patience);
        power->SetValue(true);
        while (cluster(onOff).Read(0) != "true") ASSERT_FALSE(soon.Ended());
        power->SetValue(false);
        ASSERT_EQ(read(onOff), "false");
    }
    EXPECT_EQ(written(), "");
}

// The current state is 0 for closed, 1 for open and 2 for on its way; the target is null when
// nothing is under way. The valve is open once water flows, not when the command has been written.
TEST_F(Mirror, Valve) {
    const auto active = hap::Active();
    const auto inUse = hap::InUse();
    const auto fault = hap::StatusFault();
    fault->Update(0);
    startWith(service::Valve, {active, inUse, fault});
    const auto states = [&] { return read(valve, currentState) + " " + read(valve, targetState); };
    EXPECT_EQ(states(), "0 null");
    invoke(valve, openValve, With(60));
    EXPECT_EQ(written(), "B0=1");
    EXPECT_EQ(states(), "2 1") << "no water yet";
    inUse->SetValue(1);
    EXPECT_EQ(states(), "1 null");
    // The valve has no timer of its own here, so the mirror closes it after the 60 seconds.
    clock.Advance(60s);
    EXPECT_EQ(written(), "B0=0");
    EXPECT_EQ(states(), "2 0");
    // The closing was written but didn't last, so the mirror tries again one minute later.
    active->SetValue(1);  // the device didn't close it after all
    mirror->Sync();
    clock.Advance(59s);
    EXPECT_EQ(written(), "");
    clock.Advance(1s);
    EXPECT_EQ(written(), "B0=0");
    inUse->SetValue(0);
    EXPECT_EQ(states(), "0 null");

    driver = refuse;
    invoke(valve, openValve);
    // The refused opening is taken back: closed, and no target.
    EXPECT_EQ(states(), "0 null");
    EXPECT_EQ(log.Text(), "matter endpoint 1000: opening: no answer\n");
    fault->SetValue(1);
    EXPECT_EQ(read(valve, valveFault), "1");
    fault->SetValue(0);
    accessory->Lost();
    EXPECT_EQ(read(valve, valveFault), "0") << "an outage breaks no valve";
}

// After the closing was written, the water still flows. For 90 seconds this counts as closing;
// then the valve is shown as it is, open and without a target.
TEST_F(Mirror, AValveThatStaysOpenIsShownOpenAfterAWhile) {
    const auto inUse = hap::InUse();
    startWith(service::Valve, {hap::Active(), inUse});
    invoke(valve, openValve);
    EXPECT_EQ(written(), "B0=1");
    inUse->SetValue(1);
    invoke(valve, closeValve);
    EXPECT_EQ(written(), "B0=0");
    clock.Advance(89s);
    EXPECT_EQ(read(valve, currentState) + read(valve, targetState), "20");
    clock.Advance(1s);
    EXPECT_EQ(read(valve, currentState) + read(valve, targetState), "1null");
}

// With a remaining duration of its own the valve keeps the time, and the mirror sends no closing.
// The valve may also start later than it was told.
TEST_F(Mirror, ASprinklerCountsItsTimeAndEndsByItself) {
    const auto active = hap::Active();
    const auto inUse = hap::InUse();
    const auto remaining = hap::RemainingDuration();
    startWith(service::Valve, {active, inUse, hap::SetDuration(), remaining});
    cluster(valve).Write(defaultDuration, matter::Uint(100000));
    // 100000 seconds are more than the characteristic allows, so its highest value, 3600, is
    // written.
    EXPECT_EQ(written(), "D3=3600");
    cluster(valve).Write(defaultDuration, matter::Null());
    // Null can't be stored in HomeKit, so the last duration stays.
    EXPECT_EQ(read(valve, defaultDuration), "3600");

    invoke(valve, openValve, With(60));
    clock.Advance(1h);
    EXPECT_EQ(written(), "B0=1") << "it waits for other zones";
    EXPECT_EQ(read(valve, currentState), "2");
    inUse->SetValue(1);
    remaining->SetValue(60);
    EXPECT_EQ(read(valve, remainingTime), "60");
    remaining->SetValue(1);
    EXPECT_EQ(read(valve, remainingTime), "1");
    // Far beyond the 60 seconds, and still no closing from the mirror.
    clock.Advance(1h);
    for (const auto& one : {remaining, inUse, active}) one->SetValue(0);
    EXPECT_EQ(read(valve, currentState) + " " + read(valve, remainingTime), "0 null");
    EXPECT_EQ(written(), "");
}

// A time limit belongs to an opening that took place. This valve was open before, and if the limit
// of the failed command stayed, it would be closed after 5 seconds.
TEST_F(Mirror, AnOpeningThatWasNeverCarriedOutLeavesNoTimeBehind) {
    const auto active = hap::Active();
    active->Update(1);  // open all along
    for (const bool isAway : {false, true}) {
        startWith(service::Valve, {active});
        if (isAway) accessory->Lost();
        driver = refuse;
        invoke(valve, openValve, With(5));
        EXPECT_EQ(written(), isAway ? "" : "B0=1");
        driver = {};
        accessory->Answered();
        clock.Advance(1h);
        // The restart shows that no limit was left in the folder either.
        start();
        accessory->Answered();
        EXPECT_EQ(read(valve, currentState) + " " + read(valve, remainingTime), "1 null");
        clock.Advance(1h);
        EXPECT_EQ(written(), "") << isAway;
    }
}

TEST_F(Mirror, AValvesDriverGetsTheOpeningTime) {
    const auto active = hap::Active();
    const auto duration = hap::SetDuration();
    startWith(service::Valve, {active, duration});
    std::optional<hap::Value> seconds;
    // Takes the place of the fixture's driver for this characteristic. The duration comes with the
    // same write, so the driver can ask the session for it.
    active->OnWrite = [&](const hap::Value&, const hap::Session& writer) -> Result<void> {
        seconds = writer.AlsoWrites(*duration);
        return {};
    };
    const auto usual = duration->Value();
    invoke(valve, openValve, With(1200));
    EXPECT_EQ(read(valve, currentState), "1");
    EXPECT_EQ(seconds, hap::Value(1200));
    // The 1200 seconds were for this opening; the usual duration stays as it was.
    EXPECT_EQ(duration->Value(), usual);
}

// Both devices are turned on for 60 seconds, and 20 have passed when `between` begins. `left` is
// the time from then until the end must be written. A restart that takes 10 seconds leaves 30, for
// example, and 0 means at once.
TEST_F(Mirror, WhatWasStartedForAWhileEndsWhateverHappensBefore) {
    const struct {
        hap::TypeCode type;
        CharacteristicPtr state;
        std::function<void()> begin, end;
        const char* began;
        const char* ended;
    } devices[] = {
        {service::Valve, hap::Active(), [&] { invoke(valve, openValve, With(60)); },
         [&] { invoke(valve, closeValve); }, "B0=1", "B0=0"},
        {service::Lightbulb, hap::On(), [&] { invoke(onOff, onWithTimedOff, With(0, 600, 0)); },
         [&] { invoke(onOff, off); }, "25=true", "25=false"},
    };
    for (const auto& device : devices) {
        // The device is unheard and HomeKit has the old value when the new mirror starts. This
        // "off" must not be taken for the end of the time.
        const auto restart = [&] {
            accessory->Await();
            device.state->Update(0);  // a driver that hasn't got the command yet
            start();
        };
        // The device reports that it is still on. The last 100 ms let a timer run that is due
        // already.
        const auto hear = [&] {
            device.state->Update(1);
            accessory->Answered();
            mirror->Sync();
            clock.Advance(100ms);
        };
        const struct {
            const char* name;
            std::function<void()> between;
            Duration left;
        } cases[] = {
            {"a restart", [&] { restart(), clock.Advance(10s), hear(); }, 30s},
            {"a restart that outlasts it", [&] { restart(), clock.Advance(1h), hear(); }, 0s},
            {"a restart with a wrong clock",
             [&] { mirror.reset(), clock.StepWall(-24h * 365), restart(), hear(); }, 60s},
            {"a long silence",
             [&] {
                 accessory->Lost();
                 mirror->Sync();
                 clock.Advance(1h);
                 EXPECT_EQ(written(), "");
                 accessory->Answered();
                 mirror->Sync();
                 clock.Advance(100ms);
             },
             0s},
            {"an early end that failed",
             [&] {
                 // The "off" is refused, so the device is still on and the old limit holds: 60
                 // minus 20 leaves 40.
                 driver = refuse;
                 device.end();
                 EXPECT_EQ(written(), device.ended);
                 driver = {};
             },
             40s},
            {"an end that failed",
             [&] {
                 // The end at 60 seconds is refused, and the next try comes a minute later.
                 driver = refuse;
                 clock.Advance(40s);
                 EXPECT_EQ(written(), device.ended);
                 driver = {};
             },
             60s},
            {"an early end that got lost on its way",
             [&] {
                 // The "off" was accepted for a device that is unheard, but then the device
                 // reports "on". So it never arrived, and the first limit counts again.
                 accessory->Await();
                 device.end();
                 EXPECT_EQ(written(), device.ended);
                 hear();
             },
             40s},
        };
        for (const auto& c : cases) {
            SCOPED_TRACE(Format("{} {}", device.began, c.name));
            device.state->Update(0);
            startWith(device.type, {device.state});
            device.begin();
            EXPECT_EQ(written(), device.began);
            clock.Advance(20s);
            c.between();
            if (c.left > 0s) {
                clock.Advance(c.left - 1s);
                // One second early there is nothing yet, so the end is neither late nor too soon.
                EXPECT_EQ(written(), "");
                clock.Advance(1s);
            }
            EXPECT_EQ(written(), device.ended);
            // One more restart and another "on", this time without a limit: what was carried out
            // must not come back from the folder.
            restart();
            hear();
            clock.Advance(1h);
            EXPECT_EQ(written(), "") << "whoever opens it next isn't disturbed";
        }
    }
}

// The phone turns the light on right when the mirror has turned it off. The end of the time is
// done by then and must not be repeated against the new "on".
TEST_F(Mirror, ALightThatIsTurnedOnRightAfterItsTimeStaysOn) {
    struct phone final : hap::Watcher {
        explicit phone(std::function<void()> react) : react(std::move(react)) {}
        void Changed() override { react(); }
        const std::function<void()> react;
    };
    const auto power = hap::On();
    bool reacts = false;
    const auto quick = std::make_shared<phone>([&] {
        // Acts on the "off", and once, since its own write changes the value and would call it
        // again.
        if (power->Value().TruthOr() || !std::exchange(reacts, false)) return;
        EXPECT_TRUE(release.Wait(patience));
        EXPECT_EQ(kit::WriteCharacteristic(*accessory, power->IID, true), "ok");
    });
    power->Watch(quick);
    const std::function<void()> cases[] = {
        [&] { invoke(onOff, onWithTimedOff, With(0, 20, 0)); },
        [&] { invoke(levelControl, moveToLevelWithOnOff, With(0, 20, 0, 0)); },
    };
    for (const auto& begin : cases) {
        power->Update(true);
        startWith(service::Lightbulb, {power, hap::Brightness()});
        begin();
        mirror->Sync();
        clock.Advance(1s);
        written();
        // Armed just before the end, so that the changes during the set-up don't set it off.
        reacts = true;
        clock.Advance(1s);
        release.Set();
        EXPECT_EQ(written(), "25=false 25=true");
        clock.Advance(1h);
        EXPECT_EQ(written(), "");
    }
}

// HomeKit's values are saved a second later than the time. So after a power cut they may be older.
TEST_F(Mirror, WhatWasStartedForAWhileEndsAfterAPowerCutRightAfterIt) {
    // After a power cut the time limit is known, but HomeKit's saved value may still be the "off"
    // from before. Only the device's first report decides: "on" keeps the limit, and "off" means
    // that the device lost its power too, so the limit is dropped.
    const struct {
        hap::TypeCode type;
        std::function<void()> begin;
        const char* ended;
    } cases[] = {
        {service::Valve, [&] { invoke(valve, openValve, With(60)); }, "B0=0"},
        {service::Outlet, [&] { invoke(onOff, onWithTimedOff, With(0, 600, 0)); }, "25=false"},
        {service::Lightbulb,
         [&] { invoke(levelControl, moveToLevelWithOnOff, With(127, 600, 0, 0)); }, "8=50"},
    };
    for (const auto& c : cases) {
        for (const bool wasCutToo : {false, true}) {
            SCOPED_TRACE(Format("{} {}", c.type, wasCutToo));
            const bool isValve = c.type == service::Valve;
            const auto newState = [&] { return isValve ? hap::Active() : hap::On(); };
            startWith(c.type, {newState(), hap::Brightness()});
            c.begin();
            EXPECT_NE(written(), "");

            sources.clear();
            // With the same key the accessory gets the same ids, and so the mirror finds its
            // number and its limit.
            made--;  // the same accessory
            const auto state = newState();
            // The value from before the command, as it was saved last.
            state->Restore(0);
            accessory = add(c.type, {state, hap::Brightness()});
            start();  // its connection is there before its first report
            if (wasCutToo) {
                state->SetValue(0);
                EXPECT_EQ(written(), "");
            }
            state->SetValue(1);
            std::string steps;
            // 61 seconds, so that the end after 60 falls inside.
            for (int i = 0; i <= 60; i++) {
                mirror->Sync();
                clock.Advance(1s);
                steps += written();
            }
            // With the device still on, the last write is the end of the time. If it was cut off
            // too, there must be no such write.
            EXPECT_EQ(steps.ends_with(c.ended), !wasCutToo) << steps;
            if (wasCutToo) EXPECT_EQ(steps, "") << "whoever turns it on next isn't disturbed";
        }
    }
}

// HomeKit's 0, unlocked, is 2 in Matter, and 2, jammed, is 0, not fully locked. Before the first
// report the state is null, not a guess.
TEST_F(Mirror, Lock) {
    const auto current = hap::LockCurrentState();
    startWith(service::LockMechanism, {current, hap::LockTargetState()});
    EXPECT_EQ(read(doorLock), "null");
    invoke(doorLock, unlockDoor);
    EXPECT_EQ(written(), "1E=0") << "though that was the target already";
    current->SetValue(0);
    EXPECT_EQ(read(doorLock), "2");
    cluster(doorLock).Told();

    current->SetValue(2);
    EXPECT_EQ(read(doorLock), "0");
    // The lock is still jammed in this copy, so the alarm must not be raised a second time.
    accessory->Lost();  // causes another copy
    invoke(doorLock, lockDoor);
    EXPECT_EQ(written(), "");
    // The failure of the command is an event of its own; without it a controller would see just an
    // unchanged state.
    EXPECT_EQ(cluster(doorLock).Told(),
              "0x0 event 0x0 {0: 0} event 0x3 {0: 0, 1: 7, 2: 0, 3: null, 4: null, 5: null}")
        << "one alarm, then the failed operation";
    EXPECT_EQ(log.Text(), "matter endpoint 1000: locking: hap: status -70402\n");
}

// HomeKit has one set point, Matter one for heating and one for cooling, so a write to either
// changes both.
TEST_F(Mirror, Thermostat) {
    const auto parts = thermostatOf({});
    startWith(service::Thermostat, parts);
    EXPECT_EQ(read(thermostat, minHeat) + " " + read(thermostat, maxHeat), "1000 3800");
    cluster(thermostat).Write(systemMode, matter::Uint(3));
    cluster(thermostat).Write(coolSetpoint, matter::Int(2125));
    // Cooling is 3 in Matter and 2 in HomeKit. The set point goes in tenths of a degree, so 21.25
    // becomes 21.3.
    EXPECT_EQ(written(), "33=2 35=21.3");
    cluster(thermostat).Write(heatSetpoint, matter::Int(2133));
    EXPECT_EQ(written(), "35=21.3");
    EXPECT_EQ(read(thermostat, heatSetpoint) + " " + read(thermostat, coolSetpoint), "2130 2130");

    // Matter is shown "auto" as what the heater is doing at the moment, which is cooling.
    parts[0]->SetValue(3);  // auto
    // Below absolute zero, so -273.15 °C is shown.
    parts[1]->SetValue(-400);
    parts[3]->SetValue(2);
    EXPECT_EQ(read(thermostat, systemMode) + " " + read(thermostat) + " " +
                  read(thermostat, runningState),
              "3 -27315 2");
}

// The destructor first makes the links refuse commands and then waits for the writes they have
// accepted. So the two can be seen one after the other.
TEST_F(Mirror, TheStopWaitsForTheWriteAndRefusesNewOnes) {
    const auto power = hap::On();
    startWith(service::Switch, {power});
    slowDriver();
    invoke(onOff, onWithTimedOff, With(0, 10, 0));
    ASSERT_TRUE(entered.Wait(patience));
    std::atomic<bool> stopped = false;
    // In a thread of its own, since it can't end before the driver is released.
    Thread stopping("stop", [&] {
        mirror.reset();
        stopped = true;
    });
    // The probes still hold the clusters, so they can be written to while the mirror stops. The
    // write succeeds until commands are refused, hence the repeated tries.
    const auto isRefused = [&] {
        return cluster(onOff).Write(offWaitTime, matter::Uint(0)) == "im: FAILURE";
    };
    EXPECT_TRUE(kit::Eventually(isRefused));
    // The driver is still held, so the destructor has to be waiting.
    EXPECT_FALSE(stopped);
    release.Set();
    stopping.Join();
    clock.Advance(1s);  // the cluster's timer finds no link any more
    power->SetValue(false);
    // The timed "on" is the last write: neither the timer nor the change at the switch reaches the
    // driver. The record is read directly, since there is no mirror left for written() to wait
    // for.
    EXPECT_EQ(calls.Text(), "25=true\n");
}

}  // namespace
}  // namespace tarnwel::matterbridge
