/*
 * Draws the dashboard and answers the requests that its buttons and its polling send. A request
 * builds one DashData, which takes the sample and reads the history, and the drawing functions
 * then read it as const, so that the tiles, cards and graphs of one answer share the same data.
 * The whole page and the part that htmx fetches both go through cards(), and the part adds a new
 * "Live" badge. The two actions, cancelling a timer and reconnecting a driver, do their work first
 * and then hand over to redrawn(), which builds a new DashData for htmx or redirects a plain form.
 */
#include "internal/ui/pages/dashboard.h"

#include <algorithm>

#include "base/join.h"
#include "internal/ui/look/words.h"
#include "internal/ui/pages/controls.h"
#include "internal/ui/pages/pages.h"

namespace tarnwel::ui::pages {
namespace {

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
    // A default WallTime means the history has no beginning yet. It has to be tested first, or
    // std::min would compare it as if it were a real time. With events since 09:00 and a start at
    // 10:00 the graphs begin at 09:00.
    return events.Since == WallTime{} ? started : std::min(events.Since, started);
}

ui::Status statusOf(const ui::Config& config, const history::Recorder& graphs) {
    auto status = config.Status();
    // One notice has room for one reason. The configuration's own comes first, and the recorder's
    // fills in when that is empty.
    if (status.Unsaved.empty()) status.Unsaved = graphs.Unsaved();
    return status;
}

// The content of a card that has nothing to list.
Markup emptyCard(std::string_view icon, const Markup& why, const Markup& button = {}) {
    return Write(R"(<div class="empty">{}<p>{}</p>{}</div>)", look::Puck(icon), why, button);
}

// ---- The tiles, and the status of the Matter helper and the HomeKit bridge

const char* pairedWord(bool paired) { return paired ? "Paired" : "Not paired"; }
Tone pairedTone(bool paired) { return paired ? Tone::Ok : Tone::Off; }
Markup pairedPill(bool paired) { return Pill(pairedWord(paired), pairedTone(paired)); }

// The order matters: bridgeTile reads the devices at index 0 and the cameras at index 1, and
// bridgeCard appends its child bridges after them.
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
bool bridgeIsDown(const DashData& data) {
    // A fault counts even while the bridge still has a status. Without a fault, a missing status
    // counts when the running configuration has the bridge on, so a bridge that is switched off
    // isn't down.
    return !data.Status.BridgeFault.empty() || (!data.Status.Bridge && data.Config.Running.Bridge);
}

int64_t countSilent(const BridgeStatus& bridge) {
    return std::ranges::count_if(bridge.Drivers, [](const health::Status& driver) {
        return driver.State == health::State::NoResponse || driver.State == health::State::Crashed;
    });
}

Tile bridgeTile(const DashData& data) {
    const auto& bridge = data.Status.Bridge;
    // The tile starts out as the one for a bridge that is off, and the branches below overwrite
    // it. If neither applies, it stays that way.
    Tile tile{"HomeKit bridge", "Off", Tone::Off,
              Markup(R"(<a id="bridge-on" href="/settings">Turn it on</a>)"), Puck("waypoints")};
    // This test comes before the one for a status, since a bridge with a fault can have both. The
    // other way round, such a tile would show its pairing and hide the fault.
    if (bridgeIsDown(data)) {
        tile.Value = "Not running";
        tile.Tone = Tone::Bad;
        tile.Line = Markup(R"(<a id="why-no-bridge" href="/logs?q=bridge">See the log</a>)");
    } else if (bridge) {
        tile.Value = pairedWord(bridge->Paired);
        tile.Tone = pairedTone(bridge->Paired);
        const auto contents = contentsOf(*bridge);
        tile.Line = Write("{}, <span>{}</span>", contents[0], contents[1]);
        // Silent drivers take the place of the device and camera counts, while the tile's value
        // goes on showing the pairing. The verb follows the number: "doesn’t" for 1, "don’t" for
        // 2.
        if (const auto silent = countSilent(*bridge); silent > 0) {
            tile.Line = Pill(Format("{} {} answer", Counted(silent, "device"),
                                    silent == 1 ? "doesn’t" : "don’t"),
                             Tone::Warn);
        }
    }
    return tile;
}

Markup helperTiles(const DashData& data) {
    // The ring and "3 of 10" come from the sample just taken, but the peak comes from the charts
    // and so depends on the range that the visitor chose.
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

Tile uptimeTile(const DashData& data) {
    // Counted back from now, since the clock may have been set after the start.
    const auto now = data.Config.Clock.Now();
    // The monotonic clock gives the time that has passed, and the wall clock gives where to count
    // back from. If it is 12:00 now and two hours have passed, this says 10:00, even if the wall
    // clock showed another year at the start.
    const auto started = now.Wall - (now.Mono - data.Config.Started.Mono);
    return {"Uptime", data.Uptime, Tone::Plain,
            Write("since <span>{}</span>", look::ClockText(started, data.Period.Zone)),
            Puck("activity")};
}

Markup matterCard(const DashData& data) {
    const auto& status = data.Status;
    // The separator stands in front of an address, so the list can follow the interface's name
    // directly, and without addresses no stray dot remains.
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

Markup driverRow(const DashData& data, const health::Status& driver, size_t number) {
    auto notes = Trouble(driver);
    // The crash count shows whatever state the driver is in now, so a driver that recovered keeps
    // its note. The text of the panic is in the tooltip.
    if (driver.Panics > 0) {
        notes += Write(R"(<small title="{}">crashed {}</small>)", driver.PanicText,
                       Counted(driver.Panics, "time"));
    }
    Markup restart;
    // The button needs both a driver that can restart and a callback that does it. The hidden
    // field carries the driver's name, which RestartDriver reads back as "driver". The row number
    // just keeps the button's id unique.
    if (driver.Restart && data.Config.RestartDriver) {
        restart = CardAction(
            data, "/drivers/restart",
            Write(
                R"({}<button class="quiet" id="restart-{}" aria-label="Reconnect {}">)"
                R"(<span class="idle">Reconnect</span><span class="busy">Reconnecting…</span></button>)",
                look::Hidden("driver", driver.Name), number, driver.Name));
    }
    // A driver that has never worked has a default LastOK, and its time cell stays empty instead
    // of counting from that value.
    return Write(R"(<tr><th scope="row">{}{}</th><td>{}</td><td class="muted"><time>{}</time></td>)"
                 R"(<td class="end">{}</td></tr>)",
                 driver.Name, notes, StatePill(driver.State),
                 driver.LastOK == WallTime{} ? "" : look::Since(driver.LastOK, data.Period.Now),
                 restart);
}

Markup driverTable(const DashData& data, const BridgeStatus& bridge) {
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

// The line break is part of the result, so callers can put this right behind other text and get
// nothing extra when there is no fault.
Markup faultLine(const std::string& fault) {
    return look::When(!fault.empty(), Write("<br><small>{}</small>", fault));
}

Markup bridgeCard(const DashData& data) {
    const auto& bridge = data.Status.Bridge;
    const auto down = Pill("Not running", Tone::Bad);
    const auto card = [](const Markup& state) {
        return Card{"HomeKit bridge", state, Width::Major, "bridge"};
    };
    // The cases go from no status to a full one: on but without a status, then off, then a bridge
    // with a status. The code after the second return relies on this when it dereferences bridge.
    if (!bridge && data.Config.Running.Bridge) {
        const auto advice = Write(
            R"(It couldn’t start. The <a id="bridge-log" href="/logs?q=bridge">log</a> says why.{})",
            faultLine(data.Status.BridgeFault));
        return Draw(card(down), emptyCard("waypoints", advice));
    }
    if (!bridge) {
        const Markup advice(
            "The bridge brings devices into Home that can’t get there by themselves. "
            R"(Turn it on under <a id="bridge-settings" href="/settings">Settings</a>.)");
        return Draw(card(Pill("Off", Tone::Off)), emptyCard("waypoints", advice));
    }
    // Starts with the two counts and adds the child bridges, which gives a line such as "1 device
    // · 1 camera · child bridge Garage (not paired)".
    auto facts = contentsOf(*bridge);
    for (const auto& child : bridge->Children) {
        facts.push_back("child bridge " + child.Name + (child.Paired ? "" : " (not paired)"));
    }
    // There is a status at this point, so this comes down to whether BridgeFault has text. The
    // card then replaces the port and the pairing, but still lists the drivers with their last
    // known states.
    const bool isDown = bridgeIsDown(data);
    const auto port = isDown ? "Not reachable" : Format("TCP port {}", bridge->Port);
    return Draw(card(isDown ? down : pairedPill(bridge->Paired)),
                Write("<small>{} · {}</small>{}{}", port, JoinTexts(facts, " · "),
                      faultLine(data.Status.BridgeFault), driverTable(data, *bridge)));
}

// Without a helper its two tiles are left out, which makes four tiles instead of six.
Markup dashboardTiles(const DashData& data) {
    return Write(R"(<ul class="tiles">{}{}{}{}{}</ul>)", Draw(matterTile(data.Status)),
                 Draw(bridgeTile(data)), data.Config.Helper ? helperTiles(data) : Markup(),
                 Draw(runsTile(data.Timeline)), Draw(uptimeTile(data)));
}

Markup statusCards(const DashData& data) { return matterCard(data) += bridgeCard(data); }

// ---- The page

// static/app.js changes it when no answer comes.
Markup live(const DashData& data, const Markup& attributes = {}) {
    // The badge is in the page's head, outside #cards. DashboardPart passes an attribute that lets
    // htmx find it by its id and replace it there, so the id must stay the same in both places.
    return Write(R"(<p id="live" class="badge"{}>Live · <time>{}</time></p>)", attributes,
                 look::ClockText(data.Period.Now, data.Period.Zone));
}

Markup head(const DashData& data) {
    const auto link = [&](const chart::Range& range) {
        // Compares with the range that chart::Pick settled on, not with the text of the request,
        // so the marked link is the range that the graphs really use.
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

Markup cards(const DashData& data) {
    // The element replaces itself every five seconds. The answer therefore has to bring the same
    // id and hx attributes again, or the polling would end after one round. The range in the
    // address keeps the visitor's choice, and hx-disinherit keeps elements inside from inheriting
    // this one's swap settings.
    return Write(R"(<div id="cards" class="stack" hx-trigger="every 5s" )"
                 R"(hx-get="/part/dashboard?range={}" hx-swap="outerHTML" hx-disinherit="*">)"
                 R"({}{}<div class="cards">{}{}{}</div></div>)",
                 data.Period.Range.Name(), unsavedNotice(data.Status.Unsaved), dashboardTiles(data),
                 GraphCards(data), statusCards(data), ListCards(data));
}

// Finishes an action. htmx gets the cards as the direct answer to its POST, drawn from a new
// sample that is taken after the action. A form sent without scripts goes back to the page.
http::Response redrawn(Frame& frame, Visit& visit) {
    return visit.IsHtmx() ? DashboardPart(frame, visit) : visit.Redirect("/");
}

}  // namespace

// Members are initialized in the order in which the struct declares them, whatever the order here,
// and later ones use earlier ones: Period needs Window, Charts needs Period and Events, Timeline
// needs Helper too. Sample() has to run before the history is read, so that the events and graphs
// include it. Config is kept as a reference and must outlive this object.
DashData::DashData(const ui::Config& config, history::Recorder& graphs, std::string_view range)
    : Config(config),
      Status(statusOf(config, graphs)),
      Helper(graphs.Sample()),
      Window(graphs.History.Window),
      Period(chart::Pick(Window, range), config.Now(), config.Zone),
      Events(graphs.History.Events()),
      Charts(ChartsOf(graphs.History, Period, beginningOf(Events, config), graphs.Cores())),
      Timeline(TimelineOf(Events, Period, Helper)),
      Uptime(look::Uptime(config.Clock.Now().Mono - config.Started.Mono)) {}

Markup CardAction(const DashData& data, std::string_view path, const Markup& content,
                  const Markup& attributes) {
    // The form has both action and hx-post, so it works without scripts too. The hidden range lets
    // the handler redraw the range on show. A handler for such a path has to answer htmx with the
    // whole #cards element, as redrawn() does. The extra attributes land on the form itself, for
    // example an hx-confirm.
    return Write(R"(<form method="post" action="{}" hx-post="{}" hx-target="#cards" )"
                 R"(hx-swap="outerHTML"{}>{}{}</form>)",
                 path, path, attributes, look::Hidden("range", data.Period.Range.Name()), content);
}

http::Response DashboardPage(Frame& frame, Visit& visit) {
    // Comes before DashData is made, so a visit that ends in the wizard takes no sample.
    if (!frame.Config.Store.WizardDone()) return visit.Redirect("/wizard");
    const DashData data(frame.Config, frame.Graphs, visit.Value("range"));
    return frame.Render({.Title = "Dashboard", .Tab = Tab::Dashboard, .Head = head(data)},
                        cards(data));
}

http::Response DashboardPart(Frame& frame, Visit& visit) {
    const DashData data(frame.Config, frame.Graphs, visit.Value("range"));
    auto part = cards(data);
    // htmx takes this second element out of the answer and puts it in place of the old badge.
    // Without it the cards would be new but the time beside "Live" would stand still.
    part += live(data, Markup(R"( hx-swap-oob="true")"));
    return Fragment(std::move(part));
}

http::Response CancelTimer(Frame& frame, Visit& visit) {
    const auto& config = frame.Config;
    const auto timer = ParseNumber<int>(visit.Request.PathValue("n"));
    // This answers 404 for a path whose number doesn't parse, such as /timers/x/cancel, and when
    // there is no callback to cancel with. A number that parses but that Cancel rejects goes on,
    // gets logged with its error, and the cards are drawn again.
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
    // A failure goes to the log and not into the answer. The visitor gets the redrawn cards either
    // way, where the driver's row shows its state.
    if (const auto restarted = config.RestartDriver(driver); !restarted) {
        config.Logf("ui: restart {}: {}", driver, restarted.error());
    }
    return redrawn(frame, visit);
}

}  // namespace tarnwel::ui::pages
