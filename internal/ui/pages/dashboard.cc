#include <algorithm>
#include <span>
#include <utility>

#include "base/join.h"
#include "internal/ui/chart/timeline.h"
#include "internal/ui/look/words.h"
#include "internal/ui/pages/controls.h"
#include "internal/ui/pages/pages.h"

namespace tarnwel::ui::pages {
namespace {

using history::RunState;
using html::Write;
using look::Card;
using look::Counted;
using look::Fact;
using look::Pill;
using look::Puck;
using look::Text;
using look::Tile;
using look::Tone;
using look::Width;

// When the graphs begin.
WallTime beginningOf(const history::Events& events, const Config& config) {
    const auto started = config.Started.Wall;
    return events.Since == WallTime{} ? started : std::min(events.Since, started);
}

ui::Status statusOf(const ui::Config& config, const history::Recorder& graphs) {
    auto status = config.Status();
    if (status.Unsaved.empty()) status.Unsaved = graphs.Unsaved();
    return status;
}

// What one drawing of the dashboard shows. Making it takes a sample, so the graphs reach up to now.
struct dashData {
    dashData(const ui::Config& config, history::Recorder& graphs, std::string_view range)
        : Config(config),
          Status(statusOf(config, graphs)),
          Helper(graphs.Sample()),
          Window(graphs.History.Window),
          Period(chart::Pick(Window, range), config.Now(), config.Zone),
          Events(graphs.History.Events()),
          Charts(ChartsOf(graphs.History, Period, beginningOf(Events, config), graphs.Cores())),
          Timeline(TimelineOf(Events, Period, Helper)),
          Uptime(look::Uptime(config.Clock.Now().Mono - config.Started.Mono)) {}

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
                  const Markup& attributes = {}) {
    return Write(R"(<form method="post" action="{}" hx-post="{}" hx-target="#cards" )"
                 R"(hx-swap="outerHTML"{}>{}{}</form>)",
                 path, path, attributes, look::Hidden("range", data.Period.Range.Name()), content);
}

// The content of a card that has nothing to list.
Markup emptyCard(std::string_view icon, const Markup& why, const Markup& button = {}) {
    return Write(R"(<div class="empty">{}<p>{}</p>{}</div>)", look::Puck(icon), why, button);
}

// ---- The tiles, and the status of the Matter helper and the HomeKit bridge

const char* pairedWord(bool paired) { return paired ? "Paired" : "Not paired"; }
Tone pairedTone(bool paired) { return paired ? Tone::Ok : Tone::Off; }
Markup pairedPill(bool paired) { return Pill(pairedWord(paired), pairedTone(paired)); }

std::vector<std::string> contentsOf(const BridgeStatus& bridge) {
    return {Counted(std::ssize(bridge.Devices), "device"),
            Counted(std::ssize(bridge.Cameras), "camera")};
}

Tile matterTile(const Status& status) {
    const bool paired = !status.Fabrics.empty();
    return {"Matter", pairedWord(paired), pairedTone(paired),
            paired ? Text(FabricCount(status.Fabrics.size()))
                   : Markup(R"(<a id="pair-matter" href="/pair">Pair it</a>)"),
            Puck("house-wifi")};
}

// Whether the main bridge isn't running although it is on.
bool bridgeIsDown(const dashData& data) {
    return !data.Status.BridgeFault.empty() || (!data.Status.Bridge && data.Config.Running.Bridge);
}

int64_t countSilent(const BridgeStatus& bridge) {
    return std::ranges::count_if(bridge.Drivers, [](const health::Status& driver) {
        return driver.State == health::State::NoResponse || driver.State == health::State::Crashed;
    });
}

Tile bridgeTile(const dashData& data) {
    const auto& bridge = data.Status.Bridge;
    Tile tile{"HomeKit bridge", "Off", Tone::Off,
              Markup(R"(<a id="bridge-on" href="/settings">Turn it on</a>)"), Puck("waypoints")};
    if (bridgeIsDown(data)) {
        tile.Value = "Not running";
        tile.Tone = Tone::Bad;
        tile.Line = Markup(R"(<a id="why-no-bridge" href="/logs?q=bridge">See the log</a>)");
    } else if (bridge) {
        tile.Value = pairedWord(bridge->Paired);
        tile.Tone = pairedTone(bridge->Paired);
        const auto contents = contentsOf(*bridge);
        tile.Line = Write("{}, <span>{}</span>", contents[0], contents[1]);
        if (const auto silent = countSilent(*bridge); silent > 0) {
            tile.Line = Pill(Format("{} {} answer", Counted(silent, "device"),
                                    silent == 1 ? "doesn’t" : "don’t"),
                             Tone::Warn);
        }
    }
    return tile;
}

Markup helperTiles(const dashData& data) {
    const auto share = [&](const char* label, int64_t now, int64_t all, int64_t peak, Tone tone) {
        return Draw(Tile{label, Format("{} of {}", now, all), tone,
                         Write("peak {} in {}", peak, data.Period.Range.Name()),
                         look::Ring(look::Percent(now, all), tone)});
    };
    const auto& helper = data.Helper;
    return Write("{}{}",
                 share("Timers running", std::ssize(helper.Running), helper.Counts.Timers,
                       data.Charts.PeakTimers, Tone::Plain),
                 share("Alerts showing", std::ssize(helper.Showing), helper.Counts.Alerts,
                       data.Charts.PeakAlerts, helper.Showing.empty() ? Tone::Plain : Tone::Warn));
}

Tile runsTile(const chart::Timeline& timeline) {
    return {
        "Timer runs", std::to_string(timeline.Runs), Tone::Plain,
        Write("{} finished, <span>{} stopped early</span>", timeline.Finished, timeline.Stopped),
        Puck("timer")};
}

Tile uptimeTile(const dashData& data) {
    // Counted back from now, since the clock may have been set after the start.
    const auto now = data.Config.Clock.Now();
    const auto started = now.Wall - (now.Mono - data.Config.Started.Mono);
    return {"Uptime", data.Uptime, Tone::Plain,
            Write("since <span>{}</span>", look::ClockText(started, data.Period.Zone)),
            Puck("activity")};
}

Markup matterCard(const dashData& data) {
    const auto& status = data.Status;
    const auto address = [](const std::string& text) { return Write(" · <code>{}</code>", text); };
    auto facts = Fact("Uptime", data.Uptime);
    facts += Fact("Network", Write("{}{}<br>UDP port {}", status.Interface,
                                   look::Each(status.Addrs, address), status.Port));
    facts += Fact("Time zone", Write("{}<br>{}", status.TimeZone,
                                     look::ClockText(data.Period.Now, data.Period.Zone)));
    facts += Fact("Settings API", status.API.empty() ? "off" : status.API);
    if (!data.Config.Running.Ntfy.empty()) facts += Fact("ntfy", "on");
    for (const auto& fabric : status.Fabrics) {
        facts += Fact(Format("Fabric {}:", fabric.Index), FabricText(fabric));
    }
    return Draw(Card{"Matter helper", pairedPill(!status.Fabrics.empty()), Width::Minor},
                Write(R"(<dl class="facts">{}</dl><small class="note">)"
                      R"(A fabric is one pairing. One home often holds two.</small>)",
                      facts));
}

Markup driverRow(const dashData& data, const health::Status& driver, size_t number) {
    auto notes = Trouble(driver);
    if (driver.Panics > 0) {
        notes += Write(R"(<small title="{}">crashed {}</small>)", driver.PanicText,
                       Counted(driver.Panics, "time"));
    }
    Markup restart;
    if (driver.Restart && data.Config.RestartDriver) {
        restart = cardAction(
            data, "/drivers/restart",
            Write(
                R"({}<button class="quiet" id="restart-{}" aria-label="Restart {}">)"
                R"(<span class="idle">Restart</span><span class="busy">Restarting…</span></button>)",
                look::Hidden("driver", driver.Name), number, driver.Name));
    }
    return Write(R"(<tr><th scope="row">{}{}</th><td>{}</td><td class="muted"><time>{}</time></td>)"
                 R"(<td class="end">{}</td></tr>)",
                 driver.Name, notes, StatePill(driver.State),
                 driver.LastOK == WallTime{} ? "" : look::Since(driver.LastOK, data.Period.Now),
                 restart);
}

Markup driverTable(const dashData& data, const BridgeStatus& bridge) {
    const auto& drivers = bridge.Drivers;
    if (drivers.empty()) {
        // Virtual devices have no driver that could fail, so the table leaves them out.
        const bool isEmpty =
            bridge.Devices.empty() && bridge.Cameras.empty() && bridge.Children.empty();
        if (!isEmpty) return {};
        return emptyCard(
            "plug", Text("No devices are bridged yet."),
            Markup(R"(<a class="button secondary" id="add-first" href="/add">Add a device</a>)"));
    }
    Markup rows;
    for (size_t i = 0; i < drivers.size(); i++) rows += driverRow(data, drivers[i], i);
    return Write(R"(<table class="folds"><thead><tr><th>Driver</th><th>State</th>)"
                 R"(<th>Last worked</th><td></td></tr></thead><tbody>{}</tbody></table>)"
                 R"(<small class="note">After {} failed polls a driver’s accessories show )"
                 R"(No Response in Home.</small>)",
                 rows, health::FailsUntilNoResponse);
}

Markup faultLine(const std::string& fault) {
    return look::When(!fault.empty(), Write("<br><small>{}</small>", fault));
}

Markup bridgeCard(const dashData& data) {
    const auto& bridge = data.Status.Bridge;
    const auto down = Pill("Not running", Tone::Bad);
    if (!bridge && data.Config.Running.Bridge) {
        const auto advice = Write(
            R"(It couldn’t start. The <a id="bridge-log" href="/logs?q=bridge">log</a> says why.{})",
            faultLine(data.Status.BridgeFault));
        return Draw(Card{"HomeKit bridge", down, Width::Major}, emptyCard("waypoints", advice));
    }
    if (!bridge) {
        const Markup advice(
            "The bridge brings devices into Home that can’t get there by themselves. "
            R"(Turn it on under <a id="bridge-settings" href="/settings">Settings</a>.)");
        return Draw(Card{"HomeKit bridge", Pill("Off", Tone::Off), Width::Major},
                    emptyCard("waypoints", advice));
    }
    auto facts = contentsOf(*bridge);
    for (const auto& child : bridge->Children) {
        facts.push_back("child bridge " + child.Name + (child.Paired ? "" : " (not paired)"));
    }
    const bool isDown = bridgeIsDown(data);
    const auto port = isDown ? "Not reachable" : Format("TCP port {}", bridge->Port);
    return Draw(Card{"HomeKit bridge", isDown ? down : pairedPill(bridge->Paired), Width::Major},
                Write("<small>{} · {}</small>{}{}", port, JoinTexts(facts, " · "),
                      faultLine(data.Status.BridgeFault), driverTable(data, *bridge)));
}

Markup dashboardTiles(const dashData& data) {
    return Write(R"(<ul class="tiles">{}{}{}{}{}</ul>)", Draw(matterTile(data.Status)),
                 Draw(bridgeTile(data)), data.Config.Helper ? helperTiles(data) : Markup(),
                 Draw(runsTile(data.Timeline)), Draw(uptimeTile(data)));
}

Markup statusCards(const dashData& data) { return matterCard(data) += bridgeCard(data); }

// ---- The running timers and the graphs

Markup legend(const std::vector<Markup>& keys) {
    return Write(R"(<ul class="legend">{}</ul>)", look::Each(keys, std::identity()));
}

Markup runningTimer(const dashData& data, const helper::Running& timer) {
    const auto name = chart::TimerName(timer.Timer, timer.Label);
    const auto cancel = cardAction(
        data, Format("/timers/{}/cancel", timer.Timer),
        Write(R"(<button class="secondary" id="cancel-{}" aria-label="Cancel {}">Cancel</button>)",
              timer.Timer, name),
        Write(R"( hx-confirm="Cancel “{}”? Automations that wait for its end won’t run.")", name));
    return Write(R"(<li class="timer"><div class="split"><div><h3>{}</h3>)"
                 R"(<p><b class="num">{}</b> <small>left of {}</small></p></div>{}</div>{}</li>)",
                 name, timer.Left > 0 ? look::Dur(timer.Left) : "0s", look::Dur(timer.Total()),
                 cancel, look::Meter(look::Percent(timer.Done(), timer.Total())));
}

Markup runningNow(const dashData& data) {
    if (data.Helper.Running.empty()) return {};
    const auto draw = [&](const helper::Running& timer) { return runningTimer(data, timer); };
    return Draw(Card{.Title = "Running now", .Width = Width::Minor},
                Write(R"(<ul class="list">{}</ul>)", look::Each(data.Helper.Running, draw)));
}

Markup activity(const dashData& data) {
    if (data.Events.Runs.empty() && data.Events.Fires.empty()) return {};
    const auto keys = legend({chart::LineKey("line-timers", Text("Timers running")),
                              chart::LineKey("line-alerts", Text("Alerts showing"))});
    auto content = Draw(data.Charts.Activity);
    if (!data.Charts.Since.empty()) {
        content += Write(R"(<small class="note">The graphs begin at {}, and keep {}.</small>)",
                         data.Charts.Since, chart::SpanWords(data.Window));
    }
    const auto width = data.Helper.Running.empty() ? Width::Wide : Width::Major;
    return Draw(Card{"Timers and alerts", keys, width}, content);
}

Markup timelineRow(const chart::GanttRow& row) {
    const auto count = std::ssize(row.Bars);
    const auto summary = row.Timer != 0
                             ? Format("Timer {}: {}", row.Timer, Counted(count, "run"))
                             : Format("Alert {}: {}", row.Alert, Counted(count, "firing"));
    auto markup = Write(R"(<span title="{}">{}</span><svg class="spans" viewBox="0 0 1000 10" )"
                        R"(preserveAspectRatio="none" role="img" aria-label="{}">)"
                        R"(<path class="grid" d="M500 -3V13"/>)",
                        summary, row.Name, summary);
    Append(markup, row.Bars);
    return markup += Markup("</svg>");
}

Markup timeline(const dashData& data) {
    const auto& timeline = data.Timeline;
    if (timeline.Rows.empty()) return {};
    Card card{.Title = "Timeline", .Width = Width::Wide};
    card.Beside = legend({chart::BoxKey("run finished", Text("Finished")),
                          chart::BoxKey("run stopped", Text("Stopped early")),
                          chart::BoxKey("run running", Text("Running")),
                          chart::BoxKey("fire", Text("Alert"))});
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

Markup graphCards(const dashData& data) {
    return Write("{}{}{}{}{}", runningNow(data), activity(data), timeline(data),
                 logActivity(data.Charts), process(data.Charts));
}

// ---- The lists: what ran and fired, date ranges, the network and the log

constexpr size_t runsInSight = 10;
constexpr size_t firingsInSight = 5;
constexpr size_t recentLines = 8;

// The first items of a list. The others are folded away.
template <class Item, class Drawer>
Markup folded(const std::vector<Item>& items, size_t inSight, const std::string& noun,
              const Drawer& draw) {
    const std::span<const Item> all(items);
    if (all.size() <= inSight) return draw(all);
    const auto earlier = all.subspan(inSight);
    return Write(R"({}<details id="earlier-{}s"><summary id="more-{}s">{}</summary>{}</details>)",
                 draw(all.first(inSight)), noun, noun,
                 look::Counted(std::ssize(earlier), "earlier " + noun), draw(earlier));
}

Markup stamp(WallTime time, const chart::Period& period) {
    return Write(R"(<time title="{}">{}</time>)", look::FullText(time, period.Zone),
                 look::WhenSaid(time, period.Now, period.Zone));
}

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

Markup timersRan(const dashData& data, Width width) {
    const auto now = data.Period.Now;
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

Markup alertsFired(const dashData& data) {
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
        if (number > helper.Counts.Dates || (dates.From == 0 && dates.Until == 0)) continue;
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

Markup onTheNetwork(const dashData& data) {
    const auto found = GroupDiscovered(data.Config);
    if (!found) return {};
    const size_t count = found->Found.size() + found->Direct.size();
    if (count == 0) return {};
    const auto scanned = found->At == WallTime{}
                             ? "Not scanned yet"
                             : "Scanned " + look::Since(found->At, data.Period.Now);
    return Draw(
        Card{"On the network"},
        Write(R"(<div class="split"><div><p>{} can be added</p><small>{}</small></div>)"
              R"(<a class="button secondary" id="show-found" href="/devices">Show them</a></div>)",
              count, found->Running ? "Scanning…" : scanned));
}

Markup recentLog(const dashData& data) {
    return Draw(
        Card{"Recent log",
             Markup(R"(<a class="small" id="whole-log" href="/logs">The whole log</a>)"),
             Width::Wide},
        Write(R"(<div class="log recent">{}</div>)",
              LogLines(data.Config.Logs.Since(0, {}, recentLines).Lines, data.Config.Zone)));
}

Markup listCards(const dashData& data) {
    const auto lists =
        Write("{}{}{}", alertsFired(data), dateRanges(data.Helper), onTheNetwork(data));
    const auto runs = timersRan(data, lists.IsEmpty() ? Width::Wide : Width::Major);
    return Write("{}{}{}",
                 look::When(!lists.IsEmpty(), Write(R"(<div class="stack {}">{}</div>)",
                                                    runs.IsEmpty() ? "wide" : "minor", lists)),
                 runs, recentLog(data));
}

// ---- The page

// static/app.js changes it when no answer comes.
Markup live(const dashData& data, const Markup& attributes = {}) {
    return Write(R"(<p id="live" class="badge"{}>Live · <time>{}</time></p>)", attributes,
                 look::ClockText(data.Period.Now, data.Period.Zone));
}

Markup head(const dashData& data) {
    const auto link = [&](const chart::Range& range) {
        const bool shown = range.Span == data.Period.Range.Span;
        return Write(R"(<a href="/?range={}"{}>{}</a>)", range.Name(),
                     look::When(shown, Markup(R"( aria-current="true")")), range.Name());
    };
    return look::Head(
        "Dashboard", live(data),
        Write(R"(<div class="ranges" role="group" aria-label="Time that the graphs show">{}</div>)",
              look::Each(chart::Ranges(data.Window), link)));
}

Markup unsavedNotice(const std::string& why) {
    if (why.empty()) return {};
    return look::Notice(look::Tone::Bad,
                        Format("The helper works, but it can’t save changes: {}. "
                               "It saves everything as soon as the disk allows it.",
                               why));
}

Markup cards(const dashData& data) {
    return Write(R"(<div id="cards" class="stack" hx-trigger="every 5s" )"
                 R"(hx-get="/part/dashboard?range={}" hx-swap="outerHTML" hx-disinherit="*">)"
                 R"({}{}<div class="cards">{}{}{}</div></div>)",
                 data.Period.Range.Name(), unsavedNotice(data.Status.Unsaved), dashboardTiles(data),
                 graphCards(data), statusCards(data), listCards(data));
}

http::Response redrawn(Frame& frame, Visit& visit) {
    return visit.IsHtmx() ? DashboardPart(frame, visit) : visit.Redirect("/");
}

}  // namespace

http::Response DashboardPage(Frame& frame, Visit& visit) {
    if (!frame.Config.Store.WizardDone()) return visit.Redirect("/wizard");
    const dashData data(frame.Config, frame.Graphs, visit.Value("range"));
    return frame.Render({.Title = "Dashboard", .Tab = Tab::Dashboard, .Head = head(data)},
                        cards(data));
}

http::Response DashboardPart(Frame& frame, Visit& visit) {
    const dashData data(frame.Config, frame.Graphs, visit.Value("range"));
    auto part = cards(data);
    part += live(data, Markup(R"( hx-swap-oob="true")"));
    return Fragment(std::move(part));
}

http::Response CancelTimer(Frame& frame, Visit& visit) {
    const auto& config = frame.Config;
    const auto timer = ParseNumber<int>(visit.Request.PathValue("n"));
    if (!config.Cancel || !timer) return http::PlainText(404, "no such timer");
    const auto cancelled = config.Cancel(*timer);
    config.Logf(cancelled ? Format("ui: cancelled timer {}", *timer)
                          : Format("ui: cancel timer {}: {}", *timer, cancelled.error()));
    return redrawn(frame, visit);
}

http::Response RestartDriver(Frame& frame, Visit& visit) {
    const auto& config = frame.Config;
    const auto driver = visit.Value("driver");
    // No driver's name has a control character. In the log, a line end would let the sender forge a
    // line.
    if (!config.RestartDriver || driver.empty() || HasControl(driver)) {
        return http::PlainText(404, "no such driver");
    }
    if (const auto restarted = config.RestartDriver(driver); !restarted) {
        config.Logf("ui: restart {}: {}", driver, restarted.error());
    }
    return redrawn(frame, visit);
}

}  // namespace tarnwel::ui::pages
