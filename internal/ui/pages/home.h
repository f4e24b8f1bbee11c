#pragma once

#include <atomic>

#include "internal/home/state.h"
#include "internal/ui/history/recorder.h"
#include "internal/ui/homeview/view.h"
#include "internal/ui/pages/frame.h"
#include "internal/ui/pages/redraw.h"

namespace tarnwel::ui::pages {

// The home as the companion app has sent it, and the apps that may send it. It redraws itself, a
// few elements at a time: a home of 100 accessories makes megabytes of graphs.
class HomeTab {
public:
    HomeTab(Frame& frame, home::State& home, history::Recorder& graphs)
        : frame(frame), home(home), graphs(graphs) {}

    http::Response Page(Visit& visit);
    http::Response Part(Visit& visit);  // what has changed in the cards
    http::Response Forget(Visit& visit);
    http::Response Unpair(Visit& visit);

private:
    // The cards as the browser gets them now: all, or what differs from the drawing that it has.
    Markup draw(const home::View& view, WallTime now,
                const std::optional<Drawings::Drawing>& last = {});
    void append(Elements& elements, const home::View& view, homeview::Windows& windows) const;

    Frame& frame;
    home::State& home;
    history::Recorder& graphs;
    Drawings drawings;
    std::atomic<size_t> lastSize = 0;  // of the cards
};

}  // namespace tarnwel::ui::pages
