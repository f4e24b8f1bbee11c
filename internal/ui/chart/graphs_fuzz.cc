/*
 * Decodes arbitrary bytes as a graphs file and, if they hold a dashboard, restores it and builds
 * the charts, the timeline and the list of runs, whose results are dropped.
 */
#include "internal/ui/chart/timeline.h"
#include "internal/ui/history/recorder.h"

using namespace tarnwel;

// Every graphs file that can be decoded can be drawn.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const auto file = ui::history::DecodeGraphs(AsText({data, size}));
    if (!file || !file->Dashboard) return 0;
    // A fixed time, so that the same input takes the same path again.
    const WallTime now = FromUnix(1792238400);  // 2026-10-17, noon
    ui::history::History history(std::chrono::hours(1));
    history.Restore(*file->Dashboard, now);
    const auto events = history.Events();
    const ui::chart::Period period(ui::chart::Pick(history.Window, ""), now, zone::Zone());
    (void)ChartsOf(history, period, events.Since, 1);
    (void)TimelineOf(events, period, {});
    (void)ui::chart::RanList(events, period.From, now, {});
    return 0;
}
