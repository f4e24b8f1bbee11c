/*
 * Checks how values move between drivers, controllers and the stored state, and how services and
 * characteristics get their ids. The tests act as a driver through SetValue and Update, and as a
 * controller through coerce and WriteAsController. Results are compared as text, so a number of
 * the wrong kind fails as well as one of the wrong size. Events are caught by a small recording
 * publisher or by the kit. Where the rows of a table share one object, as the heater's steps do,
 * each row starts from the state that the row before it left.
 */
#include "homekit/hap/accessory.h"

#include <gtest/gtest.h>

#include <cmath>

#include "homekit/hap/builder.h"
#include "tests/kit/accessory/accessory.h"
#include "tests/kit/octets.h"

namespace tarnwel::hap {
namespace {

// Shows whether a number is real or whole.
std::string text(const Value& value) {
    return (value.Real() ? "real " : "") + kit::ValueText(value);
}

// An empty optional becomes a word of its own, so one column of a table can hold both accepted and
// refused values.
std::string text(const std::optional<Value>& value) { return value ? text(*value) : "refused"; }

TEST(Characteristic, DriversValuesBecomeTheFormatsKind) {
    // A driver's value is bent to fit and not refused. Fractions are cut toward zero, so 55.7
    // gives 55 and -2.7 gives -2. 1e300 ends at 2^63 - 1, while 300 stays 300 even in a Uint8, so
    // the format's own range is not applied here. A truth counts as 1 for Int but gives 0 for
    // Float.
    const struct {
        ValueFormat format;
        Value value;
        const char* want;
    } cases[] = {
        {ValueFormat::Int, 55.7, "55"},
        {ValueFormat::Int, -2.7, "-2"},
        {ValueFormat::Int, true, "1"},
        {ValueFormat::Uint8, 300, "300"},
        {ValueFormat::Int, "text", "0"},
        {ValueFormat::Int, std::nan(""), "0"},
        {ValueFormat::Uint64, 1e300, "9223372036854775807"},
        {ValueFormat::Bool, "on", "false"},
        {ValueFormat::Bool, 2, "true"},
        {ValueFormat::Float, true, "real 0"},
        {ValueFormat::Float, 21, "real 21"},
        {ValueFormat::Tlv8, kit::FromHex("060101"), "\"BgEB\""},
        {ValueFormat::String, kit::FromHex("6869"), "\"hi\""},
        {ValueFormat::String, 7, "\"\""},
    };
    for (const auto& c : cases) {
        // Type, permission and first value are the same in each row, so the format and the given
        // value alone decide the result.
        Characteristic made("25", c.format, Read, Value(0));
        made.Update(c.value);
        EXPECT_EQ(text(made.Value()), c.want) << FormatWord(c.format);
    }
}

// Coerce is stricter than the driver's path: it returns nothing where Update would convert. A
// fraction like 1.5 is refused for a whole format, but 55.0 loses nothing and becomes 55.
TEST(Characteristic, ControllersValuesAreChecked) {
    const auto plain = std::make_shared<Characteristic>("1", ValueFormat::String, Write, "");
    const auto limited = std::make_shared<Characteristic>("1", ValueFormat::String, Write, "");
    // Raises the limit for this one characteristic: 65 characters are refused by the plain one,
    // whose limit is 64, and pass here.
    limited->MaxLen = 100;
    const auto octets = std::make_shared<Characteristic>("1", ValueFormat::Tlv8, Write, "");
    const auto large = std::make_shared<Characteristic>("1", ValueFormat::Uint64, Write, 0);
    // 1 lies between the two valid values and is still refused, so the list counts and not just
    // its bounds.
    const auto chosen = TargetHeatingCooling({0, 2});
    const std::string long65(65, 'x');
    std::string wide64;
    // The sign takes 3 octets in UTF-8, so the text has 64 characters but 192 octets. It passes
    // only if the limit counts characters.
    for (int i = 0; i < 64; i++) wide64 += "門";
    // 0x1p63 is one more than the largest signed 64-bit number. It would fit an unsigned one, yet
    // it is refused even for Uint64, because the signed range is the limit here too.
    const struct {
        const char* name;
        CharacteristicPtr to;
        Value written;
        std::string want;
    } cases[] = {
        {"fraction", Brightness(), 1.5, "refused"},
        {"whole real", Brightness(), 55.0, "55"},
        {"above the maximum", Brightness(), 101, "refused"},
        {"truth as number", Brightness(), true, "1"},
        {"not among the valid", chosen, 1, "refused"},
        {"among the valid", chosen, 2, "2"},
        {"number as truth", On(), 1.0, "true"},
        {"2 is no truth", On(), 2, "refused"},
        {"text is no truth", On(), "on", "refused"},
        {"real", TargetTemperature(10, 38), 21, "real 21"},
        {"real out of range", TargetTemperature(10, 38), 9.9, "refused"},
        {"no number", TargetTemperature(10, 38), std::nan(""), "refused"},
        {"more than 64 bits", large, 1e300, "refused"},
        {"2^63", large, 0x1p63, "refused"},
        {"infinite", large, HUGE_VAL, "refused"},
        {"number as text", plain, 5, "refused"},
        {"65 characters", plain, long65, "refused"},
        {"64 characters of 3 octets", plain, wide64, Quote(wide64)},
        {"65 of 100", limited, long65, Quote(long65)},
        {"any length of octets", octets, long65, Quote(long65)},
        {"null", On(), Value(), "refused"},
    };
    for (const auto& c : cases) EXPECT_EQ(text(c.to->coerce(c.written)), c.want) << c.name;
}

struct sentEvents : Publisher {
    std::vector<std::string> events;
    void SendEvent(const Characteristic& from, const std::optional<Value>& value) override {
        // An event without a value of its own stands for the characteristic's current one.
        events.push_back(from.Type + "=" + text(value.value_or(from.Value())));
    }
};

TEST(Characteristic, OnlyChangesAndPressesAreSent) {
    const auto server = std::make_shared<sentEvents>();
    const auto level = Brightness();
    level->SetValue(50);  // not published yet
    level->publish(server, 2);
    // The value is 50 already, so nothing is sent although the characteristic is published by now.
    level->SetValue(50);
    level->SetValue(60);
    level->Update(70);
    // Sends 80 without storing it, the reverse of Update, which stores 70 without sending it. So
    // the value read next is still 70.
    level->Send(80);
    EXPECT_EQ(text(level->Value()), "70");
    EXPECT_TRUE(WriteAsController({}, *level, 90));
    EXPECT_EQ(ListText(server->events), "[8=60 8=80 8=90]");

    Service button;
    button.Chars = {SwitchEvent()};
    button.Chars[0]->publish(server, 2);
    EXPECT_TRUE(Press(button, 0));
    EXPECT_FALSE(Press(button, 1)) << "not offered";
    EXPECT_FALSE(Press(button, -1));
    // The two refused presses sent nothing, so the first press is still the last event.
    EXPECT_EQ(server->events.back(), "73=0");
    // A press is an event and not a state. It isn't stored, so a later read can't take it for a
    // new press.
    EXPECT_EQ(text(button.Chars[0]->Value()), "null");
}

TEST(Characteristic, AWriteNeverReplacesANewerValue) {
    const Accessory lamp;
    const auto level = Brightness();
    level->OnWrite = [&](const Value& wanted) -> Result<void> {
        // For 90 the driver reports 100 while the write is still running. That report is newer
        // than the write, so 90 must not be stored over it when the handler returns. For 30
        // nothing is reported, and the written value is stored.
        if (wanted.WholeOr() > 80) level->SetValue(100);  // also counts when it is no change
        return {};
    };
    ASSERT_TRUE(WriteAsController(lamp, *level, 90));
    EXPECT_EQ(text(level->Value()), "100");
    ASSERT_TRUE(WriteAsController(lamp, *level, 30));
    EXPECT_EQ(text(level->Value()), "30");
}

// The handler of the outer write of 30 runs a whole write of 60, which ends first. The outer one
// ends later, so 30 stands. A nested write therefore doesn't count as a newer value, as a driver's
// SetValue does in the test before. The inner write doesn't nest again, since 60 is not 30.
TEST(Characteristic, OfOverlappingWritesTheLastToEndStands) {
    const Accessory lamp;
    const auto level = Brightness();
    level->OnWrite = [&](const Value& wanted) -> Result<void> {
        // Another write, which ends sooner.
        if (wanted.WholeOr() == 30) TRY(WriteAsController(lamp, *level, 60));
        return {};
    };
    ASSERT_TRUE(WriteAsController(lamp, *level, 30));
    EXPECT_EQ(text(level->Value()), "30");
}

TEST(Accessory, TellsItsWatchersEveryChange) {
    struct counter : Watcher {
        int changes = 0;
        void Changed() override { changes++; }
    };
    Accessory lamp;
    const auto level = Brightness();
    // Differs from the 3 that is written just before the read, so the first read is a change and
    // the second is not.
    level->OnRead = [] { return Value(4); };
    lamp.Services = {NewService(service::Lightbulb, {level})};
    const auto watcher = std::make_shared<counter>();
    // Watching doesn't keep a watcher alive. The entry of this one must not disturb the notices to
    // the next.
    lamp.Watch(std::make_shared<counter>());  // destroyed at once
    lamp.Watch(watcher);
    // The order matters: the value goes through 1, 2, 3 and 4, so the first call of each step
    // changes something. Lost must come before Answered for the same reason.
    const std::pair<const char*, std::function<void()>> changes[] = {
        {"set", [&] { level->SetValue(1); }},
        {"stored in silence", [&] { level->Update(2); }},
        {"written", [&] { EXPECT_TRUE(WriteAsController(lamp, *level, 3)); }},
        {"read from the driver", [&] { EXPECT_TRUE(level->read()); }},
        {"lost", [&] { lamp.Lost(); }},
        {"back", [&] { lamp.Answered(); }},
    };
    for (const auto& [name, change] : changes) {
        watcher->changes = 0;
        change();
        change();  // the same again is no change
        EXPECT_EQ(watcher->changes, 1) << name;
    }
}

TEST(Accessory, ItsPresenceDecidesWhatControllersAreTold) {
    const auto on = On();
    const auto room = CurrentTemperature();
    const auto fault = StatusFault();
    const auto door = ContactState();
    const auto battery = BatteryLevel();
    // Such a value stays unreadable after the device has answered, until the driver sets it for
    // the first time.
    battery->ComesLate = true;
    kit::MemoryIDs ids;
    Builder made(ids, "heater", {});
    const auto name = TextMaker{characteristic::ConfiguredName, ReadNotify}("Heater");
    // The part gets block 1, so the service has id 16 and its characteristics 17 to 23 in the
    // order of this list.
    made.Add("main", service::Thermostat,
             {on, SecurityTargetState(), room, fault, door, battery, name});
    const auto heater = *made.Build();
    heater->Await();
    // A value from the last run can be read before the device has spoken, unlike the room's
    // temperature, which has none yet.
    door->Restore(1);
    EXPECT_EQ(kit::ReadCharacteristic(*heater, 23), R"("Heater")") << "it is no reading";
    kit::Events events(*heater);
    // Three misses or three cuts in a row make the heater unreachable, and an answer starts the
    // count again. Lost does so at once. After Await the switch can be written and the last
    // readings are told again, but the alarm stays unreadable until the device answers. The fault
    // reads 1 as long as the heater isn't known to be there, so a fault of its own that is set
    // meanwhile sends nothing, and neither does the return with it.
    const struct {
        const char* name;
        std::function<void()> happens;
        // The switch, the alarm, the reading, the fault, the last run's door, and the battery.
        const char* reads;
        const char* write;
        const char* events;
    } steps[] = {
        {"at the start", [] {}, "false -70402 -70402 1 1 -70402", "ok", ""},
        {"one answer is lost", [&] { heater->Missed(); }, "false -70402 -70402 1 1 -70402", "ok",
         ""},
        {"it speaks", [&] { room->SetValue(20), heater->Answered(); }, "false 3 20 0 1 -70402",
         "ok", "19=20 20=0"},
        {"its battery, too", [&] { battery->SetValue(0); }, "false 3 20 0 1 0", "ok", "22=0"},
        {"two answers are lost", [&] { heater->Missed(), heater->Missed(); }, "false 3 20 0 1 0",
         "ok", ""},
        {"and the third", [&] { heater->Missed(); }, "-70402 -70402 -70402 1 -70402 -70402",
         "-70402", "20=1"},
        {"its own fault meanwhile", [&] { fault->SetValue(1); },
         "-70402 -70402 -70402 1 -70402 -70402", "-70402", ""},
        {"back with it", [&] { heater->Answered(); }, "false 3 20 1 1 0", "ok", ""},
        {"repaired", [&] { fault->SetValue(0); }, "false 3 20 0 1 0", "ok", "20=0"},
        {"its cloud says that it is away", [&] { heater->Lost(); },
         "-70402 -70402 -70402 1 -70402 -70402", "-70402", "20=1"},
        {"the way to it was cut, and is back", [&] { heater->Await(); }, "false -70402 20 1 1 0",
         "ok", ""},
        {"it is cut twice", [&] { heater->Disconnected(), heater->Disconnected(); },
         "false -70402 20 1 1 0", "ok", ""},
        {"and once more", [&] { heater->Disconnected(); }, "-70402 -70402 -70402 1 -70402 -70402",
         "-70402", ""},
        {"its cloud calls it away, and then it is cut",
         [&] { heater->Answered(), heater->Lost(), heater->Disconnected(); },
         "-70402 -70402 -70402 1 -70402 -70402", "-70402", "20=0 20=1"},
    };
    for (const auto& step : steps) {
        step.happens();
        std::string reads;
        for (const uint64_t iid : {17, 18, 19, 20, 21, 22}) {
            reads += (reads.empty() ? "" : " ") + kit::ReadCharacteristic(*heater, iid);
        }
        EXPECT_EQ(reads, step.reads) << step.name;
        EXPECT_EQ(events.Take(), step.events) << step.name;
        // Writes the value that the switch already has, so no event is left over for the next
        // step.
        EXPECT_EQ(kit::WriteCharacteristic(*heater, 17, false), step.write) << step.name;
    }
}

TEST(Characteristic, ARestoredValueIsNoNewsAndNeverReplacesTheDevices) {
    kit::MemoryIDs ids;
    const auto on = On();
    const auto active = Active();
    Builder made(ids, "lamp", {});
    made.Add("main", service::Switch, {on, active});
    const auto lamp = *made.Build();
    kit::Events events(*lamp);
    on->Restore(true);
    on->SetValue(true);
    // 0 is the first value already, so no event follows, but from now on the value counts as the
    // device's. That is why the Restore of 1 has no effect.
    active->SetValue(0);
    active->Restore(1);
    EXPECT_EQ(kit::ValuesText(*lamp), "17=true 18=0");
    EXPECT_EQ(events.Take(), "");
}

TEST(Builder, IdsFollowThePartsAndNotTheOrder) {
    kit::MemoryIDs ids;
    const auto receiver = [&](const std::vector<std::string>& inputs) {
        Builder made(ids, "av:1", {.Name = "Den", .Serial = "1"});
        // Takes block 1 though no service uses it, so "tv" gets block 2 and the id 32.
        made.Reserve("info");
        // The null characteristic takes no id: Mute follows Active directly, as 34 after 33.
        const auto tv = made.AddPrimary("tv", service::Television, {Active(), nullptr, Mute()});
        for (const auto& input : inputs) {
            tv->Linked.push_back(made.Add(input, service::InputSource, {Name(input)}));
        }
        return made.Build();
    };
    // Gives CD block 3 and DVD block 4. In the next build DVD keeps 4 and so the id 64, though it
    // stands in another place, and the new TV gets 5 and the id 80. The ids survive in the source,
    // not in the builder.
    ASSERT_TRUE(receiver({"CD", "DVD"}));
    EXPECT_EQ(kit::AccessoryText(**receiver({"TV", "DVD"})),
              R"(2: Den, Default-Manufacturer, Default-Model, 1, 1.0.0
32 D8 primary linked [80 64]
  33 B0 uint8 pr,pw,ev 0..1 step 1 valid [0 1] = 0
  34 11A bool pr,pw,ev = false
80 D9
  81 23 string pr = "TV"
64 D9
  65 23 string pr = "DVD"
)");

    Builder crowded(ids, "av:2", {});
    // One too many: the service takes the first of the 16 ids in a block, which leaves 15.
    crowded.Add("all", service::Switch, std::vector(16, On()));
    EXPECT_EQ(crowded.Build().error().Text(), "bridge: bad block or too many characteristics");
}

TEST(Accessory, NumbersEverythingWithoutAnInstanceId) {
    Accessory lamp;
    const auto light = std::make_shared<Service>();
    light->Chars = {On(), Brightness()};
    lamp.Services = {NewInfo({}), light};
    lamp.Number();
    // The numbers run on from service to service without gaps: the information takes 1 to 7, the
    // light 8, and its characteristics 9 and 10.
    EXPECT_EQ(lamp.Services[0]->Chars.back()->IID, 7U);
    EXPECT_EQ(light->IID, 8U);
    EXPECT_EQ(light->Char("8")->IID, 10U);
}

TEST(Makers, BoundsAndFirstValues) {
    // Bounds of 0 and 0 select the defaults. A color temperature begins in the middle, with the
    // half cut off: 153 and 454 give 303. A target temperature begins at its minimum. The
    // humidifier begins with the first value offered, or 0 if there is none, and its bounds stay 0
    // to 2.
    const struct {
        CharacteristicPtr made;
        const char* want;
    } cases[] = {
        {ColorTemperature(0, 0), "140 to 500: 320"},
        {ColorTemperature(153, 454), "153 to 454: 303"},
        {TargetTemperature(0, 0), "10 to 38: real 10"},
        {TargetTemperature(16, 30), "16 to 30: real 16"},
        {TargetHumidifierState({1, 2}), "0 to 2: 1"},
        {TargetHumidifierState({}), "0 to 2: 0"},
        {HomeKitCameraActive(), "0 to 1: 1"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(Format("{} to {}: {}", *c.made->Min, *c.made->Max, text(c.made->Value())),
                  c.want);
    }
    EXPECT_EQ(text(NewInfo({})->Char("20")->Value()), "\"Default-Manufacturer\"");
    // The handler is called directly, so NewInfo must set one even for empty information.
    EXPECT_TRUE(NewInfo({})->Char("14")->OnWrite(true));
    // 64 characters but 65 octets. Name cuts after 64 characters, so the second é goes and the
    // first stays whole.
    const std::string longest = std::string(63, 'x') + "é";
    EXPECT_EQ(Name(longest + "é")->Value(), Value(longest));
}

}  // namespace
}  // namespace tarnwel::hap
