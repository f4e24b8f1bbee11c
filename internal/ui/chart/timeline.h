#pragma once

#include <string>
#include <vector>

#include "internal/helper/state.h"
#include "internal/ui/chart/charts.h"
#include "internal/ui/history/history.h"

// The timers' runs and the alerts' firings, drawn and listed. If the history lacks a label or
// message, it comes from the helper's snapshot, which is empty without a helper.
namespace tarnwel::ui::chart {

// A timer or an alert.
struct GanttRow {
    int Timer = 0;  // its number; the other is 0
    int Alert = 0;
    std::string Name;
    std::vector<Rect> Bars;  // one for each run or firing
};

struct Timeline {
    std::vector<GanttRow> Rows;  // the timers by number, then the alerts
    int Runs = 0;
    int Finished = 0;
    int Stopped = 0;  // or restarted
    int Fires = 0;
    std::string Average;  // of the runs that have ended; "" without any
    std::string Longest;
};
Timeline TimelineOf(const history::Events& events, const Period& period,
                    const helper::Snapshot& helper);

struct Fired {
    int Alert = 0;
    std::string Message;
    WallTime At;
    bool Now = false;  // it still shows
};
// The newest first.
std::vector<Fired> FiredList(const history::Events& events, WallTime from,
                             const helper::Snapshot& helper);

struct Ran {
    int Timer = 0;
    std::string Label;
    std::string Wait;  // the planned duration
    WallTime Started;
    history::RunState How = history::RunState::Running;
    std::string For;  // how long it ran, or the time left while it runs
};
// The latest start first. Each timer's last run is included even if no sample saw it.
std::vector<Ran> RanList(const history::Events& events, WallTime from, WallTime now,
                         const helper::Snapshot& helper);

// The label, or "Timer 3" without one.
std::string TimerName(int timer, const std::string& label);

}  // namespace tarnwel::ui::chart
