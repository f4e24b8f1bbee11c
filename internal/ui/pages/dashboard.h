#pragma once

#include <string>
#include <string_view>

#include "internal/ui/chart/timeline.h"
#include "internal/ui/pages/frame.h"

// Shared by the dashboard's files: dashboard.cc has the tiles and the devices, dashboard_graphs.cc
// the timers that run and the graphs, dashboard_lists.cc what happened lately.
namespace tarnwel::ui::pages {

// What one drawing of the dashboard shows. Making it takes a sample, so the graphs reach up to now.
struct DashData {
    DashData(const ui::Config& config, history::Recorder& graphs, std::string_view range);

    const ui::Config& Config;
    const ui::Status Status;
    const helper::Snapshot Helper;  // empty unless Config has a helper
    const Duration Window;          // of the history
    const chart::Period Period;
    const history::Events Events;
    const chart::Charts Charts;
    const chart::Timeline Timeline;
    const std::string Uptime;
};

// A button on a card. Its answer replaces all cards.
Markup CardAction(const DashData& data, std::string_view path, const Markup& content,
                  const Markup& attributes = {});

Markup GraphCards(const DashData& data);
Markup ListCards(const DashData& data);

}  // namespace tarnwel::ui::pages
