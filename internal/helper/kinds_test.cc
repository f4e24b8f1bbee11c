// Tests of the kinds beyond timers, alerts and date ranges, as the home app and the home see them.

#include <gtest/gtest.h>

#include "internal/helper/trial_test.h"
#include "platform/json/record.h"
#include "platform/json/value.h"
#include "tests/matter/fields.h"

namespace tarnwel::helper {
namespace {

// The members' values in one line: "role attribute type" without names, the others with them.
std::string summary(const json::Value& entry) {
    // Text and digits are simply joined, which works because a value has only one of them. A
    // setting with role "min", attribute 8, type "int" and min -1000000 becomes "min 8 int
    // min=-1000000", and a true flag such as readOnly becomes "readOnly=yes".
    std::string text;
    for (const auto& [name, value] : entry.Members()) {
        const bool named = name != "role" && name != "offset" && name != "characteristic" &&
                           name != "attribute" && name != "type";
        if (!text.empty()) text += ' ';
        if (named) text += name + '=';
        text += value.Text() + value.Digits();
        if (value.Truth()) text += "yes";
    }
    return text;
}

// The line break comes before each entry, so an empty list adds nothing and the next kind follows
// directly.
std::string summaries(const json::Value& entries) {
    std::string text;
    for (const auto& entry : entries.Items()) text += "\n  " + summary(entry);
    return text;
}

// Only numbers and the weather get accessories here. The other kinds appear with a count of 0,
// which shows that the manifest also describes kinds that aren't in use.
TEST(Kinds, AreDescribedToTheApp) {
    Trial home({.Numbers = 2, .Weather = 1});
    std::string text;
    for (const auto& entry : home.Own->Manifest()) {
        const auto kind = *json::Parse(entry);
        text += Format("\n{} {}+{} {}/{} {} \"{}\" \"{}\"", kind["kind"].Text(),
                       kind["endpoint"].Digits(), kind["step"].Digits(), kind["count"].Digits(),
                       kind["max"].Digits(), kind["flag"].Text(), kind["model"].Text(),
                       kind["label"].Text());
        text += summaries(kind["parts"]) + summaries(kind["settings"]);
        // Checked for each kind, including timers, alerts and date ranges, whose text isn't
        // compared below.
        EXPECT_LE(entry.size(), 1003U) << entry;  // has to fit into a message
    }
    // Starts at the numbers, since the kinds before them have tests elsewhere. If no kind began
    // with "number", find would return npos and substr would throw, so the test fails either way.
    // The order of the rest is that of `kinds::All`, and a changed attribute number, range or
    // endpoint shows up here as a difference.
    EXPECT_EQ(text.substr(text.find("\nnumber")), R"(
number 401+1 2/49 -numbers "Tarnwel Number" "Numbers"
  on 0 power
  level 0 brightness
  min 8 int min=-1000000 max=1000000
  max 9 int min=-1000000 max=1000000
  unit 10 string maxBytes=16
  value 11 int min=-1000000 max=1000000 readOnly=yes
mode 510+10 0/9 -modes "Tarnwel Mode" "Modes"
  state1 0 power
  state2 1 power
  state3 2 power
  state4 3 power
  state5 4 power
  state6 5 power
  state7 6 power
  state8 7 power
  names 12 string maxBytes=256
  current 13 uint max=8
counter 604+4 0/24 -counters "Tarnwel Counter" "Counters"
  count 0 power
  reached 1 contact active=open
  reset 2 power
  target 14 uint min=1 max=1000
  window 15 uint max=604800 unit=s
  count 19 uint max=65535 readOnly=yes
started 700+1 0/1 -started "Tarnwel Started" "Power back"
  started 0 button
hook 801+1 0/49 -hooks "Tarnwel Hook" "Web addresses"
  called 0 button
  token 20 token maxBytes=32
weather 900+3 1/1 -weather "Tarnwel Weather" "Weather"
  temperature 0 temperature
  rainSoon 1 contact active=open
  frostTonight 2 contact active=open
  latitude 21 int min=-900000 max=900000 unit=° scale=10000 manage=yes
  longitude 22 int min=-1800000 max=1800000 unit=° scale=10000 manage=yes
  rainHours 23 uint min=1 max=24 unit=h
  frost 24 int min=-1000 max=1000 unit=°C scale=100
  updated 25 uint max=4294967295 unit=unix readOnly=yes
compare 1001+1 0/49 -compares "Tarnwel Compare" "Comparisons"
  holds 0 contact active=open
  a 26 source maxBytes=200
  b 27 source maxBytes=200
  op 28 uint max=2
  offset 29 int min=-100000000 max=100000000 scale=100
  margin 30 uint max=100000000 scale=100
sensor 1102+2 0/49 -sensors "Tarnwel Sensor" "Made-up sensors"
  value 0 temperature
  yes 1 contact active=open
  sources 31 sources maxBytes=600
  function 32 uint max=8
  threshold 33 int min=-100000000 max=100000000 scale=100
  minutes 34 uint max=10080 unit=min
  reading 35 int min=-100000000 max=100000000 scale=100 readOnly=yes)");
}

// With one accessory of each kind, every line reads "endpoint < parent: device types". First
// endpoints hang below the bridge at 1 and carry 0x13 as their second type. Parts hang below their
// accessory's first endpoint and have one type.
TEST(Kinds, LieAtTheirEndpoints) {
    Trial home({.Numbers = 1,
                .Modes = 1,
                .Counters = 1,
                .Started = 1,
                .Hooks = 1,
                .Weather = 1,
                .Compares = 1,
                .Sensors = 1});
    EXPECT_EQ(home.Endpoints(),
              "1 < 0: 0xe\n"
              "401 < 1: 0x101 0x13\n"
              "510 < 1: 0x10a 0x13\n511 < 510: 0x10a\n512 < 510: 0x10a\n513 < 510: 0x10a\n"
              "514 < 510: 0x10a\n515 < 510: 0x10a\n516 < 510: 0x10a\n517 < 510: 0x10a\n"
              "604 < 1: 0x10a 0x13\n605 < 604: 0x15\n606 < 604: 0x10a\n"
              "700 < 1: 0xf 0x13\n"
              "801 < 1: 0xf 0x13\n"
              "900 < 1: 0x302 0x13\n901 < 900: 0x15\n902 < 900: 0x15\n"
              "1001 < 1: 0x15 0x13\n"
              "1102 < 1: 0x302 0x13\n1103 < 1102: 0x15\n");
    // One number, the eight states of the mode, and the counter's "count" and "reset" plugs: 1 + 8
    // + 2 = 11. Buttons, contacts and temperature sensors don't count.
    EXPECT_EQ(home.Grouped.size(), 11U);  // everything that can be switched
}

// A power cut after the answer must not undo it.
TEST(Kinds, AnswerControllersWhenTheChangeIsSaved) {
    // The timer starts with a saved 5 seconds, so writing 60 is a real change.
    Trial home({.Timers = 1, .Numbers = 1}, {.Timers = {{1, {.Seconds = 5}}}});
    for (const auto& change : std::vector<std::function<void()>>{
             [&] { home.Write(102, 0, matter::Uint(60)); },
             [&] { home.Switch(102, true); },
             [&] { home.Dim(401, 100); },
         }) {
        // Cleared before each change, so that the flag left by the previous one can't satisfy the
        // check.
        home.AwaitsDisk = false;
        change();
        EXPECT_TRUE(home.AwaitsDisk);
    }
}

TEST(Kinds, WhatAControllerTurnedOnForAWhileGoesOffAlsoAfterARestart) {
    const Counts counts{.Numbers = 1, .Modes = 1};
    // Builds a second home from what the first one saved, at the first one's wall time. Only the
    // saved state links the two, so a time that was merely kept in memory would be lost here.
    const auto restarted = [&](const Trial& before) {
        const auto saved = json::Decode<State>(before.Saved);
        return std::make_unique<Trial>(counts, *saved, nullptr, before.Clock.Now().Wall);
    };
    // Endpoint 401 is the light of number 1. Endpoint 512 is 510 + 2, so state 3 of mode 1.
    for (const uint16_t endpoint : {401, 512}) {
        Trial home(counts);
        // The second command arrives while the endpoint is already on, and its longer time has to
        // replace the first. The command takes tenths of a second, so 60 seconds are sent as 600.
        for (const int seconds : {30, 60}) {
            home.Invoke(endpoint, onOffCluster, 0x42, matter::With(0, seconds * 10, 0));
        }
        // 20 of the 60 seconds pass before the restart, which leaves 40. The endpoint must
        // therefore still be on after 39 more seconds and go off with the next one. Had the 30
        // seconds been kept, it would be off after 10.
        home.Clock.Advance(20s);
        const auto later = restarted(home);
        later->Clock.Advance(39s);
        EXPECT_TRUE(later->IsOn(endpoint));
        later->Clock.Advance(1s);
        EXPECT_FALSE(later->IsOn(endpoint));

        // Now it is turned on without a time. If the off time of the earlier command were still in
        // the saved state, the next restart would apply it, and the endpoint wouldn't stay on for
        // the hour.
        later->Switch(endpoint, true);
        const auto last = restarted(*later);
        last->Clock.Advance(1h);
        EXPECT_TRUE(last->IsOn(endpoint)) << "the time was another one's";
    }
}

}  // namespace
}  // namespace tarnwel::helper
