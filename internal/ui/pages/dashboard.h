#pragma once

#include "internal/ui/history/recorder.h"
#include "internal/ui/pages/frame.h"

namespace tarnwel::ui::pages {

// The first page: whether all is well, what the helper is doing, and what it did lately. Its cards
// redraw themselves. Every request may name the graphs' "range".
class Dashboard {
public:
    Dashboard(Frame& frame, history::Recorder& graphs) : frame(frame), graphs(graphs) {}

    http::Response Page(Visit& visit);
    http::Response Part(Visit& visit);  // the cards alone
    http::Response CancelTimer(Visit& visit);
    http::Response RestartDriver(Visit& visit);

private:
    http::Response redrawn(Visit& visit);

    Frame& frame;
    history::Recorder& graphs;
};

}  // namespace tarnwel::ui::pages
