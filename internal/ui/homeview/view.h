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

// The time windows of a page that redraws itself. If every window moved at every redraw, every
// graph would change each time. So an accessory's window moves when there is news of the accessory,
// and otherwise only every few minutes.
class Windows {
public:
    // `opened` is when the whole page was drawn. `view` must outlive the windows.
    Windows(const home::View& view, WallTime opened, WallTime now, Duration length,
            zone::Zone zone);

    const WallTime Now;

    const Window& Of(const home::Accessory& accessory);
    const Window& OfHome();  // for graphs of several accessories

private:
    WallTime latestNews(const home::Accessory& accessory) const;
    const Window& endingAfter(WallTime news, std::string_view graph);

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
// The content of an accessory's card.
Accessory AccessoryOf(const home::Accessory& accessory, const home::View& view,
                      const Window& window);

struct Room {
    std::string ID;  // "" for "No room"
    std::string Name;
    std::vector<const home::Accessory*> Accessories;
};
// The rooms in the home's order, without the empty ones. "No room" comes last.
std::vector<Room> RoomsOf(const home::Snapshot& home);

// A control that was on within the window.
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
Overview OverviewOf(const home::View& view, Windows& windows);  // the view must have a home

// One answer to "is everything all right?".
struct Tile {
    std::string Label;
    std::string Value;
    std::string Sub;
    homeview::Tone Tone = Tone::Plain;
    std::optional<int> Ring;  // in percent
    std::string_view Icon;    // if it has no ring
};

// The tiles that this home has data for, the most urgent first.
std::vector<Tile> TilesOf(const home::Snapshot& home);

}  // namespace tarnwel::ui::homeview
