/*
 * Fills the home's state with a made-up day, as if an app had uploaded the home and then reported
 * its changes. A first upload sets the starting values, and then switching at fixed ages, smooth
 * climate curves and one lost accessory are merged into a single list and applied from the oldest
 * to the newest. A second upload comes in between, 40 minutes before now. Changes find their
 * target by the IDs in the table of accessories, so an ID changed there must change in the events
 * too.
 */
#include <algorithm>
#include <cmath>
#include <numbers>

#include "internal/ui/demo/made_up.h"

namespace tarnwel::ui::demo {
namespace {

using std::chrono::minutes;

// Sets the number alone, as flag sets only the truth value. A control needs the same one of the
// two in the table and in its changes.
home::Value number(double value) { return {.Num = value}; }
home::Value flag(bool value) { return {.Bool = value}; }

struct control {
    const char* ID;
    const char* Kind;
    home::Value Value;  // numbers as in HomeKit: contact 1 is open, lock 1 secured, door 1 closed
};

struct accessory {
    // Room is the ID of a room in wholeHome, such as living, and not the name that is shown.
    const char *ID, *Name, *Room, *Device, *Maker, *Model;
    std::vector<control> Controls;
};

// These are the values at the first upload, 1445 minutes ago, not those at the end of the day. The
// bedroom window is closed here, for example, but its last change opens it 107 minutes ago.
std::vector<accessory> accessories() {
    const auto n = number;
    // clang-format off
    return {
        {"lock", "Front Door Lock", "entry", "", "Yale", "Assure Lock 2",
         {{"lock", "lockCurrent", n(1)}, {"lockT", "lockTarget", n(1)}, {"lockB", "battery", n(64)}}},
        {"door", "Front Door", "entry", "", "Aqara", "Door and Window Sensor P2",
         {{"door", "contact", n(0)}, {"doorB", "battery", n(91)}}},
        {"cam", "Front Door Camera", "entry", "doorbell", "Ring", "Video Doorbell",
         {{"camM", "motion", flag(false)}}},
        {"thermo", "Thermostat", "living", "", "ecobee", "Smart Thermostat Premium",
         {{"temp", "currentTemperature", n(21.4)}, {"set", "targetTemperature", n(21)},
          {"now", "heatingCoolingCurrent", n(0)}, {"mode", "heatingCoolingTarget", n(3)},
          {"hum", "humidity", n(41)}}},
        {"lamp", "Floor Lamp", "living", "light", "Signify", "Hue color lamp",
         {{"lampP", "power", flag(true)}, {"lampBr", "brightness", n(60)}, {"lampH", "hue", n(30)}}},
        {"humid", "Humidifier", "living", "", "VeSync", "LV600S",
         {{"humidA", "active", n(1)}}},
        {"leak", "Leak Sensor", "kitchen", "", "Moen", "Flo Smart Water Detector",
         {{"leakL", "leak", n(0)}, {"leakB", "battery", n(88)}}},
        {"cab", "Under-Cabinet Lights", "kitchen", "", "Nanoleaf", "Essentials Lightstrip",
         {{"cabP", "power", flag(false)}}},
        {"shutoff", "Water Shutoff", "kitchen", "", "Moen", "Flo Smart Shutoff",
         {{"valve", "active", n(1)}, {"flow", "inUse", n(0)}}},
        {"garage", "Garage Door", "garage", "", "Tailwind", "iQ3",
         {{"gd", "doorCurrent", n(1)}, {"gdT", "doorTarget", n(1)},
          {"gdO", "obstructed", flag(false)}}},
        {"window", "Bedroom Window", "bedroom", "", "Eve", "Door & Window",
         {{"win", "contact", n(0)}, {"winB", "battery", n(15)}}},
        {"bedtemp", "Bedroom Sensor", "bedroom", "", "Eve", "Room",
         {{"bedT", "currentTemperature", n(19.2)}, {"bedB", "battery", n(72)}}},
        {"sprink", "Sprinkler Zone 1", "yard", "", "Rain Bird", "ESP-TM2",
         {{"zoneA", "active", n(0)}, {"zoneU", "inUse", n(0)}}},
        {"patio", "Patio Light", "yard", "", "Lutron", "Caséta Dimmer",
         {{"patioP", "power", flag(false)}}},
    };
    // clang-format on
}

home::Snapshot wholeHome() {
    home::Snapshot home{.Version = 1, .Home = "Maple Street", .TemperatureUnit = "F"};
    home.Rooms = {{"entry", "Entry"},   {"living", "Living Room"}, {"kitchen", "Kitchen"},
                  {"garage", "Garage"}, {"bedroom", "Bedroom"},    {"yard", "Backyard"}};
    // The names are bound by position, so they have to follow the order of the fields in
    // accessory.
    for (const auto& [id, name, room, device, maker, model, controls] : accessories()) {
        home::Accessory accessory{id, name, room, true, device, maker, model};
        for (const auto& control : controls) {
            accessory.Controls.push_back({control.ID, control.Kind, "", control.Value});
        }
        home.Accessories.push_back(std::move(accessory));
    }
    return home;
}

struct event {
    // Counted back from now, so a larger number is an earlier event.
    minutes Ago;
    home::Change Change;
};

// Controls that go back and forth between two values.
void addSwitching(std::vector<event>& events) {
    // The ages in a row run from the oldest to the newest. An even number of them leaves the
    // control at its second value and an odd number at its first, so the lamp with three ends up
    // on.
    const struct {
        const char *Accessory, *Control;
        home::Value Values[2];
        std::vector<int> MinutesAgo;
    } rows[] = {
        {"door", "door", {number(1), number(0)}, {792, 790, 700, 698, 365, 363, 140, 138, 34, 33}},
        {"lock", "lock", {number(0), number(1)}, {793, 788, 701, 695, 366, 360, 141, 135}},
        {"cam",
         "camM",
         {flag(true), flag(false)},
         {794, 791, 543, 542, 367, 364, 142, 139, 35, 33}},
        {"garage", "gd", {number(0), number(1)}, {750, 745, 182, 178}},
        {"lamp", "lampP", {flag(true), flag(false)}, {1380, 1230, 250}},
        {"sprink", "zoneA", {number(1), number(0)}, {1020, 1005}},
        {"sprink", "zoneU", {number(1), number(0)}, {1020, 1005}},
        {"cab", "cabP", {flag(true), flag(false)}, {840, 770, 210, 160}},
        {"thermo", "now", {number(1), number(0)}, {1080, 990, 840, 780}},
        {"window", "win", {number(1), number(0)}, {1260, 1190, 107}},
        {"window", "winB", {number(15)}, {300}},
    };
    for (const auto& row : rows) {
        // The turn starts at 0 for each row, so the oldest event gets the first value. The front
        // door opens 792 minutes ago with 1 and closes 790 minutes ago with 0.
        for (size_t turn = 0; const int ago : row.MinutesAgo) {
            events.push_back({minutes(ago), {row.Accessory, row.Control, row.Values[turn++ % 2]}});
        }
    }
}

void addClimate(std::vector<event>& events, WallTime now) {
    // This makes 73 steps, the first 24 hours ago and the last at now.
    for (minutes ago = std::chrono::hours(24); ago >= minutes(0); ago -= minutes(20)) {
        const auto time = zone::Zone().At(now - ago);
        // A sine over 24 hours that crosses zero upwards at the given hour and peaks 6 hours
        // later. With 9 it is 1 at 15:00, which makes the thermostat's temperature 20.6 + 1.3 =
        // 21.9.
        const auto wave = [&](int risingAt) {
            return std::sin(2 * std::numbers::pi * (time.Hour + time.Minute / 60.0 - risingAt) /
                            24);
        };
        const auto tenths = [](double value) { return number(std::round(value * 10) / 10); };
        events.push_back({ago, {"thermo", "temp", tenths(20.6 + 1.3 * wave(9))}});
        // The minus makes the air driest when it is warmest, with 40 at 15:00 and 46 at 3:00.
        events.push_back({ago, {"thermo", "hum", number(std::round(43 - 3 * wave(9)))}});
        events.push_back({ago, {"bedtemp", "bedT", tenths(19.4 + 1.8 * wave(10))}});
    }
}

}  // namespace

Result<void> replayHome(home::State& home, const Sender& app, WallTime now) {
    std::vector<event> events;
    addSwitching(events);
    addClimate(events, now);
    // It names no control, because it concerns the whole accessory. No later event makes the light
    // reachable again.
    events.push_back({minutes(62), {.Accessory = "patio", .Reachable = false}});
    // The largest age comes first, which is the order of time. Events of the same minute stay in
    // the order in which they were added.
    std::ranges::stable_sort(events, std::greater(), &event::Ago);

    // Five minutes before the oldest event, so each change finds its accessory in place.
    home.Put(wholeHome(), app.ID, app.Name, {now - minutes(1445), {}});
    const auto secondUpload = now - minutes(40);
    bool uploaded = false;
    for (const auto& [ago, change] : events) {
        // True at the first event that is less than 40 minutes old, which is the camera's motion
        // 35 minutes ago. By then all changes up to the upload's time are applied, so the view
        // that is uploaded again includes them.
        if (!uploaded && now - ago > secondUpload) {
            home.Put(*home.View(secondUpload).Snap, app.ID, app.Name, {secondUpload, {}});
            uploaded = true;
        }
        // Each change goes in alone with its own time, and the first one that fails ends the
        // replay with its error.
        TRY(home.Apply({.Version = 1, .List = {change}}, app.ID, {now - ago, {}}));
    }
    return {};
}

}  // namespace tarnwel::ui::demo
