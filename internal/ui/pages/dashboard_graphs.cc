/*
 * Draws the cards for running timers, graphs, the timeline, log activity and the helper's process.
 * The figures and shapes are ready in DashData, so this code picks the words, legends and widths
 * and leaves cards out. The first three cards come out as empty markup when they have nothing to
 * show, while the last two are always drawn. The width of the activity card depends on whether the
 * card for running timers is there, so these two have to be changed together.
 */
#include <functional>
#include <vector>

#include "internal/ui/look/words.h"
#include "internal/ui/pages/dashboard.h"

namespace tarnwel::ui::pages {
namespace {

using html::Write;
using look::Card;
using look::Counted;
using look::Text;
using look::Width;

Markup legend(const std::vector<Markup>& keys) {
    // The keys are markup already, so the function that Each calls for an item passes it through
    // as it is.
    return Write(R"(<ul class="legend">{}</ul>)", look::Each(keys, std::identity()));
}

Markup runningTimer(const DashData& data, const helper::Running& timer) {
    const auto name = chart::TimerName(timer.Timer, timer.Label);
    // The number in the path is what CancelTimer parses. The question in hx-confirm is asked by
    // htmx, so a form sent without scripts cancels at once.
    const auto cancel = CardAction(
        data, Format("/timers/{}/cancel", timer.Timer),
        Write(R"(<button class="secondary" id="cancel-{}" aria-label="Cancel {}">Cancel</button>)",
              timer.Timer, name),
        Write(R"( hx-confirm="Cancel “{}”? Automations that wait for its end won’t run.")", name));
    // A timer can still be in the sample when its time is up. Zero or less is then written as "0s"
    // and doesn't reach look::Dur.
    return Write(R"(<li class="timer"><div class="split"><div><h3>{}</h3>)"
                 R"(<p><b class="num">{}</b> <small>left of {}</small></p></div>{}</div>{}</li>)",
                 name, timer.Left > 0 ? look::Dur(timer.Left) : "0s", look::Dur(timer.Total()),
                 cancel, look::Meter(look::Percent(timer.Done(), timer.Total())));
}

Markup runningNow(const DashData& data) {
    if (data.Helper.Running.empty()) return {};
    const auto draw = [&](const helper::Running& timer) { return runningTimer(data, timer); };
    return Draw(Card{.Title = "Running now", .Width = Width::Minor},
                Write(R"(<ul class="list">{}</ul>)", look::Each(data.Helper.Running, draw)));
}

Markup activity(const DashData& data) {
    // Looks at the history's events and not at the chosen range, so the card stays when a short
    // range has nothing in it.
    if (data.Events.Runs.empty() && data.Events.Fires.empty()) return {};
    const auto keys = legend({chart::LineKey("line-timers", Text("Timers running")),
                              chart::LineKey("line-alerts", Text("Alerts showing"))});
    auto content = Draw(data.Charts.Activity);
    if (!data.Charts.Since.empty()) {
        content += Write(R"(<small class="note">The graphs begin at {}, and keep {}.</small>)",
                         data.Charts.Since, chart::SpanWords(data.Window));
    }
    // Tests the same list as runningNow. If that card is missing, this one takes the full width,
    // otherwise it leaves room for it.
    const auto width = data.Helper.Running.empty() ? Width::Wide : Width::Major;
    return Draw(Card{"Timers and alerts", keys, width}, content);
}

Markup timelineRow(const chart::GanttRow& row) {
    const auto count = std::ssize(row.Bars);
    // Timer 0 marks the row of an alert. A row for timer 3 with one bar says "Timer 3: 1 run",
    // both as the tooltip and for screen readers.
    const auto summary = row.Timer != 0
                             ? Format("Timer {}: {}", row.Timer, Counted(count, "run"))
                             : Format("Alert {}: {}", row.Alert, Counted(count, "firing"));
    // The drawing is 1000 units wide whatever the row's width on screen, and
    // preserveAspectRatio="none" stretches it to fit. The grid line at 500 is the middle of the
    // period. It reaches from -3 to 13, past the box's height of 10.
    auto markup = Write(R"(<span title="{}">{}</span><svg class="spans" viewBox="0 0 1000 10" )"
                        R"(preserveAspectRatio="none" role="img" aria-label="{}">)"
                        R"(<path class="grid" d="M500 -3V13"/>)",
                        summary, row.Name, summary);
    // The svg element is still open here. The bars come after the grid line and so are painted
    // over it, and the closing tag has to follow them.
    Append(markup, row.Bars);
    return markup += Markup("</svg>");
}

Markup timeline(const DashData& data) {
    const auto& timeline = data.Timeline;
    if (timeline.Rows.empty()) return {};
    Card card{.Title = "Timeline", .Width = Width::Wide};
    card.Beside = legend({chart::BoxKey("run finished", Text("Finished")),
                          chart::BoxKey("run stopped", Text("Stopped early")),
                          chart::BoxKey("run running", Text("Running")),
                          chart::BoxKey("fire", Text("Alert"))});
    // The axis belongs to the same Period that the rows were made for, so its marks fit the bars
    // above it.
    auto content = Write(R"(<div class="timeline">{}{}</div>)",
                         look::Each(timeline.Rows, timelineRow), Draw(data.Period.Axis));
    if (!timeline.Average.empty()) {
        content += Write("<small>A run took {} on average, the longest {}.</small>",
                         timeline.Average, timeline.Longest);
    }
    return Draw(card, content);
}

Markup logActivity(const chart::Charts& charts) {
    const auto keys = legend({chart::BoxKey("bar", Text(Counted(charts.Lines, "line"))),
                              chart::BoxKey("bar bad", Text(Counted(charts.Problems, "problem")))});
    return Draw(Card{"Log activity", keys, Width::Minor}, Draw(charts.Log));
}

Markup process(const chart::Charts& charts) {
    const auto keys =
        legend({chart::LineKey("line-cpu", Write("CPU <b>{}</b>", charts.CPUNow)),
                chart::LineKey("line-memory", Write("Memory <b>{}</b>", charts.MemNow))});
    return Draw(Card{"Helper process", keys, Width::Major},
                Write(R"(<div class="pair">{}{}</div>)", Draw(charts.CPU), Draw(charts.Memory)));
}

}  // namespace

// The order pairs a Minor card with a Major one: running timers with the activity, the log with
// the process. The Wide timeline stands between the pairs.
Markup GraphCards(const DashData& data) {
    return Write("{}{}{}{}{}", runningNow(data), activity(data), timeline(data),
                 logActivity(data.Charts), process(data.Charts));
}

}  // namespace tarnwel::ui::pages
