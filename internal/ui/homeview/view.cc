#include "internal/ui/homeview/view.h"

#include <algorithm>
#include <functional>
#include <map>

#include "base/text.h"

namespace tarnwel::ui::homeview {
namespace {

constexpr std::string_view thermometer = "currentTemperature";
constexpr std::string_view seriesClasses[] = {"s0", "s1", "s2", "s3", "s4"};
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

std::optional<Figure> figureOf(const home::Accessory& accessory, const home::Control& control,
                               const std::string& label, const home::View& view,
                               const Window& window) {
    const auto points = view.TrackOf(accessory, control).History.Points();
    const auto graph = GraphOf(control.Kind);
    const auto over = " over " + window.Name;
    if (graph.Is == Graph::Type::Spans) {
        auto spans = SpansOf(graph, points, window);
        if (!spans) return {};
        const auto what =
            control.Name.empty() ? std::string(graph.Word) : label + ": " + LowerCase(graph.Word);
        return Figure{what + over, *std::move(spans)};
    }
    if (graph.Is != Graph::Type::Line || points.size() < minLinePoints) return {};
    std::vector<LineInput> inputs = {{label, seriesClasses[0], points}};
    if (control.Kind != thermometer) {
        return Figure{label + over, LineOf(inputs, Scale::Percent(), window)};
    }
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

Accessory AccessoryOf(const home::Accessory& accessory, const home::View& view,
                      const Window& window) {
    Accessory card{std::string(Trim(accessory.Manufacturer + " " + accessory.Model))};
    if (const auto since = view.ReachChanged.find(accessory.ID); since != view.ReachChanged.end()) {
        card.ReachSince = since->second;
    }
    for (const auto& control : accessory.Controls) {
        auto shown = Describe(control, view.Snap->TemperatureUnit);
        if (!shown) continue;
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
        places.emplace(room.ID, rooms.size());
        rooms.push_back({room.ID, room.Name});
    }
    rooms.push_back({"", "No room"});
    for (const auto& accessory : home.Accessories) {
        const auto place = places.find(accessory.Room);
        (place == places.end() ? rooms.back() : rooms[place->second])
            .Accessories.push_back(&accessory);
    }
    std::erase_if(rooms, [](const Room& room) { return room.Accessories.empty(); });
    return rooms;
}

Windows::Windows(const home::View& view, WallTime opened, WallTime now, Duration length,
                 zone::Zone zone)
    : Now(now), view(view), opened(std::min(opened, now)), length(length), zone(std::move(zone)) {}

const Window& Windows::Of(const home::Accessory& accessory) {
    return at(accessory.ID, latestNews(accessory));
}

const Window& Windows::OfHome() {
    auto latest = opened;
    for (const auto& accessory : view.Snap->Accessories) {
        latest = std::max(latest, latestNews(accessory));
    }
    return at("", latest);
}

WallTime Windows::latestNews(const home::Accessory& accessory) const {
    WallTime latest;
    for (const auto& control : accessory.Controls) {
        const auto points = view.TrackOf(accessory, control).History.Points();
        if (!points.empty()) latest = std::max(latest, points.back().At);
    }
    return std::min(latest, Now);
}

const Window& Windows::at(std::string_view turn, WallTime news) {
    constexpr Duration round = std::chrono::minutes(5);
    constexpr int64_t turns = 20;  // in each round
    const auto due =
        round / turns * static_cast<int64_t>(std::hash<std::string_view>()(turn) % turns);
    const auto lastTurn = Now - (Now.time_since_epoch() - due) % round;
    const auto now = std::max({opened, lastTurn, news});
    return made.try_emplace(now, now, length, zone).first->second;
}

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
                const auto next = seriesClasses[thermometers.size() % std::size(seriesClasses)];
                thermometers.push_back({accessory.Label(), next, points});
            }
            const auto graph = GraphOf(control.Kind);
            if (graph.Is != Graph::Type::Spans) continue;
            const auto changes = Transitions(graph, points, window.From);
            if (changes.empty()) continue;
            for (const auto time : changes) changesByHour[window.HourOf(time)]++;
            overview.Changes += static_cast<int>(changes.size());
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
