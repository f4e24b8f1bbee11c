/*
 * Puts a control's raw value into words, with a tone, an icon and sometimes a meter, and tells how
 * its history is drawn. Describe and GraphOf both look the kind up in one table. For a kind found
 * there, read picks the text from States or calls the row's Read function, and an empty text hides
 * the control. A kind that isn't in the table is still shown, with a label made from its name.
 * Scale pairs a conversion with its unit, so that texts and line graphs write numbers alike.
 */
#include "internal/ui/homeview/controls.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "base/text.h"
#include "internal/ui/chart/chart.h"

namespace tarnwel::ui::homeview {
namespace {

using enum look::Tone;

// Adding 0 turns -0 into 0.
double toWhole(double value) { return std::round(value) + 0.0; }
// Values from 1e15 on, and NaN, are returned as they are. Otherwise -2.25 becomes -22.5, then -23,
// then -2.3, and -0.04 ends as 0 without a minus sign.
double toTenths(double value) { return std::fabs(value) < 1e15 ? toWhole(value * 10) / 10 : value; }

struct reading {
    std::string Text;  // "": nothing is shown
    look::Tone Tone = Plain;
};

// The unit is ignored here, but the parameter has to stay: kind::Read needs one signature for all
// its functions.
reading percent(double value, std::string_view) { return {ShortestNumber(toWhole(value)) + "%"}; }
reading lux(double value, std::string_view) { return {ShortestNumber(toWhole(value)) + " lx"}; }

// The tone goes by the unrounded value: 19.6 is written "20%" and still warns.
reading battery(double value, std::string_view unit) {
    return {percent(value, unit).Text, value < LowBattery ? Warn : Plain};
}

// Only what rounds to 1 is on, so 7 is "Off".
reading power(double value, std::string_view) {
    return toWhole(value) == 1 ? reading{"On", Ok} : reading{"Off", Off};
}

reading position(double value, std::string_view unit) {
    if (toWhole(value) < 1) return {"Closed", Off};
    return {toWhole(value) > 99 ? "Open" : percent(value, unit).Text + " open", Warn};
}

// The value comes in as Celsius whatever the unit is; the unit only picks the scale. With "F",
// 21.46 becomes 70.628 and is written "70.6 °F".
reading temperature(double celsius, std::string_view unit) {
    const auto scale = Scale::Degrees(unit);
    return {scale.Text(scale.Convert(celsius))};
}

// Rounds as read does, so that a graph and the control's text agree on the state: isOneOf<0, 2> is
// true for 2.4, which read also takes as state 2.
template <int... States>
bool isOneOf(double value) {
    return ((toWhole(value) == States) || ...);
}
// Not rounded, so a position of 0.4 counts as on.
bool isAboveZero(double value) { return value > 0; }

constexpr Graph spans(std::string_view word, bool (*isOn)(double) = isOneOf<1>) {
    return {Graph::Type::Spans, isOn, word};
}
// The final true sets Alarm, the one difference from spans with its default test.
constexpr Graph alarm(std::string_view word) {
    return {Graph::Type::Spans, isOneOf<1>, word, true};
}
// IsOn stays null here, so code that calls it must look at the graph's type first.
constexpr Graph line{Graph::Type::Line};

struct state {
    std::string_view Text;
    look::Tone Tone = Plain;
};

// A kind of control. Its value is an index into States, or the function Read turns it into text.
struct kind {
    std::string_view Name;
    std::string_view Label;
    std::string_view Icon;
    // The rounded value is the index. Entries left out have an empty text, which hides the
    // control, as does a {} put in on purpose: "obstructed" is shown at 1 but not at 0.
    std::array<state, 6> States{};
    // Goes before States when set.
    reading (*Read)(double value, std::string_view unit) = nullptr;
    homeview::Graph Graph{};
    // Describe then passes the number on as a bar, clamped to 0 to 100.
    bool Meter = false;
};

// clang-format off
constexpr kind kinds[] = {
    {.Name = "leak", .Label = "Leak", .Icon = "droplet",
     .States = {{{"Dry", Off}, {"Leak", Bad}}}, .Graph = alarm("Leak")},
    {.Name = "smoke", .Label = "Smoke", .Icon = "alarm-smoke",
     .States = {{{"No smoke", Off}, {"Smoke", Bad}}}, .Graph = alarm("Smoke")},
    {.Name = "carbonMonoxide", .Label = "Carbon monoxide", .Icon = "alarm-smoke",
     .States = {{{"Normal", Off}, {"Detected", Bad}}}, .Graph = alarm("Carbon monoxide")},
    {.Name = "motion", .Label = "Motion", .Icon = "radar",
     .States = {{{"No motion", Off}, {"Motion", Warn}}}, .Graph = spans("Motion")},
    {.Name = "occupancy", .Label = "Occupancy", .Icon = "person-standing",
     .States = {{{"Empty", Off}, {"Occupied", Warn}}}, .Graph = spans("Occupied")},
    {.Name = "contact", .Label = "Contact", .Icon = "door-closed",
     .States = {{{"Closed", Off}, {"Open", Warn}}}, .Graph = spans("Open")},
    {.Name = "doorCurrent", .Label = "Door", .Icon = "warehouse",
     .States = {{{"Open", Warn}, {"Closed", Off}, {"Opening", Warn}, {"Closing", Warn},
                 {"Stopped", Bad}}},
     .Graph = spans("Open", isOneOf<0, 2, 3, 4>)},
    {.Name = "obstructed", .Label = "Obstructed", .Icon = "warehouse",
     .States = {{{}, {"Obstructed", Bad}}}},
    {.Name = "positionCurrent", .Label = "Position", .Icon = "blinds",
     .Read = position, .Graph = spans("Open", isAboveZero), .Meter = true},
    {.Name = "lockCurrent", .Label = "Lock", .Icon = "lock",
     .States = {{{"Unlocked", Warn}, {"Locked", Ok}, {"Jammed", Bad}, {"Unknown"}}},
     .Graph = spans("Unlocked", isOneOf<0, 2>)},
    {.Name = "securityCurrent", .Label = "Security", .Icon = "shield",
     .States = {{{"Home", Ok}, {"Away", Ok}, {"Night", Ok}, {"Off", Off}, {"Triggered", Bad}}}},

    {.Name = "power", .Label = "Power", .Icon = "power", .Read = power, .Graph = spans("On")},
    {.Name = "active", .Label = "Active", .Icon = "power",
     .States = {{{"Off", Off}, {"On", Ok}}}, .Graph = spans("On")},
    {.Name = "inUse", .Label = "In use", .Icon = "power",
     .States = {{{"Not running"}, {"Running", Ok}}}, .Graph = spans("Running")},
    {.Name = "brightness", .Label = "Brightness", .Icon = "lightbulb",
     .Read = percent, .Meter = true},
    {.Name = "fanSpeed", .Label = "Fan speed", .Icon = "fan", .Read = percent, .Meter = true},
    {.Name = "battery", .Label = "Battery", .Icon = "battery", .Read = battery, .Meter = true},

    {.Name = "currentTemperature", .Label = "Temperature", .Icon = "thermometer",
     .Read = temperature, .Graph = line},
    {.Name = "targetTemperature", .Label = "Set to", .Icon = "thermometer", .Read = temperature},
    {.Name = "heatingCoolingCurrent", .Label = "Now", .Icon = "thermometer",
     .States = {{{"Idle"}, {"Heating", Warn}, {"Cooling", Warn}}}},
    {.Name = "heatingCoolingTarget", .Label = "Mode", .Icon = "thermometer",
     .States = {{{"Off", Off}, {"Heat"}, {"Cool"}, {"Auto"}}}},
    {.Name = "humidity", .Label = "Humidity", .Icon = "droplets",
     .Read = percent, .Graph = line, .Meter = true},
    {.Name = "airQuality", .Label = "Air quality", .Icon = "wind",
     .States = {{{}, {"Excellent", Ok}, {"Good", Ok}, {"Fair"}, {"Inferior", Warn},
                 {"Poor", Bad}}}},
    {.Name = "lightLevel", .Label = "Light", .Icon = "sun", .Read = lux},

    // Never shown.
    {"button"}, {"hue"}, {"saturation"}, {"colorTemperature"}, {"colourDrift"},
    {"doorTarget"}, {"lockTarget"}, {"positionTarget"}, {"securityTarget"},
};
// clang-format on

const kind* findKind(std::string_view name) {
    // Null means an unknown kind, which Describe shows under a made-up label. That is why the
    // kinds that are never shown need rows too: with a name alone they have no texts, so read
    // returns nothing for them.
    const auto* found = std::ranges::find(kinds, name, &kind::Name);
    return found == std::end(kinds) ? nullptr : found;
}

reading read(const kind& kind, double value, std::string_view unit) {
    if (kind.Read != nullptr) return kind.Read(value, unit);
    const double number = toWhole(value);
    // Must come before the cast, since converting a negative or huge double to size_t is
    // undefined. The negated form also catches NaN.
    if (!(number >= 0 && number < static_cast<double>(kind.States.size()))) return {};
    const auto& [text, tone] = kind.States[static_cast<size_t>(number)];
    return {std::string(text), tone};
}

// "filterLife" becomes "Filter life".
std::string words(std::string_view kind) {
    // For an empty kind the text is empty as well, so the loop starts at 0 and not past the end.
    std::string text = UpperCase(kind.substr(0, 1));
    for (const char c : kind.substr(text.size())) {
        text += c >= 'A' && c <= 'Z' ? " " + LowerCase({&c, 1}) : std::string(1, c);
    }
    return text;
}

// Takes the first that is set of Bool, Num and Text. Numbers get no unit, since nothing is known
// about the kind.
std::string plainText(const home::Value& value) {
    if (value.Bool) return *value.Bool ? "Yes" : "No";
    return value.Num ? ShortestNumber(*value.Num) : value.Text.value_or("");
}

}  // namespace

std::optional<Shown> Describe(const home::Control& control, std::string_view unit) {
    if (control.Value.IsNull()) return {};
    Shown shown;
    if (const auto* kind = findKind(control.Kind)) {
        const auto number = control.Value.Number();
        // A known kind whose value can't be read as a number, such as the text "open" for a
        // contact, gets an empty reading and is hidden.
        auto [text, tone] = number ? read(*kind, *number, unit) : reading();
        if (text.empty()) return {};
        shown = {std::string(kind->Label), std::move(text), tone, {}, kind->Icon};
        // A text that isn't empty means there was a number, so it can be dereferenced. It isn't
        // rounded, and only the bar is clamped: a battery at 120 reads "120%" with a bar of 100.
        if (kind->Meter) shown.Meter = std::clamp(*number, 0.0, 100.0);
    } else {
        shown = {words(control.Kind), plainText(control.Value)};
    }
    // The control's own name goes before the label from the table or from words.
    if (!control.Name.empty()) shown.Label = control.Name;
    return shown;
}

Graph GraphOf(std::string_view name) {
    const auto* kind = findKind(name);
    return kind != nullptr ? kind->Graph : Graph();
}

Scale Scale::Degrees(std::string_view unit) {
    if (unit != "F") return {toTenths, " °C"};
    // Rounding comes after the conversion: 20.44 °C is 68.792 and gives 68.8, while rounding to
    // 20.4 first would give 68.7. The lambda captures nothing, which lets it become a plain
    // function pointer.
    return {[](double celsius) { return toTenths(celsius * 9 / 5 + 32); }, " °F"};
}

Scale Scale::Percent() {
    return {[](double value) { return value; }, "%"};
}

// Expects a number that has been through Convert. A raw one would get the unit without the
// conversion.
std::string Scale::Text(double converted) const { return Tenths(converted).append(Unit); }

std::string Tenths(double value) { return chart::Num(toTenths(value)); }

}  // namespace tarnwel::ui::homeview
