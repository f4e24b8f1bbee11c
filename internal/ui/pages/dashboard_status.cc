// The dashboard's tiles, and the status cards of the Matter helper and the HomeKit bridge.
#include <algorithm>

#include "base/join.h"
#include "internal/health/status.h"
#include "internal/ui/look/words.h"
#include "internal/ui/pages/dashboard_cards.h"
#include "internal/ui/pages/pairing.h"

namespace tarnwel::ui::pages {
namespace {

using html::Write;
using look::Card;
using look::Counted;
using look::Fact;
using look::Puck;
using look::Text;
using look::Tile;
using look::Tone;
using look::Width;

const char* pairedWord(bool paired) { return paired ? "Paired" : "Not paired"; }
// Not being paired isn't treated as a fault here: it gets the Off tone, not Warn or Bad.
Tone pairedTone(bool paired) { return paired ? Tone::Ok : Tone::Off; }
Markup pairedPill(bool paired) { return look::Pill(pairedWord(paired), pairedTone(paired)); }

// The order and the length matter: bridgeTile reads entry 0 as the devices and entry 1 as the
// cameras, and bridgeCard appends its child bridges behind these two.
std::vector<std::string> contentsOf(const BridgeStatus& bridge) {
    return {Counted(std::ssize(bridge.Devices), "device"),
            Counted(std::ssize(bridge.Cameras), "camera")};
}

// Paired means that at least one fabric exists. The small line then counts the fabrics; without
// any it becomes the link to the pairing page.
Tile matterTile(const Status& status) {
    const bool paired = !status.Fabrics.empty();
    return {"Matter", pairedWord(paired), pairedTone(paired),
            paired ? Text(FabricCount(status.Fabrics.size()))
                   : Markup(R"(<a id="pair-matter" href="/pair">Pair it</a>)"),
            Puck("house-wifi")};
}

// Whether the main bridge isn't running although it is on.
bool bridgeIsDown(const dashData& data) {
    // Two cases count as down: a fault text, even if the bridge still has a status, and no status
    // although the running configuration has the bridge on. No fault, no status and the setting
    // off gives false, which the callers show as "Off".
    return !data.Status.BridgeFault.empty() || (!data.Status.Bridge && data.Config.Running.Bridge);
}

// Counts drivers, whatever their names. Failing doesn't count yet, since such a driver hasn't
// reached NoResponse: the states NoResponse, OK, Crashed, Failing and Starting give 2.
int64_t countSilent(const BridgeStatus& bridge) {
    return std::ranges::count_if(bridge.Drivers, [](const health::Status& driver) {
        return driver.State == health::State::NoResponse || driver.State == health::State::Crashed;
    });
}

// Starts with the tile of a bridge that is off and overwrites its value, tone and line when the
// bridge is down or running. The icon stays the same in all three cases.
Tile bridgeTile(const dashData& data) {
    const auto& bridge = data.Status.Bridge;
    Tile tile{"HomeKit bridge", "Off", Tone::Off,
              Markup(R"(<a id="bridge-on" href="/settings">Turn it on</a>)"), Puck("waypoints")};
    // This test has to come before the one for a status. A bridge can have both a status and a
    // fault, and would otherwise be shown as paired or unpaired instead of not running.
    if (bridgeIsDown(data)) {
        tile.Value = "Not running";
        tile.Tone = Tone::Bad;
        tile.Line = Markup(R"(<a id="why-no-bridge" href="/logs?q=bridge">See the log</a>)");
    } else if (bridge) {
        tile.Value = pairedWord(bridge->Paired);
        tile.Tone = pairedTone(bridge->Paired);
        const auto contents = contentsOf(*bridge);
        tile.Line = Write("{}, <span>{}</span>", contents[0], contents[1]);
        // A warning takes the place of the counts, so the tile keeps to one line. The tile's value
        // and tone still tell whether the bridge is paired.
        if (const auto silent = countSilent(*bridge); silent > 0) {
            tile.Line = look::Pill(Format("{} {} answer", Counted(silent, "device"),
                                          silent == 1 ? "doesn’t" : "don’t"),
                                   Tone::Warn);
        }
    }
    return tile;
}

// Gives two tiles in one piece of markup. The caller must check that there is a helper, as
// dashboardTiles does.
Markup helperTiles(const dashData& data) {
    // The value and the ring come from the same pair of numbers: 1 running of 8 reads "1 of 8",
    // with a ring for 12 percent. The peak belongs to the chosen range, so it can be above the
    // present number.
    const auto share = [&](const char* label, int64_t now, int64_t all, int64_t peak, Tone tone) {
        return Draw(Tile{label, Format("{} of {}", now, all), tone,
                         Write("peak {} in {}", peak, data.Period.Range.Name()),
                         look::Ring(look::Percent(now, all), tone)});
    };
    const auto& helper = data.Helper;
    // A running timer is normal and stays plain, while a single alert that shows is enough to turn
    // its tile to the warning tone.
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
    // The monotonic clock gives the time that has passed, and the wall clock only the present. If
    // the helper ran for 90 seconds and the clock was then set 24 hours ahead, this gives the new
    // time less 90 seconds; a wall time noted at the start would be a day off.
    const auto started = now.Wall - (now.Mono - data.Config.Started.Mono);
    return {"Uptime", data.Uptime, Tone::Plain,
            Write("since <span>{}</span>", look::ClockText(started, data.Period.Zone)),
            Puck("activity")};
}

// Builds the rows in the order they appear. Some are left out when they have nothing to say, while
// the settings API row stays and reads "off".
Markup matterCard(const dashData& data) {
    const auto& status = data.Status;
    const auto address = [](const std::string& text) { return Write(" · <code>{}</code>", text); };
    auto facts = Fact("Uptime", data.Uptime);
    // Each address brings its own leading dot, so an interface without addresses leaves no stray
    // separator before the line break.
    facts += Fact("Network", Write("{}{}<br>UDP port {}", status.Interface,
                                   look::Each(status.Addrs, address), status.Port));
    facts += Fact("Time zone", Write("{}<br>{}", status.TimeZone,
                                     look::ClockText(data.Period.Now, data.Period.Zone)));
    facts += Fact("Settings API", status.API.empty() ? "off" : status.API);
    if (!data.Config.Running.Ntfy.empty()) facts += Fact("ntfy", "on");
    // Adds one row per fabric, and none while unpaired, which agrees with the pill in the card's
    // title.
    for (const auto& fabric : status.Fabrics) {
        facts += Fact(Format("Fabric {}:", fabric.Index), FabricText(fabric));
    }
    return Draw(Card{"Matter helper", pairedPill(!status.Fabrics.empty()), Width::Minor},
                Write(R"(<dl class="facts">{}</dl><small class="note">)"
                      R"(A fabric is one pairing. One home often holds two.</small>)",
                      facts));
}

// Starting and Stopped leave the switch and share the Off tone with any value outside the enum.
// There is no default case, so a compiler that checks enum switches can point out a state added
// later.
Tone toneOf(health::State state) {
    using enum health::State;
    switch (state) {
        case OK: return Tone::Ok;
        case Failing: return Tone::Warn;
        case NoResponse:
        case Crashed: return Tone::Bad;
        case Starting:
        case Stopped: break;
    }
    return Tone::Off;
}

// The number is the driver's place in the list and goes into the button's id, so two drivers with
// the same name still get different ids. The form itself sends the name.
Markup driverRow(const dashData& data, const health::Status& driver, size_t number) {
    auto notes = look::When(!driver.Err.empty(), Write("<small>{}</small>", driver.Err));
    // The count is visible, and the text of the panic is in the tooltip. Both this note and the
    // error can appear under one name.
    if (driver.Panics > 0) {
        notes += Write(R"(<small title="{}">crashed {}</small>)", driver.PanicText,
                       Counted(driver.Panics, "time"));
    }
    Markup restart;
    // The button needs both a driver that can be restarted and a handler to do it. Otherwise the
    // last cell stays empty, which keeps the columns in line.
    if (driver.Restart && data.Config.RestartDriver) {
        restart = cardAction(
            data, "/drivers/restart",
            Write(
                R"({}<button class="quiet" id="restart-{}" aria-label="Restart {}">)"
                R"(<span class="idle">Restart</span><span class="busy">Restarting…</span></button>)",
                look::Hidden("driver", driver.Name), number, driver.Name));
    }
    // A LastOK that is still the default time leaves its cell empty, as there is no moment to
    // count from.
    return Write(R"(<tr><th scope="row">{}{}</th><td>{}</td><td class="muted"><time>{}</time></td>)"
                 R"(<td class="end">{}</td></tr>)",
                 driver.Name, notes, look::Pill(health::Text(driver.State), toneOf(driver.State)),
                 driver.LastOK == WallTime{} ? "" : look::Since(driver.LastOK, data.Period.Now),
                 restart);
}

// Has three outcomes: the table, nothing at all, or an invitation to add a first device. The last
// needs devices, cameras and child bridges to be empty as well as the drivers.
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
    // The number in the note comes from the health package's own constant, so the text follows
    // when that limit changes.
    return Write(R"(<table class="folds"><thead><tr><th>Driver</th><th>State</th>)"
                 R"(<th>Last worked</th><td></td></tr></thead><tbody>{}</tbody></table>)"
                 R"(<small class="note">After {} failed polls a driver’s accessories show )"
                 R"(No Response in Home.</small>)",
                 rows, health::FailsUntilNoResponse);
}

Markup faultLine(const std::string& fault) {
    return look::When(!fault.empty(), Write("<br><small>{}</small>", fault));
}

// Tells three cases apart in this order: on but without a status, off, and with a status. The last
// can still carry a fault, and then keeps its facts and drivers but shows "Not running".
Markup bridgeCard(const dashData& data) {
    const auto& bridge = data.Status.Bridge;
    const auto down = look::Pill("Not running", Tone::Bad);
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
        return Draw(Card{"HomeKit bridge", look::Pill("Off", Tone::Off), Width::Major},
                    emptyCard("waypoints", advice));
    }
    auto facts = contentsOf(*bridge);
    for (const auto& child : bridge->Children) {
        facts.push_back("child bridge " + child.Name + (child.Paired ? "" : " (not paired)"));
    }
    // The bridge has a status here, so only a fault text can make this true. The port is then
    // replaced too, giving for example "Not reachable · 0 devices · 0 cameras".
    const bool isDown = bridgeIsDown(data);
    const auto port = isDown ? "Not reachable" : Format("TCP port {}", bridge->Port);
    return Draw(Card{"HomeKit bridge", isDown ? down : pairedPill(bridge->Paired), Width::Major},
                Write("<small>{} · {}</small>{}{}", port, JoinTexts(facts, " · "),
                      faultLine(data.Status.BridgeFault), driverTable(data, *bridge)));
}

}  // namespace

// The third slot holds two tiles or none, so the list has six tiles with a helper and four
// without.
Markup dashboardTiles(const dashData& data) {
    return Write(R"(<ul class="tiles">{}{}{}{}{}</ul>)", Draw(matterTile(data.Status)),
                 Draw(bridgeTile(data)), data.Config.Helper ? helperTiles(data) : Markup(),
                 Draw(runsTile(data.Timeline)), Draw(uptimeTile(data)));
}

// Appends to the temporary that matterCard returns, so the Matter card comes first.
Markup statusCards(const dashData& data) { return matterCard(data) += bridgeCard(data); }

}  // namespace tarnwel::ui::pages
