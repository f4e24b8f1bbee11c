#pragma once

#include <map>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "internal/home/state.h"
#include "internal/ui/homeview/controls.h"
#include "internal/ui/homeview/graphs.h"

namespace tarnwel::ui::homeview {

// The windows of a page that redraws itself. If all graphs moved on with every look, all of them
// would have changed: so those of an accessory move on when there is news of it, and else in turn.
class Windows {
public:
    // `opened` is when the whole page was drawn. The view must outlive it.
    Windows(const home::View& view, WallTime opened, WallTime now, Duration length,
            zone::Zone zone);

    const WallTime Now;

    const Window& Of(const home::Accessory& accessory);
    const Window& OfHome();  // of what several accessories share

private:
    WallTime latestNews(const home::Accessory& accessory) const;
    const Window& at(std::string_view turn, WallTime news);

    const home::View& view;
    const WallTime opened;
    const Duration length;
    const zone::Zone zone;
    std::map<WallTime, Window> made;
};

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
    std::string ID;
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
Overview OverviewOf(const home::View& view, Windows& windows);  // of a view with a home

}  // namespace tarnwel::ui::homeview
