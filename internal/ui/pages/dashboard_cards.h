#pragma once

#include <string_view>

#include "internal/ui/chart/charts.h"
#include "internal/ui/chart/timeline.h"
#include "internal/ui/history/recorder.h"
#include "internal/ui/pages/frame.h"

// The dashboard's cards.
namespace tarnwel::ui::pages {

// What one drawing of the dashboard shows. Making it takes a sample, so the graphs reach up to now.
struct dashData {
    dashData(const ui::Config& config, history::Recorder& graphs, std::string_view range);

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
Markup cardAction(const dashData& data, std::string_view path, const Markup& content,
                  const Markup& attributes = {});

// The content of a card that has nothing to list.
Markup emptyCard(std::string_view icon, const Markup& why, const Markup& button = {});

// The rows of the page, from the top.
Markup dashboardTiles(const dashData& data);
Markup graphCards(const dashData& data);
Markup statusCards(const dashData& data);
Markup listCards(const dashData& data);

}  // namespace tarnwel::ui::pages
