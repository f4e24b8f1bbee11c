/*
 * Condenses a snapshot of the home into a few tiles. The makers collect the readings they need
 * through readingsOf, sum them up as a value, a second line and a tone, and may return nothing.
 * TilesOf calls them in a fixed order and keeps the tiles that were made. Nothing is kept between
 * calls.
 */
#include "internal/ui/homeview/tiles.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "base/join.h"
#include "base/plural.h"
#include "base/text.h"
#include "internal/ui/look/words.h"

namespace tarnwel::ui::homeview {
namespace {

struct reading {
    std::string Accessory;  // its name
    std::string_view Kind;
    double Number;

    // Rounds first, so a state that arrives as 0.9 still counts as 1.
    bool Is(int state) const { return std::round(Number) == state; }
};
using readings = std::vector<reading>;

// The readings of all controls of these kinds that have a number, in the home's order.
readings readingsOf(const home::Snapshot& home, std::initializer_list<std::string_view> kinds) {
    readings found;
    for (const auto& accessory : home.Accessories) {
        for (const auto& control : accessory.Controls) {
            const auto number = control.Value.Number();
            // A control without a number is missing from the totals too: a lock in an unknown
            // state is not one of the 3 in "2 of 3 locked".
            if (!number || std::ranges::find(kinds, control.Kind) == kinds.end()) continue;
            found.push_back({accessory.Label(), control.Kind, *number});
        }
    }
    return found;
}

int64_t countOf(const readings& all, int state) {
    return std::ranges::count_if(all, [&](const reading& one) { return one.Is(state); });
}

// There is one reading per control, so an accessory with two matching controls is named twice.
std::string namesOf(const readings& all) {
    return JoinTexts(all, ", ", [](const reading& one) { return one.Accessory; });
}

std::optional<Tile> alarms(const home::Snapshot& home) {
    auto on = readingsOf(home, {"leak", "smoke", "carbonMonoxide"});
    // Only 1 raises the alarm. A home without such sensors and one where all are quiet both get no
    // tile.
    std::erase_if(on, [](const reading& sensor) { return !sensor.Is(1); });
    if (on.empty()) return {};
    return Tile{.Label = "Alarm",
                .Value = namesOf(on),
                .Sub = "a leak, smoke or carbon monoxide sensor is on",
                .Tone = Tone::Bad,
                .Icon = "siren"};
}

std::optional<Tile> doors(const home::Snapshot& home) {
    constexpr auto label = "Doors and windows";
    auto open = readingsOf(home, {"contact", "doorCurrent", "positionCurrent"});
    // Taken before the closed ones are erased, as "to watch" counts them all.
    const size_t watched = open.size();
    if (watched == 0) return {};
    std::erase_if(open, [](const reading& door) {
        // For doorCurrent, 1 means closed and any other state counts as open. The other kinds use
        // the graph's own test, so that tile and graph agree.
        return door.Kind == "doorCurrent" ? door.Is(1) : !GraphOf(door.Kind).IsOn(door.Number);
    });
    if (open.empty()) {
        return Tile{label,    "All closed", Format("{} to watch", watched),
                    Tone::Ok, {},           "door-closed"};
    }
    return Tile{label, Format("{} open", open.size()), namesOf(open), Tone::Warn, {}, "door-open"};
}

std::optional<Tile> locks(const home::Snapshot& home) {
    const auto all = readingsOf(home, {"lockCurrent"});
    if (all.empty()) return {};
    const auto locked = countOf(all, 1);
    Tile tile{.Label = "Locks",
              .Value = Format("{} of {} locked", locked, all.size()),
              .Tone = locked < std::ssize(all) ? Tone::Warn : Tone::Ok,
              .Ring = look::Percent(locked, std::ssize(all))};
    // Must follow the tone chosen above, which it overrides. Locks at 1, 1 and 2 give "2 of 3
    // locked" and "1 jammed" in the bad tone.
    if (const auto jammed = countOf(all, 2); jammed > 0) {
        tile.Sub = Format("{} jammed", jammed);
        tile.Tone = Tone::Bad;
    }
    return tile;
}

std::optional<Tile> switches(const home::Snapshot& home) {
    const auto all = readingsOf(home, {"power"});
    if (all.empty()) return {};
    const auto on = countOf(all, 1);
    return Tile{.Label = "Lights and switches",
                .Value = Format("{} on", on),
                .Sub = Format("of {}", all.size()),
                .Ring = look::Percent(on, std::ssize(all))};
}

std::optional<Tile> temperature(const home::Snapshot& home) {
    const auto scale = Scale::Degrees(home.TemperatureUnit);
    std::vector<double> all;
    for (const auto& one : readingsOf(home, {"currentTemperature"})) {
        // Converted before anything is summed, so the mean, the lowest and the highest share the
        // home's unit.
        all.push_back(scale.Convert(one.Number));
    }
    // Also keeps the division below from a count of zero.
    if (all.empty()) return {};
    const double mean =
        std::accumulate(all.begin(), all.end(), 0.0) / static_cast<double>(all.size());
    Tile tile{.Label = "Temperature", .Value = scale.Text(mean), .Icon = "thermometer"};
    // With a single thermometer the average is the reading itself, and a range would add nothing.
    if (all.size() > 1) {
        const auto [low, high] = std::ranges::minmax(all);
        // Word joiners keep the line from breaking at the dash.
        tile.Sub =
            Format("average of {}, {}\u2060–\u2060{}", all.size(), Tenths(low), Tenths(high));
    }
    return tile;
}

std::optional<Tile> lowestBattery(const home::Snapshot& home) {
    const auto all = readingsOf(home, {"battery"});
    const auto lowest = std::ranges::min_element(all, {}, &reading::Number);
    // The end is returned only for an empty list. Among equal readings the first in the home's
    // order wins.
    if (lowest == all.end()) return {};
    // Clamped and rounded for the text and the ring only. The tone compares the raw reading, so
    // 19.6 is shown as 20% but judged as 19.6.
    const auto percent = static_cast<int>(std::lround(std::clamp(lowest->Number, 0.0, 100.0)));
    return Tile{.Label = "Lowest battery",
                .Value = Format("{}%", percent),
                .Sub = lowest->Accessory,
                .Tone = lowest->Number < LowBattery ? Tone::Warn : Tone::Plain,
                .Ring = percent};
}

std::optional<Tile> responding(const home::Snapshot& home) {
    // Reachable may be unset. Only a definite false counts as silent, so an accessory in an
    // unknown state passes as responding.
    const auto silent =
        std::ranges::count(home.Accessories, std::optional(false), &home::Accessory::Reachable);
    return Tile{.Label = "Responding",
                .Value = silent == 0 ? "All" : Format("{} not", silent),
                .Sub = Plural(home.Accessories.size(), "accessory", "accessories"),
                .Tone = silent == 0 ? Tone::Ok : Tone::Bad,
                .Icon = "wifi"};
}

}  // namespace

std::vector<Tile> TilesOf(const home::Snapshot& home) {
    std::vector<Tile> tiles;
    // The order of this list is the order of the result. The last maker always returns a tile, so
    // the result is never empty.
    for (const auto make :
         {alarms, doors, locks, switches, temperature, lowestBattery, responding}) {
        if (auto tile = make(home)) tiles.push_back(*std::move(tile));
    }
    return tiles;
}

}  // namespace tarnwel::ui::homeview
