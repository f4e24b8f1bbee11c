/*
 * Tests the driver from outside, through its file check and through the accessories it starts. The
 * fixture writes a config into a test home, starts the driver there and moves a fake clock, so
 * delays of minutes or hours pass at once. Switches are written and sensors read by characteristic
 * number, in place of Home's automations.
 */
#include "internal/drivers/doorwatch/driver.h"

#include <gtest/gtest.h>

#include "base/join.h"
#include "tests/kit/driver/driver.h"
#include "tests/kit/octets.h"

namespace tarnwel::doorwatch {
namespace {

using namespace std::chrono_literals;

TEST(File, Check) {
    const auto file = Driver().Files().at(0);
    const std::pair<const char*, std::string> cases[] = {
        {R"({"delay": "60s", "doors": ["Garage", "garage"]} and more)", "ok"},
        {R"({"delay": "59s", "doors": ["A"]})", "doorwatch.json: delay must be at least a minute"},
        {R"({"delay": "10", "doors": ["A"]})", "doorwatch.json: delay: "},
        {R"({"doors": ["A"]})", "doorwatch.json: delay: "},
        {R"({"delay": "1m"})", "doorwatch.json: no doors"},
        {R"({"delay": "1m", "doors": ["A", "B", "A"]})", "doorwatch.json: door names must be set"},
        {R"({"delay": "1m", "doors": ["A", " "]})", "doorwatch.json: door names must be set"},
        {R"({"delay": "1m", "doors": ["A"], "windows": []})", "doorwatch.json: "},
    };
    for (const auto& [text, start] : cases) {
        // Only the beginning is compared, so a case can leave out the end of a message, such as
        // the JSON reader's own words about "windows".
        EXPECT_EQ(kit::Show(file.Check(text)).substr(0, start.size()), start) << text;
    }
}

class Doors : public testing::Test {
protected:
    // Places in the list of accessories.
    static constexpr size_t timer = 1;
    // Ready is at 0 and each door adds two, in the config's order: Garage has 1 and 2, Front has 3
    // and 4.
    static constexpr size_t leftOpen = 2;

    std::string start(const std::string& delay) {
        home.Folder.Write("bridge/doorwatch.json",
                          R"({"delay": ")" + delay + R"(", "doors": ["Garage", "Front"]})");
        return home.Start();
    }

    std::string turn(size_t accessory, bool on) const {
        // 34 is the switch's "on" characteristic, as the listing in the Start test shows. Ready
        // has no switch, so this is for the doors' accessories only.
        return kit::WriteCharacteristic(*home.Running.Accessories.at(accessory), 34, on);
    }

    // The names of the accessories whose sensor is open.
    std::string open() const {
        std::vector<std::string> names;
        for (const auto& one : home.Running.Accessories) {
            // 18 is the contact state, where 1 means open.
            if (kit::ReadCharacteristic(*one, 18) == "1") {
                // The sensor is the second service, and its first characteristic is the name.
                names.push_back(one->Services[1]->Chars[0]->Value().TextOr());
            }
        }
        return JoinTexts(names, ", ");
    }

    kit::DriverHome home{Driver()};
};

TEST_F(Doors, Start) {
    // No file has been written yet: the start succeeds with nothing to show.
    EXPECT_EQ(home.Start(), "ok");
    EXPECT_EQ(home.Running.Accessories.size() + home.Health->List().size(), 0);
    EXPECT_EQ(start("1s"), "doorwatch.json: delay must be at least a minute");

    ASSERT_EQ(start("90s"), "ok");
    EXPECT_EQ(home.Log.Text(), "doorwatch: 2 doors, reminders after 90s\n");
    EXPECT_EQ(home.Health->List().at(0).State, health::State::OK);
    // Ready, and two for each of the two doors.
    ASSERT_EQ(home.Running.Accessories.size(), 5);
    EXPECT_EQ(kit::AccessoryText(*home.Running.Accessories[0]) +
                  kit::AccessoryText(*home.Running.Accessories[leftOpen]),
              R"(2: Door Reminder Ready, Tarnwel, Door Reminder, doorwatch:ready, 1.0
16 80 primary
  17 23 string pr = "Door Reminder Ready"
  18 6A uint8 pr,ev 0..1 step 1 = 0
4: Garage Left Open, Tarnwel, Door Reminder, doorwatch:door:Garage:alert, 1.0
16 80 primary
  17 23 string pr = "Garage Left Open"
  18 6A uint8 pr,ev 0..1 step 1 = 0
32 49
  33 23 string pr = "Garage Left Open Switch"
  34 25 bool pr,pw,ev = false
)");
    // The ID belongs to the key made from the door's name, so this key must stay the same for a
    // paired door to keep its accessory.
    EXPECT_EQ(home.Running.Accessories[timer]->AID, home.IDs.AID("doorwatch:door:Garage:timer"));

    home.Clock.Advance(59s);
    EXPECT_EQ(open(), "");
    home.Clock.Advance(1s);
    EXPECT_EQ(open(), "Door Reminder Ready");
}

// Otherwise "Ready" would never open again, and the next reminder would be no change.
TEST_F(Doors, TheLastRunsValuesDoNotReturn) {
    ASSERT_EQ(start("90s"), "ok");
    for (const auto& one : home.Running.Accessories) {
        const auto sensor = one->Service(hap::service::ContactSensor);
        // Restoring an open state must have no effect, since building an accessory has already set
        // its sensor to closed.
        sensor->Char(hap::characteristic::ContactState)->Restore(1);
    }
    EXPECT_EQ(open(), "");
}

TEST_F(Doors, ADoorIsLeftOpenAndClosed) {
    ASSERT_EQ(start("10m"), "ok");
    // Drops the start's line, so that the log below holds the reminder alone.
    home.Log.Take();
    // The status for an invalid value: Left Open can't be turned on while no timer has elapsed.
    EXPECT_EQ(turn(leftOpen, true), "-70410");

    EXPECT_EQ(turn(timer, true), "ok");
    home.Clock.Advance(5min);
    EXPECT_EQ(turn(timer, true), "ok");  // doesn't restart the timer
    // The delay runs on the monotonic clock, so an hour's jump of the wall clock mustn't end it.
    // At the next check 5min + 5min - 1s = 9min 59s have passed, one second too few.
    home.Clock.StepWall(1h);
    home.Clock.Advance(5min - 1s);
    EXPECT_EQ(turn(leftOpen, true), "-70410");
    EXPECT_EQ(open(), "Door Reminder Ready");

    home.Clock.Advance(1s);
    // Turning it off is accepted at any time; only "on" needs an elapsed timer.
    EXPECT_EQ(turn(leftOpen, false), "ok");
    EXPECT_EQ(open(), "Door Reminder Ready, Garage Timer");
    EXPECT_EQ(turn(leftOpen, true), "ok");
    EXPECT_EQ(open(), "Door Reminder Ready, Garage Timer, Garage Left Open");
    EXPECT_EQ(home.Log.Text(), "doorwatch: Garage left open\n");

    // Closing the door also resets Left Open, sensor and switch, so the next reminder is a change
    // again.
    EXPECT_EQ(turn(timer, false), "ok");
    EXPECT_EQ(open(), "Door Reminder Ready");
    EXPECT_EQ(kit::ValuesText(*home.Running.Accessories[leftOpen]), "18=0 34=false");
    EXPECT_EQ(turn(leftOpen, true), "-70410");
}

TEST_F(Doors, NoReminderForADoorClosedInTime) {
    // The second delay is cut to 100 years when the door is made, because adding it to the clock
    // as it stands would overflow.
    for (const auto* delay : {"2h", "2562047h"}) {  // the longest possible one
        ASSERT_EQ(start(delay), "ok");
        EXPECT_EQ(turn(timer, true), "ok");
        home.Clock.Advance(1h);
        EXPECT_EQ(open(), "Door Reminder Ready");
        EXPECT_EQ(turn(timer, false), "ok");
        // Three hours after the switch went on, the 2h delay would be over; the sensor stays
        // closed because the timer was stopped.
        home.Clock.Advance(2h);
        EXPECT_EQ(open(), "Door Reminder Ready");
    }
}

}  // namespace
}  // namespace tarnwel::doorwatch
