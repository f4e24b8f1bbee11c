/*
 * Sorts the devices of a scan by what a person can do with them and draws the result as one HTML
 * block. GroupDiscovered asks the config for the discovery and moves each entry into a list, or
 * just counts it; DiscoveredBlock then draws the lists under a line about the scan. The element
 * with the id "discovered" is what both the scan button and the polling replace, so every answer
 * to them has to be the whole block.
 */
#include "internal/ui/pages/discovered.h"

#include <algorithm>

#include "base/text.h"
#include "internal/ui/look/blocks.h"
#include "internal/ui/look/words.h"
#include "internal/ui/pages/controls.h"

namespace tarnwel::ui::pages {
namespace {

using discover::Entry;
using discover::Status;
using html::Write;
using look::Each;
using look::When;

// Returns a pointer into config.Integrations, so it is good only while that list stays unchanged.
// Null means that nothing here can add the device, either because of its status or because no card
// lists its driver.
const cards::Integration* cardFor(const Config& config, const Entry& entry) {
    const bool addable = entry.Status == Status::CanBridge || entry.Status == Status::NeedsAccount;
    // The empty driver has to be turned away before the search, since a card may list an empty
    // name itself and would then match.
    if (!addable || entry.Driver.empty()) return nullptr;
    for (const auto& card : config.Integrations) {
        if (std::ranges::find(card.Drivers, entry.Driver) != card.Drivers.end()) return &card;
    }
    return nullptr;
}

// Both tests are needed: an entry with a "hap:" key but another brand belongs in Ours, and so does
// one of this brand under another kind of key. It is asked only about entries that are already
// Bridged.
bool isOwnBridge(const Entry& entry) {
    return entry.Key.starts_with("hap:") && entry.Brand == "Tarnwel";
}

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
    // Reached only for a value outside the cases above. Leaving out a default case lets the
    // compiler warn when a new status has no words here.
    return discover::Text(status);
}

// cardFor lets just two statuses through to Found, so “Add” here stands for CanBridge.
Markup foundRow(const FoundDevice& found) {
    const auto& entry = found.Entry;
    return Write(
        R"(<tr><th scope="row">{}</th><td>{}</td><td><code>{}</code></td><td class="end">{}</td></tr>)",
        NameOf(entry), MakerOf(found), entry.Addr,
        AddLink(found, entry.Status == Status::NeedsAccount ? "Sign in" : "Add"));
}

// Leaves out the row tags so that a caller can put a cell of its own in front, as rest does with
// the status. The headings given to Table must follow the same order.
Markup plainCells(const Entry& entry) {
    return Write(R"(<th scope="row">{}</th><td>{}</td><td><code>{}</code></td>)", NameOf(entry),
                 entry.Brand, entry.Addr);
}

// An empty list draws nothing, not even its heading; direct, ours and rest do the same.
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
                 DirectTable(devices));
}

Markup ours(const std::vector<Entry>& devices) {
    if (devices.empty()) return {};
    const auto rows =
        Each(devices, [](const Entry& entry) { return Write("<tr>{}</tr>", plainCells(entry)); });
    return Write(
        R"(<details id="ours"><summary id="ours-title">Already in Pendrake ({})</summary>{}</details>)",
        devices.size(), Table({"Device", "Maker", "Address"}, rows));
}

// The pill takes its CSS class from discover::Text but its wording from statusText, so changing
// the words here leaves the styling alone.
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

// While a scan runs there is no button, so the block offers no way to start a second one.
Markup scanLine(const DiscoveredView& view, WallTime now) {
    if (view.Running) {
        return Write(
            R"(<div class="split scan"><span class="pill warn waiting">Scanning…</span></div>)");
    }
    return Write(
        R"(<div class="split scan"><p class="muted">{}</p>
<form hx-post="/discover" hx-target="#discovered" hx-swap="outerHTML">{}</form></div>)",
        view.At == WallTime() ? "Not scanned yet." : "Scanned " + look::Since(view.At, now) + ".",
        Draw(look::Button{.Label = "Scan now", .Style = look::Style::Secondary, .ID = "scan"}));
}

Markup lists(const DiscoveredView& view, WallTime now) {
    // The closing sentence needs at least one device that calls for no action. A lone TV in Rest
    // gives “Nothing new to add.”, while a scan that found nothing at all leaves the sentence out.
    const bool known = view.Own > 0 || !view.Ours.empty() || !view.Rest.empty();
    const bool nothingNew = known && view.Found.empty() && view.Direct.empty();
    return Write("{}{}{}{}{}{}", scanLine(view, now), found(view.Found), direct(view.Direct),
                 ours(view.Ours), rest(view.Rest),
                 When(nothingNew, Paragraph("Nothing new to add.")));
}

}  // namespace

// The order of the branches matters. The card is looked up first, so a CanBridge or NeedsAccount
// entry without a card falls through to Rest, and isOwnBridge sees Bridged entries only. An entry
// is moved in one branch at most, after the last look at it.
std::optional<DiscoveredView> GroupDiscovered(const Config& config) {
    if (!config.Discovered) return std::nullopt;
    auto discovery = config.Discovered();
    DiscoveredView view{.At = discovery.At, .Running = discovery.Running};
    for (auto& entry : discovery.Devices) {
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

Markup DiscoveredBlock(const std::optional<DiscoveredView>& view, WallTime now) {
    if (!view) {
        return Write(R"(<div id="discovered"><p class="muted">Discovery is off. Turn it on in
<a href="/settings">Settings</a> to see what's on the network and what the helper can bring into Home.</p></div>)");
    }
    // The swap replaces the polling element itself, so polling stops with the first answer that
    // comes without these attributes. hx-disinherit keeps the elements inside from taking over the
    // swap setting.
    const auto polling = Write(
        R"(hx-get="/part/discovered" hx-trigger="every 2s" hx-swap="outerHTML" hx-disinherit="*")");
    return Write(R"(<div id="discovered" class="fields" {}>{}</div>)", When(view->Running, polling),
                 lists(*view, now));
}

// Blank counts as missing: the name " " with the model "Plug" gives "Plug". Trimming serves the
// test alone; the chosen text is returned as it was found.
std::string NameOf(const Entry& entry) {
    for (const auto* name : {&entry.Name, &entry.Model, &entry.Brand}) {
        if (!Trim(*name).empty()) return *name;
    }
    return "No name";
}

// Needs a card, as AddLink does; GroupDiscovered puts no entry into Found without one.
Markup MakerOf(const FoundDevice& found) {
    return Write(R"(<span class="maker">{}{}</span>)", Picture(found.Card->Icon),
                 found.Entry.Brand);
}

// The key goes into the id as hex because characters such as the ":" in "hap:1" have a meaning in
// CSS selectors. The address travels in the query, so "fe80::1%eth0" becomes
// addr=fe80%3A%3A1%25eth0. The name in the "unseen" span tells apart links that would otherwise
// all read “Add”.
Markup AddLink(const FoundDevice& found, std::string_view label) {
    const auto& entry = found.Entry;
    return Write(
        R"(<a class="button" id="add-{}" href="{}">{}<span class="unseen">: {}</span></a>)",
        Hex(AsBytes(entry.Key)), CardPath(found.Card->ID, "addr", entry.Addr), label,
        NameOf(entry));
}

// Shows the model where the other tables show the address.
Markup DirectTable(const std::vector<Entry>& devices) {
    return Table({"Device", "Maker", "Model"}, Each(devices, [](const Entry& entry) {
                     return Write(R"(<tr><th scope="row">{}</th><td>{}</td><td>{}</td></tr>)",
                                  NameOf(entry), entry.Brand, entry.Model);
                 }));
}

}  // namespace tarnwel::ui::pages
