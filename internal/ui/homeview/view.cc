/*
 * Turns a home and its recorded history into the contents of tiles, rooms, accessory cards and the
 * overview of the day. The tiles and rooms need only the snapshot. Cards and the overview also
 * look up each control's track in the view and draw its points within a window of time. Those
 * windows come from Windows, which decides when a graph moves on and shares one window among
 * graphs that end at the same time. The rooms point into the snapshot, so it must outlive them.
 */
#include "internal/ui/homeview/view.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <map>
#include <numeric>

#include "base/join.h"
#include "base/plural.h"
#include "base/text.h"
#include "internal/ui/look/words.h"

namespace tarnwel::ui::homeview {
namespace {

// One number of one control. Kind is a view and not a copy, so readings are for use within a call
// and not for keeping.
struct reading {
    std::string Accessory;  // its name
    std::string_view Kind;
    double Number;

    // States are compared as whole numbers: 0.9 counts as 1, and 1.5 as 2.
    bool Is(int state) const { return std::round(Number) == state; }
};
using readings = std::vector<reading>;

// The readings of all controls of these kinds that have a number, in the home's order.
readings readingsOf(const home::Snapshot& home, std::initializer_list<std::string_view> kinds) {
    readings found;
    for (const auto& accessory : home.Accessories) {
        for (const auto& control : accessory.Controls) {
            const auto number = control.Value.Number();
            // Controls that have no number vanish here, from the lists as well as from the totals
            // made of them.
            if (!number || std::ranges::find(kinds, control.Kind) == kinds.end()) continue;
            found.push_back({accessory.Label(), control.Kind, *number});
        }
    }
    return found;
}

int64_t countOf(const readings& all, int state) {
    return std::ranges::count_if(all, [&](const reading& one) { return one.Is(state); });
}

std::string namesOf(const readings& all) {
    return JoinTexts(all, ", ", [](const reading& one) { return one.Accessory; });
}

std::optional<Tile> alarms(const home::Snapshot& home) {
    auto on = readingsOf(home, {"leak", "smoke", "carbonMonoxide"});
    // Any state but 1 is dropped, so a quiet sensor and a missing one look the same: no tile.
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
    // The count must come before erase_if, which leaves only the open ones.
    const size_t watched = open.size();
    if (watched == 0) return {};
    std::erase_if(open, [](const reading& door) {
        // doorCurrent is closed at 1 and open at every other state. For the other kinds, open is
        // whatever their graph draws as on.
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
    // Past this line the total is at least 1, so the ring has something to be a share of.
    if (all.empty()) return {};
    const auto locked = countOf(all, 1);
    Tile tile{.Label = "Locks",
              .Value = Format("{} of {} locked", locked, all.size()),
              .Tone = locked < std::ssize(all) ? Tone::Warn : Tone::Ok,
              .Ring = look::Percent(locked, std::ssize(all))};
    // A jam outranks the tone set above, so this has to come last. Jammed locks are not among the
    // locked ones either.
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
        // The readings are brought into the home's unit first, so that everything below is
        // computed in that unit.
        all.push_back(scale.Convert(one.Number));
    }
    if (all.empty()) return {};
    // The 0.0 makes the sum a double. A plain 0 would cut off the fraction at each step.
    const double mean =
        std::accumulate(all.begin(), all.end(), 0.0) / static_cast<double>(all.size());
    Tile tile{.Label = "Temperature", .Value = scale.Text(mean), .Icon = "thermometer"};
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
    // Reached only without readings; equal lowest ones resolve to the first.
    if (lowest == all.end()) return {};
    // A reading of 104 gives 100 and one of -3 gives 0, which keeps the ring within its range. The
    // tone is judged by the unclamped number.
    const auto percent = static_cast<int>(std::lround(std::clamp(lowest->Number, 0.0, 100.0)));
    return Tile{.Label = "Lowest battery",
                .Value = Format("{}%", percent),
                .Sub = lowest->Accessory,
                .Tone = lowest->Number < LowBattery ? Tone::Warn : Tone::Plain,
                .Ring = percent};
}

std::optional<Tile> responding(const home::Snapshot& home) {
    // Compares with a definite false, so an unset Reachable is not counted as silent.
    const auto silent =
        std::ranges::count(home.Accessories, std::optional(false), &home::Accessory::Reachable);
    return Tile{.Label = "Responding",
                .Value = silent == 0 ? "All" : Format("{} not", silent),
                .Sub = Plural(home.Accessories.size(), "accessory", "accessories"),
                .Tone = silent == 0 ? Tone::Ok : Tone::Bad,
                .Icon = "wifi"};
}

constexpr std::string_view thermometer = "currentTemperature";
constexpr std::string_view seriesClasses[] = {"s0", "s1", "s2", "s3", "s4"};
// A single measured point does not make a line, in a card or in the overview.
constexpr size_t minLinePoints = 2;

// The target temperatures of a thermostat; none for other accessories.
Points targetOf(const home::Accessory& accessory, const home::View& view) {
    Points target;
    for (const auto& control : accessory.Controls) {
        if (control.Kind != "targetTemperature") continue;
        target = view.TrackOf(accessory, control).History.Points();
    }
    return target;
}

// Makes the graph that suits the control's kind: bars for what goes on and off, a line for what is
// measured. Returns nothing for a control that was never on in the window, for a line with too few
// points, and for kinds with neither graph.
std::optional<Figure> figureOf(const home::Accessory& accessory, const home::Control& control,
                               const std::string& label, const home::View& view,
                               const Window& window) {
    const auto points = view.TrackOf(accessory, control).History.Points();
    const auto graph = GraphOf(control.Kind);
    const auto over = " over " + window.Name;
    if (graph.Is == Graph::Type::Spans) {
        auto spans = SpansOf(graph, points, window);
        if (!spans) return {};
        // A control without a name of its own is described by the graph's word alone, as in "Open
        // over the day". A named one puts its label first, to tell it from its neighbours.
        const auto what =
            control.Name.empty() ? std::string(graph.Word) : label + ": " + LowerCase(graph.Word);
        return Figure{what + over, *std::move(spans)};
    }
    if (graph.Is != Graph::Type::Line || points.size() < minLinePoints) return {};
    std::vector<LineInput> inputs = {{label, seriesClasses[0], points}};
    // Every line that is not a thermometer's is drawn in percent. A kind measured in another unit
    // needs its own branch here.
    if (control.Kind != thermometer) {
        return Figure{label + over, LineOf(inputs, Scale::Percent(), window)};
    }
    // LineOf needs at least one point per input. One is enough for a target, which is drawn in
    // steps.
    if (const auto target = targetOf(accessory, view); !target.empty()) {
        inputs.push_back({"Set to", Target, target});
    }
    return Figure{label + over, LineOf(inputs, Scale::Degrees(view.Snap->TemperatureUnit), window)};
}

std::string roomOf(const home::Accessory& accessory, const home::Snapshot& home) {
    const auto room = std::ranges::find(home.Rooms, accessory.Room, &home::Room::ID);
    return room == home.Rooms.end() ? "" : room->Name;
}

}  // namespace

std::vector<Tile> TilesOf(const home::Snapshot& home) {
    std::vector<Tile> tiles;
    // Tiles appear in the order of this list. The makers must share one signature, or the type of
    // the list cannot be deduced.
    for (const auto make :
         {alarms, doors, locks, switches, temperature, lowestBattery, responding}) {
        if (auto tile = make(home)) tiles.push_back(*std::move(tile));
    }
    return tiles;
}

Accessory AccessoryOf(const home::Accessory& accessory, const home::View& view,
                      const Window& window) {
    // The trim removes the space that is left over when the maker or the model is empty.
    Accessory card{std::string(Trim(accessory.Manufacturer + " " + accessory.Model))};
    if (const auto since = view.ReachChanged.find(accessory.ID); since != view.ReachChanged.end()) {
        card.ReachSince = since->second;
    }
    for (const auto& control : accessory.Controls) {
        auto shown = Describe(control, view.Snap->TemperatureUnit);
        // A control that Describe has no words for gets neither a state nor a figure.
        if (!shown) continue;
        // Must come before the state is added, which moves `shown` away while its label is still
        // needed here. Not every state has a figure, so the two lists do not match by index.
        if (auto figure = figureOf(accessory, control, shown->Label, view, window)) {
            card.Figures.push_back(*std::move(figure));
        }
        card.States.push_back({*std::move(shown), view.TrackOf(accessory, control).Changed});
    }
    return card;
}

std::vector<Room> RoomsOf(const home::Snapshot& home) {
    std::vector<Room> rooms;
    std::map<std::string_view, size_t> places;
    for (const auto& room : home.Rooms) {
        // The size before the push is the index that the room is about to get. If an ID comes
        // twice, the first room keeps it, and the second stays empty and is removed below.
        places.emplace(room.ID, rooms.size());
        rooms.push_back({room.ID, room.Name});
    }
    // Added after all others, so that rooms.back() is the place for accessories whose room is not
    // in the home.
    rooms.push_back({"", "No room"});
    for (const auto& accessory : home.Accessories) {
        const auto place = places.find(accessory.Room);
        (place == places.end() ? rooms.back() : rooms[place->second])
            .Accessories.push_back(&accessory);
    }
    // Has to wait until the accessories are placed, as erasing shifts the indexes in `places`.
    std::erase_if(rooms, [](const Room& room) { return room.Accessories.empty(); });
    return rooms;
}

// `opened` is limited to `now`, so that no window ends in the future.
Windows::Windows(const home::View& view, WallTime opened, WallTime now, Duration length,
                 zone::Zone zone)
    : Now(now), view(view), opened(std::min(opened, now)), length(length), zone(std::move(zone)) {}

const Window& Windows::Of(const home::Accessory& accessory) {
    return endingAfter(latestNews(accessory), accessory.ID);
}

// Moves with the news of any accessory, since its graphs show several of them. The empty name
// gives it a turn of its own for the regular moves.
const Window& Windows::OfHome() {
    auto latest = opened;
    for (const auto& accessory : view.Snap->Accessories) {
        latest = std::max(latest, latestNews(accessory));
    }
    return endingAfter(latest, "");
}

WallTime Windows::latestNews(const home::Accessory& accessory) const {
    // Starts at the epoch, so an accessory without history never wins the comparison in
    // endingAfter.
    WallTime latest;
    for (const auto& control : accessory.Controls) {
        const auto points = view.TrackOf(accessory, control).History.Points();
        // Points are oldest first, so the last one is the newest. A point later than Now is cut
        // back to Now below.
        if (!points.empty()) latest = std::max(latest, points.back().At);
    }
    return std::min(latest, Now);
}

// Each graph moves by itself every five minutes. The start of that period differs from graph to
// graph, so that a redraw changes only one in twenty.
const Window& Windows::endingAfter(WallTime news, std::string_view graph) {
    constexpr Duration period = std::chrono::minutes(5);
    constexpr int64_t groups = 20;
    // The remainder is taken while the hash is unsigned, so the group is 0 to 19 and never
    // negative. An ID keeps its group for as long as the program runs.
    const auto group = static_cast<int64_t>(std::hash<std::string_view>()(graph) % groups);
    const Duration offset = period / groups * group;
    // Finds the latest start of a period in this group. Groups are 300 / 20 = 15 seconds apart, so
    // group 3 has an offset of 45 seconds: at 12:07:00 its last move was at 12:05:45, and the next
    // is at 12:10:45.
    const auto lastMove = Now - (Now.time_since_epoch() - offset) % period;
    // News moves the end at once, without waiting for the group's turn.
    const auto end = std::max({opened, lastMove, news});
    // Builds a window only for an end that is new. A map does not move its entries, so references
    // handed out earlier stay valid.
    return made.try_emplace(end, end, length, zone).first->second;
}

// Collects everything in one pass over the controls. The activity and the temperatures share the
// home's window, while each row of the day uses its accessory's own, so that news of one accessory
// does not redraw the rows of others.
Overview OverviewOf(const home::View& view, Windows& windows) {
    const auto& home = *view.Snap;
    const auto& window = windows.OfHome();
    Overview overview;
    std::vector<int> changesByHour(window.Hours.size());
    std::vector<LineInput> thermometers;
    for (const auto& accessory : home.Accessories) {
        for (const auto& control : accessory.Controls) {
            if (!Describe(control, home.TemperatureUnit)) continue;
            const auto points = view.TrackOf(accessory, control).History.Points();
            if (control.Kind == thermometer && points.size() >= minLinePoints) {
                // The classes are dealt out in turn and repeat: the sixth thermometer gets "s0"
                // again.
                const auto next = seriesClasses[thermometers.size() % std::size(seriesClasses)];
                thermometers.push_back({accessory.Label(), next, points});
            }
            const auto graph = GraphOf(control.Kind);
            if (graph.Is != Graph::Type::Spans) continue;
            const auto changes = Transitions(graph, points, window.From);
            // Rows depend on changes to on, so a control that stayed on for the whole window has
            // none.
            if (changes.empty()) continue;
            // The indexes fit only because changesByHour was sized from this same window.
            for (const auto time : changes) changesByHour[window.HourOf(time)]++;
            overview.Changes += static_cast<int>(changes.size());
            // Both IDs are needed, as one accessory can have several rows. Its own window may
            // start a little later than the home's, so a short change at the very beginning can
            // lie outside it. The row then gets empty spans.
            overview.Day.push_back(
                {accessory.ID + "/" + control.ID, accessory.Label() + " · " + LowerCase(graph.Word),
                 roomOf(accessory, home),
                 SpansOf(graph, points, windows.Of(accessory)).value_or(Spans())});
        }
    }
    if (overview.Changes > 0) overview.Activity = ActivityChart(changesByHour, window);
    if (thermometers.size() > 1) {
        overview.Temps = LineOf(thermometers, Scale::Degrees(home.TemperatureUnit), window);
    }
    return overview;
}

}  // namespace tarnwel::ui::homeview
