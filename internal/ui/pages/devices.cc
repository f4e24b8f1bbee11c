/*
 * Draws the pages "Devices" and "Add a device" and the block of discovered devices that both
 * browser polling and a new scan replace. GroupDiscovered sorts what was found on the network by
 * what can be done with it, and both pages start from its groups. The bridge's card lists each
 * separately paired server with its devices, and notes which settings pages it has linked so that
 * the remaining camera pages can follow. The integrations from the configuration supply the cards
 * to add, manage or remove devices.
 */
#include <algorithm>
#include <set>

#include "base/plural.h"
#include "base/text.h"
#include "internal/ui/homeview/links.h"
#include "internal/ui/look/words.h"
#include "internal/ui/pages/controls.h"
#include "internal/ui/pages/pages.h"

namespace tarnwel::ui::pages {
namespace {

using cards::Integration;
using discover::Entry;
using discover::Status;
using html::Write;
using look::Card;
using look::Each;
using look::LinkButton;
using look::Pill;
using look::Style;
using look::Tone;
using look::When;
using look::Width;

// Finds the first integration that lists the entry's driver. The result points into
// config.Integrations and is good only as long as that list isn't changed. Null means that the
// entry can't be added or that no card handles it.
const cards::Integration* cardFor(const Config& config, const Entry& entry) {
    const bool addable = entry.Status == Status::CanBridge || entry.Status == Status::NeedsAccount;
    if (!addable || entry.Driver.empty()) return nullptr;
    for (const auto& card : config.Integrations) {
        if (std::ranges::find(card.Drivers, entry.Driver) != card.Drivers.end()) return &card;
    }
    return nullptr;
}

// Both signs are needed, as other accessories also have keys with this prefix.
bool isOwnBridge(const Entry& entry) {
    return entry.Key.starts_with("hap:") && entry.Brand == "Tarnwel";
}

// These are the words for people; rest() also uses discover::Text for the CSS class. A value
// outside the cases falls back to that text.
std::string_view statusText(Status status) {
    switch (status) {
        case Status::PairDirectly: return "add in Home";
        case Status::CanBridge: return "can add";
        case Status::NeedsAccount: return "needs account";
        case Status::Bridged: return "in Pendrake";
        case Status::InHome: return "in Home";
        case Status::OtherHome: return "another home";
        case Status::Unsupported: return "not supported";
    }
    return discover::Text(status);
}

// Tries the name, then the model, then the brand. Blanks count as empty, so a name of one space
// with the model "X1" gives "X1". The chosen text is returned with its own blanks.
std::string nameOf(const Entry& entry) {
    for (const auto* name : {&entry.Name, &entry.Model, &entry.Brand}) {
        if (!Trim(*name).empty()) return *name;
    }
    return "No name";
}

Markup makerOf(const FoundDevice& found) {
    return Write(R"(<span class="maker">{}{}</span>)", Picture(found.Card->Icon),
                 found.Entry.Brand);
}

// The key is written as hex because it may hold characters, such as a colon, that are awkward in
// an id. The same device keeps its id when the block is redrawn. The hidden span names the device,
// as many links share one label.
Markup addLink(const FoundDevice& found, std::string_view label) {
    const auto& entry = found.Entry;
    return Write(
        R"(<a class="button" id="add-{}" href="{}">{}<span class="unseen">: {}</span></a>)",
        Hex(AsBytes(entry.Key)), CardPath(found.Card->ID, "addr", entry.Addr), label,
        nameOf(entry));
}

Markup directTable(const std::vector<Entry>& devices) {
    return Table({"Device", "Maker", "Model"}, Each(devices, [](const Entry& entry) {
                     return Write(R"(<tr><th scope="row">{}</th><td>{}</td><td>{}</td></tr>)",
                                  nameOf(entry), entry.Brand, entry.Model);
                 }));
}

Markup foundRow(const FoundDevice& found) {
    const auto& entry = found.Entry;
    // A device that needs an account gets the same link as the others, but its label says that
    // signing in comes first.
    return Write(
        R"(<tr><th scope="row">{}</th><td>{}</td><td><code>{}</code></td><td class="end">{}</td></tr>)",
        nameOf(entry), makerOf(found), entry.Addr,
        addLink(found, entry.Status == Status::NeedsAccount ? "Sign in" : "Add"));
}

// Gives cells without a row, so that ours() can use them alone and rest() can put the status in
// front.
Markup plainCells(const Entry& entry) {
    return Write(R"(<th scope="row">{}</th><td>{}</td><td><code>{}</code></td>)", nameOf(entry),
                 entry.Brand, entry.Addr);
}

Markup found(const std::vector<FoundDevice>& devices) {
    if (devices.empty()) return {};
    return Write("<h3>Can add through the helper</h3>{}",
                 Table({"Device", "Maker", "Address", ""}, Each(devices, foundRow)));
}

Markup direct(const std::vector<Entry>& devices) {
    if (devices.empty()) return {};
    return Write(R"(<div><h3>Add straight to Home</h3>
<p class="small muted">These work with Apple Home on their own. In the Home app tap <b>+</b>,
<b>Add Accessory</b>, and scan the code on the device. <a id="direct-help" href="/add">More help</a></p></div>{})",
                 directTable(devices));
}

Markup ours(const std::vector<Entry>& devices) {
    if (devices.empty()) return {};
    const auto rows =
        Each(devices, [](const Entry& entry) { return Write("<tr>{}</tr>", plainCells(entry)); });
    return Write(
        R"(<details id="ours"><summary id="ours-title">Already in Pendrake ({})</summary>{}</details>)",
        devices.size(), Table({"Device", "Maker", "Address"}, rows));
}

// Collects what calls for no action, including devices that could be added in principle but have
// no matching card.
Markup rest(const std::vector<Entry>& devices) {
    if (devices.empty()) return {};
    const auto rows = Each(devices, [](const Entry& entry) {
        return Write(R"(<tr><td><span class="pill st-{}">{}</span></td>{}</tr>)",
                     discover::Text(entry.Status), statusText(entry.Status), plainCells(entry));
    });
    return Write(R"(<details id="rest"><summary id="rest-title">Nothing to do ({})</summary>{}
<div class="scroll" id="rest-table" tabindex="0" role="region" aria-label="Devices with nothing to do">{}</div></details>)",
                 devices.size(),
                 Small("Already in Home, in another home, or not something the helper supports."),
                 Table({"Status", "Device", "Maker", "Address"}, rows));
}

// There is no scan button while a scan runs. Otherwise the button's answer replaces the whole
// block, not just this line.
Markup scanLine(const DiscoveredView& view, WallTime now) {
    if (view.Running) {
        return Write(
            R"(<div class="split scan"><span class="pill warn waiting">Scanning…</span></div>)");
    }
    // The default time stands for no scan yet and would make no sense as an age.
    return Write(
        R"(<div class="split scan"><p class="muted">{}</p>
<form hx-post="/discover" hx-target="#discovered" hx-swap="outerHTML">{}</form></div>)",
        view.At == WallTime() ? "Not scanned yet." : "Scanned " + look::Since(view.At, now) + ".",
        Draw(look::Button{.Label = "Scan now", .Style = Style::Secondary, .ID = "scan"}));
}

Markup lists(const DiscoveredView& view, WallTime now) {
    // Saying "Nothing new" needs proof that a scan found something. With just the own bridge
    // found, Own is 1 and the sentence appears; with all groups empty it doesn't, as nothing may
    // have been scanned.
    const bool known = view.Own > 0 || !view.Ours.empty() || !view.Rest.empty();
    const bool nothingNew = known && view.Found.empty() && view.Direct.empty();
    return Write("{}{}{}{}{}{}", scanLine(view, now), found(view.Found), direct(view.Direct),
                 ours(view.Ours), rest(view.Rest),
                 When(nothingNew, Paragraph("Nothing new to add.")));
}

// The block with all lists. It redraws itself while a scan runs.
Markup discoveredBlock(const std::optional<DiscoveredView>& view, WallTime now) {
    // No view means that discovery is off, which differs from a view with empty lists. The block
    // keeps its id in both cases, so later swaps still find it.
    if (!view) {
        return Write(R"(<div id="discovered"><p class="muted">Discovery is off. Turn it on in
<a href="/settings">Settings</a> to see what's on the network and what the helper can bring into Home.</p></div>)");
    }
    // Each reply replaces the block together with these attributes, so the first reply without
    // them ends the polling. The last one keeps the elements inside, such as the scan form, from
    // inheriting the others.
    const auto polling = Write(
        R"(hx-get="/part/discovered" hx-trigger="every 2s" hx-swap="outerHTML" hx-disinherit="*")");
    return Write(R"(<div id="discovered" class="fields" {}>{}</div>)", When(view->Running, polling),
                 lists(*view, now));
}

// ---- The page "Devices"

// Draws the links to settings pages, and remembers where they lead.
class gears {
public:
    explicit gears(const Config& config) : links(config) {}

    // Has a side effect: the path is noted for LedTo. Without a settings page it returns nothing
    // and notes nothing.
    Markup For(const ui::Device& device) {
        const auto path = links.For(device);
        if (path.empty()) return {};
        linked.insert(path);
        return Write(
            R"(<a class="gear" href="{}" title="Settings" aria-label="Settings for {}">{}</a>)",
            path, device.Name, look::Icon("settings"));
    }

    // Tells only about links drawn so far, so ask after the calls to For.
    bool LedTo(const std::string& path) const { return linked.contains(path); }

private:
    const homeview::SettingsLinks links;
    std::set<std::string> linked;
};

Markup state(const ui::Device& device) {
    using enum health::State;
    // Answers has three states: unset while nothing is known, true and false. A working device
    // gets plain text instead of a pill, so the others stand out.
    if (!device.Answers) return StatePill(Starting);
    return *device.Answers ? look::Text(health::Text(OK)) : StatePill(NoResponse);
}

// Takes the gears by mutable reference because drawing a row records its link. An empty list gives
// no markup, not even a heading.
Markup deviceRows(const std::vector<ui::Device>& devices, gears& gears) {
    if (devices.empty()) return {};
    const auto rows = Each(devices, [&](const ui::Device& device) {
        return Write(
            R"(<tr><th scope="row">{}</th><td>{}</td><td>{}</td><td>{}</td><td class="end">{}</td></tr>)",
            device.Name, device.Maker, device.Model, state(device), gears.For(device));
    });
    return Write("<details open><summary>{}</summary>{}</details>",
                 Plural(devices.size(), "device", "devices"),
                 Table({"Name", "Maker", "Model", "State", ""}, rows));
}

// Something that is paired in the home app separately.
struct server {
    // This and the next two are views, so the strings behind them must live until draw has
    // returned.
    std::string_view Name;
    std::string_view Icon;
    std::string_view What;
    bool Paired = false;
    Markup Gear;
    // Stands below the server's own line but inside the same list item.
    Markup Below;
};

// An unpaired server also gets a link to the pairing page beside its pill.
Markup draw(const server& server) {
    const auto state =
        server.Paired ? Pill("paired", Tone::Ok)
                      : Write(R"({}<a href="/pair">Pair it</a>)", Pill("not paired", Tone::Off));
    return Write(
        R"(<li><div class="server"><div class="who">{}<div><h3>{}</h3><small>{}</small></div>{}</div>
<p class="row">{}</p></div>{}</li>)",
        look::Puck(server.Icon), server.Name, server.What, server.Gear, state, server.Below);
}

// Links to the camera pages that no gear leads to.
Markup otherCameraPages(const Config& config, const gears& gears) {
    Markup lines;
    for (const auto& camera : config.Cameras) {
        const auto path = homeview::CameraPath(camera.Key);
        // Skips a camera whose page already has a gear, so that it isn't linked twice.
        if (gears.LedTo(path)) continue;
        lines += Write(R"(<li><a href="{}">{}: camera settings</a></li>)", path, camera.Name);
    }
    return lines;
}

Markup onTheBridge(const Config& config) {
    // Kept as a local value, since the bridge below and the names given to draw refer into it.
    const auto status = config.Status();
    const auto& bridge = status.Bridge;
    // On without a status means that the start failed. This must be asked before the plain check
    // below, which would call the bridge off.
    if (!bridge && config.Running.Bridge) {
        return Write(
            R"(<p>The HomeKit bridge couldn’t start. The <a href="/logs?q=bridge">log</a> says why.<br><small>{}</small></p>)",
            status.BridgeFault);
    }
    if (!bridge) {
        return Write(
            R"(<p class="muted">The HomeKit bridge is off. Turn it on in <a href="/settings">Settings</a>.</p>)");
    }
    // One object serves the whole list, so it knows all links by the time the remaining cameras
    // are drawn.
    gears gears(config);
    // The main bridge says when it has no devices. A child bridge without any just shows its line.
    auto lines = draw({.Name = "Bridge",
                       .Icon = "network",
                       .Paired = bridge->Paired,
                       .Below = bridge->Devices.empty() ? Small("No devices yet.")
                                                        : deviceRows(bridge->Devices, gears)});
    for (const auto& child : bridge->Children) {
        lines += draw({.Name = child.Name,
                       .Icon = "network",
                       .What = "child bridge",
                       .Paired = child.Paired,
                       .Below = deviceRows(child.Devices, gears)});
    }
    for (const auto& camera : bridge->Cameras) {
        lines += draw({.Name = camera.Name,
                       .Icon = "cctv",
                       .What = "camera",
                       .Paired = camera.Paired,
                       .Gear = gears.For({.Key = camera.Key, .Name = camera.Name})});
    }
    // By now all gears have been drawn, which otherCameraPages depends on.
    return Write(R"(<ul class="list">{}{}</ul>)", lines, otherCameraPages(config, gears));
}

// ---- The page "Add a device"

Markup directCard(const std::vector<Entry>& devices, Width width) {
    if (devices.empty()) return {};
    return Draw(Card{.Title = "Ready to add straight to Home", .Width = width},
                Write(R"({}
<ol class="steps">
<li>In the Home app, tap <b>+</b>, then <b>Add Accessory</b>.</li>
<li>Scan the code on the device, its box or its manual.</li>
<li>No code at hand? Pick it under <b>More options</b>.</li>
</ol>
<p class="note small muted">Nothing is reset.</p>)",
                      directTable(devices)));
}

Markup foundCard(const std::vector<FoundDevice>& devices, Width width) {
    if (devices.empty()) return {};
    const auto row = [](const FoundDevice& found) {
        return Write(R"(<tr><th scope="row">{}</th><td>{}</td><td class="end">{}</td></tr>)",
                     nameOf(found.Entry), makerOf(found), addLink(found, "Add"));
    };
    return Draw(Card{.Title = "Found at home", .Width = width},
                Table({"Device", "Maker", ""}, Each(devices, row)));
}

// Gives nothing when discovery is off or there is nothing to add, so the page then begins with its
// sections.
Markup discovered(const Config& config) {
    const auto view = GroupDiscovered(config);
    if (!view || (view->Direct.empty() && view->Found.empty())) return {};
    // A card that stands alone takes the full width; two share the row.
    const auto width = view->Direct.empty() || view->Found.empty() ? Width::Wide : Width::Half;
    return Write(R"(<div class="cards">{}{}</div>)", directCard(view->Direct, width),
                 foundCard(view->Found, width));
}

// An integration with several ways to start gets a button for each, with the field and value in
// the link. Otherwise a single button opens its card. Removing is drawn in the danger style either
// way.
Markup buttons(const Integration& card) {
    const auto style = card.Removes ? Style::Danger : Style::Secondary;
    if (card.Starts.empty()) return LinkButton(card.Button(), CardPath(card.ID), style);
    return Each(card.Starts, [&](const cards::Start& start) {
        return LinkButton(start.Label, CardPath(card.ID, start.Field, start.Value), style);
    });
}

Markup galleryCard(const Integration& card) {
    return Write(R"(<li class="card{}">{}<h3>{}</h3><p>{}</p>{}<div class="row">{}</div></li>)",
                 card.Removes ? " danger" : "", Picture(card.Icon), card.Name, card.About,
                 Done(card), buttons(card));
}

// The heading is drawn even without cards, so a caller that wants no empty section must check
// first, as AddPage does for two of its three.
Markup section(std::string_view title, const Markup& note, const Markup& cards) {
    return Write(R"(<div class="section"><h2>{}</h2>{}</div>{})", title, note,
                 When(!cards.IsEmpty(), Write(R"(<ul class="gallery">{}</ul>)", cards)));
}

}  // namespace

// Puts each entry into one group or, for the own bridge, just counts it. Returns nothing only if
// discovery isn't set up, which DiscoverPost relies on.
std::optional<DiscoveredView> GroupDiscovered(const Config& config) {
    if (!config.Discovered) return std::nullopt;
    // A copy that may be changed, so the entries can be moved out of it into the groups.
    auto discovery = config.Discovered();
    DiscoveredView view{.At = discovery.At, .Running = discovery.Running};
    for (auto& entry : discovery.Devices) {
        // Asked first, because an addable entry without a card has to fall through to Rest. The
        // card points into the configuration, so moving the entry doesn't affect it.
        if (const auto* card = cardFor(config, entry)) {
            view.Found.push_back({std::move(entry), card});
        } else if (entry.Status == Status::PairDirectly) {
            view.Direct.push_back(std::move(entry));
        } else if (entry.Status != Status::Bridged) {
            view.Rest.push_back(std::move(entry));
        } else if (isOwnBridge(entry)) {
            view.Own++;
        } else {
            view.Ours.push_back(std::move(entry));
        }
    }
    return view;
}

http::Response DevicesPage(Frame& frame, Visit& /*visit*/) {
    const auto& config = frame.Config;
    return frame.Render(
        {.Title = "Devices", .Tab = Tab::Devices},
        Write(R"(<div class="cards tops">{}{}{}</div>)",
              Draw(Card{.Title = "On the bridge", .Width = Width::Major}, onTheBridge(config)),
              Draw(Card{.Title = "Accounts", .Width = Width::Minor}, Accounts(config)),
              Draw(Card{.Title = "On the network", .Width = Width::Wide},
                   discoveredBlock(GroupDiscovered(config), config.Now()))));
}

// Answers the polling of the block. Once the scan has ended the markup comes without the polling
// attributes, and the requests stop.
http::Response DiscoveredPart(Frame& frame, Visit& /*visit*/) {
    return Fragment(discoveredBlock(GroupDiscovered(frame.Config), frame.Config.Now()));
}

http::Response DiscoverPost(Frame& frame, Visit& /*visit*/) {
    const auto& config = frame.Config;
    std::optional<DiscoveredView> view;
    // With Discovered set the view below has a value. If either handler is absent the view stays
    // empty, and the block says that discovery is off.
    if (config.Scan && config.Discovered) {
        config.Scan();
        view = GroupDiscovered(config);
        view->Running = true;  // the scan may not have begun yet, and the block must poll
    }
    return Fragment(discoveredBlock(view, config.Now()));
}

http::Response AddPage(Frame& frame, Visit& /*visit*/) {
    Markup manage;
    Markup makers;
    Markup removing;
    for (const auto& card : frame.Config.Integrations) {
        // A card without a Shown function is shown.
        if (card.Shown && !card.Shown()) continue;
        // Removing takes precedence: a card that both manages and removes lands in the last
        // section.
        auto& others = card.Manage ? manage : makers;
        (card.Removes ? removing : others) += galleryCard(card);
    }
    auto all = discovered(frame.Config);
    if (!manage.IsEmpty()) all += section("Make a virtual device", {}, manage);
    // Drawn even if no maker's card is shown, unlike the sections before and after it.
    all += section(
        "Add a device",
        Write(
            R"(<p class="muted">Some devices only talk to their maker's servers, so only signing in finds them.</p>)"),
        makers);
    if (!removing.IsEmpty()) all += section("Remove devices", {}, removing);
    return frame.Render({.Title = "Add a device", .Tab = Tab::Add}, all);
}

}  // namespace tarnwel::ui::pages
