/*
 * Checks the wording of controls and of the home's first tile with two tables of cases. Each case
 * flattens a result into one string, so a row covers label, text, tone and number at once. The
 * first test calls Describe directly; the second builds a whole home and goes through TilesOf.
 */
#include "internal/ui/homeview/controls.h"

#include <gtest/gtest.h>

#include "base/text.h"
#include "internal/ui/homeview/view.h"

namespace tarnwel::ui::homeview {
namespace {

// Sets Num alone, while {true} and {false} in the cases set Bool and {} leaves the value null.
home::Value number(double value) { return {.Num = value}; }

TEST(Controls, AreDescribedInWords) {
    // The wanted string is label, text, tone and meter. A plain tone adds nothing, which leaves a
    // space at the end, as in "Lock: Unknown ". Several rows sit on either side of a limit: 0.4
    // and 0.5 round to different door states, and 5 is the last index of States while 6 is past
    // it.
    const struct {
        const char* kind;
        home::Value value;
        const char* want;
        const char* unit = "";
    } cases[] = {
        {"contact", {true}, "Contact: Open warn"},
        {"contact", {.Text = "open"}, "not shown"},
        {"doorCurrent", number(0.4), "Door: Open warn"},
        {"doorCurrent", number(0.5), "Door: Closed off"},
        {"lockCurrent", number(3), "Lock: Unknown "},
        {"lockCurrent", number(-1), "not shown"},
        {"lockCurrent", number(1e300), "not shown"},
        {"airQuality", number(0), "not shown"},
        {"airQuality", number(5), "Air quality: Poor bad"},
        {"airQuality", number(6), "not shown"},
        {"obstructed", {false}, "not shown"},
        {"power", number(7), "Power: Off off"},
        {"positionCurrent", number(0.4), "Position: Closed off 0.4"},
        {"positionCurrent", number(42.4), "Position: 42% open warn 42.4"},
        {"positionCurrent", number(99.6), "Position: Open warn 99.6"},
        {"battery", number(19.6), "Battery: 20% warn 19.6"},
        {"battery", number(120), "Battery: 120%  100"},
        {"lightLevel", number(12.5), "Light: 13 lx "},
        {"currentTemperature", number(21.46), "Temperature: 70.6 °F ", "F"},
        {"currentTemperature", number(-2.25), "Temperature: -2.3 °C "},
        {"currentTemperature", number(-0.04), "Temperature: 0 °C "},
        {"lockTarget", number(1), "not shown"},
        {"filterLife", number(80), "Filter life: 80 "},
        {"filterLife", {false}, "Filter life: No "},
        {"", {.Text = "text"}, ": text "},
        {"filterLife", {}, "not shown"},
    };
    for (const auto& c : cases) {
        const auto shown = Describe({.Kind = c.kind, .Value = c.value}, c.unit);
        const auto text =
            !shown ? "not shown"
                   : Format("{}: {} {}{}", shown->Label, shown->Text, ClassOf(shown->Tone),
                            shown->Meter ? Format(" {}", *shown->Meter) : "");
        // EXPECT lets the loop go on after a mismatch, so one run reports all the rows that fail.
        EXPECT_EQ(text, c.want);
    }
}

TEST(Tiles, SumUpTheHome) {
    using controls = std::vector<std::pair<const char*, double>>;
    const struct {
        controls of;  // the accessories A, B, C…
        const char* want;
    } cases[] = {
        {{{"lockCurrent", 1}, {"lockCurrent", 2}, {"lockCurrent", 0}},
         "Locks: 1 of 3 locked, 1 jammed, bad, 33"},
        {{{"lockCurrent", 1}, {"lockCurrent", 3}}, "Locks: 1 of 2 locked, , warn, 50"},
        {{{"contact", 0}, {"doorCurrent", 1}}, "Doors and windows: All closed, 2 to watch, ok, -1"},
        {{{"contact", 1}, {"doorCurrent", 9}, {"positionCurrent", 0}, {"positionCurrent", 0.4}},
         "Doors and windows: 3 open, A, B, D, warn, -1"},
        {{{"contact", 1}, {"leak", 1}, {"smoke", 0}, {"carbonMonoxide", 1}},
         "Alarm: B, D, a leak, smoke or carbon monoxide sensor is on, bad, -1"},
        {{{"power", 1}, {"power", 1}, {"power", 0}}, "Lights and switches: 2 on, of 3, , 66"},
        {{{"currentTemperature", 20.44}, {"currentTemperature", 21}},
         "Temperature: 69.3 °F, average of 2, 68.8\u2060–\u206069.8, , -1"},
        {{{"battery", 50}, {"battery", 19.6}, {"battery", 19.6}},
         "Lowest battery: 20%, B, warn, 20"},
        {{{"leak", 0}}, "Responding: All, 1 accessory, ok, -1"},
        {{}, "Responding: All, 0 accessories, ok, -1"},
    };
    for (const auto& c : cases) {
        home::Snapshot home{.TemperatureUnit = "F"};
        // Starts again for each case, so the letters in a wanted string give the position in its
        // list: "A, B, D" leaves out the third accessory.
        char name = 'A';
        for (const auto& [kind, value] : c.of) {
            home.Accessories.push_back(
                {.Name = {name++}, .Controls = {{"", kind, "", number(value)}}});
        }
        // Only the first tile is compared, so the cases also depend on the order of the tiles.
        // With at, an empty list throws and fails the test.
        const auto first = TilesOf(home).at(0);
        EXPECT_EQ(Format("{}: {}, {}, {}, {}", first.Label, first.Value, first.Sub,
                         ClassOf(first.Tone), first.Ring.value_or(-1)),
                  c.want);
    }
}

}  // namespace
}  // namespace tarnwel::ui::homeview
