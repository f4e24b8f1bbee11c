#pragma once

#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "internal/home/state.h"
#include "internal/ui/homeview/controls.h"
#include "internal/ui/homeview/graphs.h"

namespace tarnwel::ui::homeview {

struct State : Shown {
    std::optional<WallTime> Since;  // its last change
};

// The history of one control.
struct Figure {
    std::string Label;  // "Open over the day"
    std::variant<Spans, Line> Graph;
};

struct Accessory {
    std::string Detail;  // its maker and model
    std::optional<WallTime> ReachSince;
    std::vector<State> States;
    std::vector<Figure> Figures;
};
// What the card of one of the view's accessories shows.
Accessory AccessoryOf(const home::Accessory& accessory, const home::View& view,
                      const Window& window);

struct Room {
    std::string Name;
    std::vector<const home::Accessory*> Accessories;
};
// In the home's order and without the empty ones; last "No room".
std::vector<Room> RoomsOf(const home::Snapshot& home);

// A control that went on within the window.
struct DayRow {
    std::string Name;  // "Back door · open"
    std::string Room;
    homeview::Spans Spans;
};

// The graphs of the whole home.
struct Overview {
    int Changes = 0;                       // from off to on
    std::optional<chart::Chart> Activity;  // none without any
    std::optional<Line> Temps;             // none with fewer than two thermometers
    std::vector<DayRow> Day;
};
Overview OverviewOf(const home::View& view, const Window& window);  // of a view with a home

}  // namespace tarnwel::ui::homeview
