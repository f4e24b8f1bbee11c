#pragma once

#include <atomic>

#include "internal/home/state.h"
#include "internal/ui/history/recorder.h"
#include "internal/ui/pages/frame.h"

namespace tarnwel::ui::pages {

// The home as the companion app has told of it, and the apps that may tell. It redraws itself.
class HomeTab {
public:
    HomeTab(Frame& frame, home::State& home, history::Recorder& graphs)
        : frame(frame), home(home), graphs(graphs) {}

    http::Response Page(Visit& visit);
    http::Response Part(Visit& visit);  // the cards alone
    http::Response Forget(Visit& visit);
    http::Response Unpair(Visit& visit);

private:
    Markup cards(const home::View& view, WallTime now);

    Frame& frame;
    home::State& home;
    history::Recorder& graphs;
    std::atomic<size_t> lastSize = 0;  // of the cards
};

}  // namespace tarnwel::ui::pages
