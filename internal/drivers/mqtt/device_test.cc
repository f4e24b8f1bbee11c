/*
 * Puts one Device between a fake publisher and a fake clock and drives it from both sides: broker
 * messages and connection changes go in through Message and SetConnected, and writes from Home go
 * in through the accessory's characteristics. What comes out is compared as text: the commands
 * published, the values shown, the events and the log. In these texts 18 is the state and 19 is a
 * lightbulb's brightness or a sensor's fault. The bench is itself the publisher, so a test can cut
 * the broker off and see what a refused command leaves behind.
 */
#include "internal/drivers/mqtt/device.h"

#include <gtest/gtest.h>

#include "base/text.h"
#include "tests/kit/accessory/accessory.h"
#include "tests/kit/clock.h"
#include "tests/kit/log.h"

namespace tarnwel::mqtt {
namespace {

struct bench : Publisher {
    explicit bench(const Thing& thing)
        : Device(mqtt::Device::New(Clock, *this, thing, "mqtt:a:b", IDs, Log.Print()).value()) {}

    // A refused command returns before it is recorded, so Published holds only what got through.
    // Each entry ends in a space, as in "power=true(retained) level=75(retained) ".
    Result<void> Publish(std::string_view topic, std::string_view payload, bool retain) override {
        if (!Connected) return Error("no broker");
        Published += Format("{}={}{} ", topic, payload, retain ? "(retained)" : "");
        return {};
    }

    std::string Write(uint64_t iid, const hap::Value& value) const {
        return kit::WriteCharacteristic(*Device->Accessory(), iid, value);
    }
    std::string Values() const { return kit::ValuesText(*Device->Accessory()); }

    kit::FakeClock Clock;
    bool Connected = true;
    std::string Published;
    kit::MemoryIDs IDs;
    kit::Log Log;
    // Must stay the last member: its initializer uses Clock, IDs and Log, which have to be built
    // by then. It is also destroyed first, while the publisher and clock it refers to still exist.
    const std::unique_ptr<mqtt::Device> Device;
};

// A home remembers these ids and types.
TEST(Device, Accessories) {
    std::string text;
    // The expected text follows the order of Types, so a new or moved type fails here until its
    // block is put in the same place.
    for (const auto type : Types) {
        Thing thing{.ID = "b", .Name = "N", .Type = std::string(type), .Get = "g"};
        // The switch keeps only its get topic, which is why its 18 has no pw while the outlet's
        // and the lightbulb's do.
        if (type == "outlet" || type == "lightbulb") thing.Set = "s";
        if (type == "lightbulb") thing.GetBrightness = "l";
        text += kit::AccessoryText(*bench(thing).Device->Accessory());
    }
    EXPECT_EQ(text, R"(2: N, MQTT, MQTT Switch, b, 1.0.0
16 49 primary
  17 23 string pr = "N"
  18 25 bool pr,ev = false
2: N, MQTT, MQTT Outlet, b, 1.0.0
16 47 primary
  17 23 string pr = "N"
  18 25 bool pr,pw,ev = false
  19 26 bool pr,ev = true
2: N, MQTT, MQTT Lightbulb, b, 1.0.0
16 43 primary
  17 23 string pr = "N"
  18 25 bool pr,pw,ev = false
  19 8 int pr,pw,ev percentage 0..100 step 1 = 100
2: N, MQTT, MQTT Contact, b, 1.0.0
16 80 primary
  17 23 string pr = "N"
  18 6A uint8 pr,ev 0..1 step 1 = 0
  19 77 uint8 pr,ev 0..1 step 1 = 1
2: N, MQTT, MQTT Motion, b, 1.0.0
16 85 primary
  17 23 string pr = "N"
  18 22 bool pr,ev = false
  19 77 uint8 pr,ev 0..1 step 1 = 1
2: N, MQTT, MQTT Temperature, b, 1.0.0
16 8A primary
  17 23 string pr = "N"
  18 11 float pr,ev celsius -270..100 step 0.1 = 0
  19 77 uint8 pr,ev 0..1 step 1 = 1
2: N, MQTT, MQTT Humidity, b, 1.0.0
16 82 primary
  17 23 string pr = "N"
  18 10 float pr,ev percentage 0..100 step 1 = 0
  19 77 uint8 pr,ev 0..1 step 1 = 1
)");
}

TEST(Device, Messages) {
    // The "+" stands for one topic level, so these things hear "t/1" through a wildcard and not by
    // an equal name.
    const auto of = [](const char* type) { return Thing{.Name = "N", .Type = type, .Get = "t/+"}; };
    // Only the on payload is changed. "false" still means closed, while "true" now means nothing,
    // so the fault stays at 1 as before the first report.
    const Thing door = {.Name = "N", .Type = "contact", .Get = "t/1", .OnValue = "open"};
    // Both filters match "t/1", so one message is tried as a state and as a brightness. "49.5" is
    // no state but rounds to 50; "true" turns the lamp on and leaves the brightness at 100.
    const Thing lamp = {.Name = "N", .Type = "lightbulb", .Get = "t/1", .GetBrightness = "t/#"};
    // Here "t/1" is only where commands go. A message on it must change nothing, even one with a
    // payload that would be valid as a state or a brightness.
    const Thing deaf = {.Name = "N", .Type = "lightbulb", .Get = "t/2", .SetBrightness = "t/1"};
    const struct {
        Thing thing;
        const char* payload;
        const char* want;  // the state, then the fault or the brightness
    } cases[] = {
        {of("switch"), " true\n", "18=true"},
        {of("switch"), "TRUE", "18=false"},
        {of("motion"), "true", "18=true 19=0"},
        {door, "open", "18=1 19=0"},
        {door, "false", "18=0 19=0"},
        {door, "true", "18=0 19=1"},
        {of("temperature"), "+21.26", "18=21.3 19=0"},
        {of("temperature"), "-21.25", "18=-21.3 19=0"},
        {of("temperature"), "100", "18=100 19=0"},
        {of("temperature"), "-300", "18=0 19=1"},
        {of("temperature"), "NaN", "18=0 19=1"},
        {of("humidity"), "120", "18=100 19=0"},
        {of("humidity"), "-5", "18=0 19=0"},
        {of("humidity"), "-nan", "18=0 19=1"},
        {of("humidity"), "", "18=0 19=1"},
        {lamp, "49.5", "18=false 19=50"},
        {lamp, "-1e300", "18=false 19=0"},
        {lamp, "true", "18=true 19=100"},
        {deaf, "true", "18=false 19=100"},
        {deaf, "5", "18=false 19=100"},
    };
    // Each case gets a new bench, so a value that didn't change is the one the device starts with.
    // Readings are rounded to the step (21.26 gives 21.3, -21.25 gives -21.3). Humidity is
    // clamped, 120 to 100, but a temperature of -300 is dropped and the fault stays.
    for (const auto& c : cases) {
        bench at(c.thing);
        at.Device->Message("t/1", c.payload);
        EXPECT_EQ(at.Values(), c.want) << c.thing.Type << " " << c.payload;
    }
}

TEST(Device, Writes) {
    bench lamp({.Name = "Lamp",
                .Type = "lightbulb",
                .Set = "power",
                .OffValue = "OFF",
                .SetBrightness = "level",
                .Retain = true});
    // A number is accepted for a bool: 1 goes out as "true", the on payload when none is set.
    EXPECT_EQ(lamp.Write(18, 1), "ok");
    EXPECT_EQ(lamp.Write(18, false), "ok");
    EXPECT_EQ(lamp.Write(19, 75), "ok");
    EXPECT_EQ(lamp.Published, "power=true(retained) power=OFF(retained) level=75(retained) ");

    // When publishing fails, the write fails too and the old values stay, so Home doesn't show a
    // state that was never sent.
    lamp.Connected = false;
    EXPECT_EQ(lamp.Write(18, true), "-70402");
    EXPECT_EQ(lamp.Values(), "18=false 19=75");
    EXPECT_EQ(lamp.Log.Text(), "mqtt: Lamp: no broker\n");

    // The broker is connected here. The write fails because the lamp has a topic to read its
    // brightness from but none to send one to.
    const bench watched({.Name = "Lamp", .Type = "lightbulb", .Get = "a", .GetBrightness = "b"});
    EXPECT_EQ(watched.Write(19, 75), "-70402");
    EXPECT_EQ(watched.Published, "");
}

// A lamp that gets a brightness turns on.
TEST(Device, OffAndABrightnessInOneRequestLeaveItOff) {
    const struct {
        bool isOn;
        std::vector<std::pair<int, hap::Value>> request;  // 0: whether it is on, 1: its brightness
        const char* published;
        const char* values;
    } cases[] = {
        {true, {{0, false}, {1, 40}}, "power=false ", "18=false 19=100"},
        {true, {{1, 40}, {0, false}}, "level=40 power=false ", "18=false 19=40"},
        {false, {{1, 40}, {0, false}}, "level=40 power=false ", "18=false 19=40"},
        {true, {{0, true}, {1, 40}}, "power=true level=40 ", "18=true 19=40"},
        {true, {{1, 40}}, "level=40 ", "18=true 19=40"},
    };
    // A brightness that comes after "off" in the same request is accepted but not sent, so the
    // first case still shows 100. One that comes before "off" is sent, since the lamp ends up off
    // anyway.
    for (const auto& c : cases) {
        bench lamp({.Name = "Lamp", .Type = "lightbulb", .Set = "power", .SetBrightness = "level"});
        lamp.Write(18, c.isOn);
        // Forgets the command that set the starting state, so that only the request's own commands
        // are compared.
        lamp.Published.clear();
        const auto& accessory = *lamp.Device->Accessory();
        const auto bulb = accessory.Service(hap::service::Lightbulb);
        const std::array parts = {bulb->Char(hap::characteristic::On),
                                  bulb->Char(hap::characteristic::Brightness)};
        hap::Session phone;
        // The session lists the whole request before the first write, so that a write can be
        // judged together with the others in it.
        for (const auto& [part, value] : c.request) phone.Request.push_back({&*parts[part], value});
        for (const auto& [part, value] : c.request) {
            EXPECT_TRUE(hap::WriteAsController(accessory, *parts[part], value, phone));
        }
        EXPECT_EQ(lamp.Published, c.published);
        EXPECT_EQ(lamp.Values(), c.values);
    }
}

TEST(Device, ALampIsThereWithItsBrokerAndASensorOnceItReports) {
    using enum hap::Presence;
    const bench lamp({.Name = "Lamp", .Type = "lightbulb", .Get = "g", .Set = "s"});
    const bench door({.Name = "Door", .Type = "contact", .Get = "g"});
    const struct {
        std::function<void(Device&)> happens;
        hap::Presence lamp;
        hap::Presence door;
    } steps[] = {
        {[](Device&) {}, Unheard, Unheard},
        {[](Device& thing) { thing.SetConnected(true); }, There, Unheard},
        {[](Device& thing) { thing.Message("g", "false"); }, There, There},
        {[](Device& thing) { thing.SetConnected(false); }, Unheard, Unheard},
        {[](Device& thing) { thing.SetConnected(false); }, Unheard, Unheard},
        {[](Device& thing) { thing.SetConnected(false); }, Away, Away},
        {[](Device& thing) { thing.SetConnected(true); }, There, Unheard},
        {[](Device& thing) { thing.SetConnected(false); }, Unheard, Unheard},
        {[](Device& thing) { thing.Message("g", "true"); }, There, There},
        {[](Device& thing) { thing.SetConnected(true); }, There, There},
    };
    for (const auto& step : steps) {
        // The steps build on each other. Two lost connections in a row leave a thing Unheard and
        // the third makes it Away; a connection in between starts the count again. After a
        // reconnection the door has to report anew.
        for (const auto* one : {&lamp, &door}) step.happens(*one->Device);
        EXPECT_EQ(lamp.Device->Accessory()->Presence(), step.lamp);
        EXPECT_EQ(door.Device->Accessory()->Presence(), step.door);
    }
}

TEST(Device, ACommandStandsUntilAReportOrATimeout) {
    bench lamp({.Name = "Lamp", .Type = "lightbulb", .Get = "g", .Set = "s"});
    lamp.Device->Message("g", "true");
    kit::Events events(*lamp.Device->Accessory());
    lamp.Write(18, false);
    lamp.Write(18, true);
    // Both reports come after the second write. The "false" that answers the first command must
    // not flip the lamp back, so the events hold just the two writes.
    for (const auto* late : {"false", "true"}) lamp.Device->Message("g", late);
    EXPECT_EQ(events.Take(), "18=false 18=true");

    lamp.Write(18, false);
    // No report follows this command, so after the wait the last report, "true", shows again.
    lamp.Clock.Advance(std::chrono::seconds(30));
    EXPECT_EQ(events.Take(), "18=false 18=true") << "a lamp without power";
}

}  // namespace
}  // namespace tarnwel::mqtt
