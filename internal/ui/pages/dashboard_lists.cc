/*
 * Lists runs, fired alerts, date ranges, devices found on the network and the latest log lines.
 * Runs and alerts cover the whole history window, whatever range the graphs show, and longer lists
 * are folded. ListCards draws the three small lists first, because the width of the table of runs
 * depends on whether they came out empty. Most of the data comes from DashData, but the found
 * devices and the log lines are fetched through its Config while drawing.
 */
#include <span>

#include "internal/ui/look/words.h"
#include "internal/ui/pages/dashboard.h"
#include "internal/ui/pages/pages.h"

namespace tarnwel::ui::pages {
namespace {

using history::RunState;
using html::Write;
using look::Card;
using look::Pill;
using look::Tone;
using look::Width;

constexpr size_t runsInSight = 10;
constexpr size_t firingsInSight = 5;
constexpr size_t recentLines = 8;

// The first items of a list. The others are folded away.
template <class Item, class Drawer>
Markup folded(const std::vector<Item>& items, size_t inSight, const std::string& noun,
              const Drawer& draw) {
    const std::span<const Item> all(items);
    // A list that just fits isn't folded: 10 runs with a limit of 10 are drawn whole, while 13
    // give 10 in sight and 3 in the fold.
    if (all.size() <= inSight) return draw(all);
    const auto earlier = all.subspan(inSight);
    // Calls draw twice, so a table gets its header again inside the fold. The noun goes into the
    // ids and must differ between the lists of one page. The word "earlier" fits lists that begin
    // with the newest item.
    return Write(R"({}<details id="earlier-{}s"><summary id="more-{}s">{}</summary>{}</details>)",
                 draw(all.first(inSight)), noun, noun,
                 look::Counted(std::ssize(earlier), "earlier " + noun), draw(earlier));
}

// Counts from the Period's time and not from the clock, so all stamps of one drawing agree.
Markup stamp(WallTime time, const chart::Period& period) {
    return Write(R"(<time title="{}">{}</time>)", look::FullText(time, period.Zone),
                 look::WhenSaid(time, period.Now, period.Zone));
}

// The meaning of For depends on the state: for a finished run it is the time it took, for a
// running one the time left, and otherwise how long it ran out of Wait, as in "4m of 10m".
Markup outcomeOf(const chart::Ran& ran) {
    const auto word = NameOf(ran.How);
    if (ran.How == RunState::Finished) {
        return Write(R"(<span title="after {}">{}</span>)", ran.For, word);
    }
    if (ran.How == RunState::Running) {
        return Write("{} <small>{} left</small>", Pill(word, Tone::Ok), ran.For);
    }
    return Write("{} <small>{} of {}</small>", Pill(word, Tone::Warn), ran.For, ran.Wait);
}

Markup timersRan(const DashData& data, Width width) {
    const auto now = data.Period.Now;
    // Uses the length of the history instead of the chosen range, so a click on another range
    // leaves this table as it is. The count beside the title names the same span.
    const auto runs = chart::RanList(data.Events, now - data.Window, now, data.Helper);
    if (runs.empty()) return {};

    const auto row = [&](const chart::Ran& ran) {
        return Write(R"(<tr><td class="muted">{}</td><td>{}</td><td>{}</td></tr>)",
                     stamp(ran.Started, data.Period), ran.Label, outcomeOf(ran));
    };
    const auto table = [&](std::span<const chart::Ran> some) {
        return Write(R"(<table class="runs"><thead><tr><th>Started</th><th>Rule step</th>)"
                     R"(<th>How it went</th></tr></thead><tbody>{}</tbody></table>)",
                     look::Each(some, row));
    };
    const auto count = Write("<small>{} in {}</small>", runs.size(), chart::SpanName(data.Window));
    return Draw(Card{"Timers ran", count, width}, folded(runs, runsInSight, "run", table));
}

Markup alertsFired(const DashData& data) {
    const auto firings = chart::FiredList(data.Events, data.Period.Now - data.Window, data.Helper);
    if (firings.empty()) return {};
    const auto item = [&](const chart::Fired& fired) {
        return Write(R"(<li class="split"><div><p>{}</p><small>Alert {} · {}</small></div>{}</li>)",
                     fired.Message, fired.Alert, stamp(fired.At, data.Period),
                     fired.Now ? Pill("showing", Tone::Warn) : Markup());
    };
    const auto list = [&](std::span<const chart::Fired> some) {
        return Write(R"(<ul class="list">{}</ul>)", look::Each(some, item));
    };
    return Draw(Card{"Alerts fired"}, folded(firings, firingsInSight, "alert", list));
}

Markup dateRanges(const helper::Snapshot& helper) {
    Markup items;
    for (const auto& [number, dates] : helper.State.Dates) {
        // The state can hold more date ranges than the helper offers, and those above Counts.Dates
        // are skipped: with a count of 4, number 5 isn't listed. A range with both ends at 0 isn't
        // set, but one with a single 0 is still drawn.
        if (number > helper.Counts.Dates || (dates.From == 0 && dates.Until == 0)) continue;
        // A number that is missing from InRange counts as not in range. The snapshot is const, so
        // operator[] wouldn't compile here.
        const auto inRange = helper.InRange.find(number);
        const bool now = inRange != helper.InRange.end() && inRange->second;
        items +=
            Write(R"(<li class="split"><p title="Date range {}">{} to {}</p>{}</li>)", number,
                  look::Day(static_cast<int>(dates.From)), look::Day(static_cast<int>(dates.Until)),
                  now ? Pill("in range", Tone::Ok) : Pill("not now", Tone::Off));
    }
    return look::When(!items.IsEmpty(),
                      Draw(Card{"Date ranges"}, Write(R"(<ul class="list">{}</ul>)", items)));
}

Markup onTheNetwork(const DashData& data) {
    const auto found = GroupDiscovered(data.Config);
    if (!found) return {};
    const size_t count = found->Found.size() + found->Direct.size();
    if (count == 0) return {};
    // A default time means that no scan has ended yet. While a scan runs, "Scanning…" is shown
    // instead of either text.
    const auto scanned = found->At == WallTime{}
                             ? "Not scanned yet"
                             : "Scanned " + look::Since(found->At, data.Period.Now);
    return Draw(
        Card{"On the network"},
        Write(R"(<div class="split"><div><p>{} can be added</p><small>{}</small></div>)"
              R"(<a class="button secondary" id="show-found" href="/devices">Show them</a></div>)",
              count, found->Running ? "Scanning…" : scanned));
}

Markup recentLog(const DashData& data) {
    // The one card here that has no test for being empty, so ListCards always returns something.
    return Draw(
        Card{"Recent log",
             Markup(R"(<a class="small" id="whole-log" href="/logs">The whole log</a>)"),
             Width::Wide},
        Write(R"(<div class="log recent">{}</div>)",
              LogLines(data.Config.Logs.Since(0, {}, recentLines).Lines, data.Config.Zone)));
}

}  // namespace

Markup ListCards(const DashData& data) {
    const auto lists =
        Write("{}{}{}", alertsFired(data), dateRanges(data.Helper), onTheNetwork(data));
    const auto runs = timersRan(data, lists.IsEmpty() ? Width::Wide : Width::Major);
    // The small lists and the table of runs share the width. With both, the stack is "minor" and
    // the table Major. If one of them is empty, the other gets the full width, and if both are,
    // the log follows alone.
    return Write("{}{}{}",
                 look::When(!lists.IsEmpty(), Write(R"(<div class="stack {}">{}</div>)",
                                                    runs.IsEmpty() ? "wide" : "minor", lists)),
                 runs, recentLog(data));
}

}  // namespace tarnwel::ui::pages
