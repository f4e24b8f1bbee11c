#include "internal/ui/pages/devices.h"

#include <set>

#include "base/plural.h"
#include "internal/ui/homeview/links.h"
#include "internal/ui/look/blocks.h"
#include "internal/ui/pages/controls.h"
#include "internal/ui/pages/discovered.h"

namespace tarnwel::ui::pages {
namespace {

using html::Write;
using look::Each;

// Draws the links to settings pages, and remembers where they lead.
class gears {
public:
    explicit gears(const Config& config) : links(config) {}

    Markup For(const ui::Device& device) {
        const auto path = links.For({device.Key, device.Name, device.Maker, device.Model});
        if (path.empty()) return {};
        linked.insert(path);
        return Write(
            R"(<a class="gear" href="{}" title="Settings" aria-label="Settings for {}">{}</a>)",
            path, device.Name, look::Icon("settings"));
    }

    bool LedTo(const std::string& path) const { return linked.contains(path); }

private:
    const homeview::SettingsLinks links;
    std::set<std::string> linked;
};

Markup deviceRows(const std::vector<ui::Device>& devices, gears& gears) {
    if (devices.empty()) return {};
    const auto rows = Each(devices, [&](const ui::Device& device) {
        return Write(
            R"(<tr><th scope="row">{}</th><td>{}</td><td>{}</td><td class="end">{}</td></tr>)",
            device.Name, device.Maker, device.Model, gears.For(device));
    });
    return Write("<details open><summary>{}</summary>{}</details>",
                 Plural(devices.size(), "device", "devices"),
                 Table({"Name", "Maker", "Model", ""}, rows));
}

// Something that is paired in the home app separately.
struct server {
    std::string_view Name;
    std::string_view Icon;
    std::string_view What;
    bool Paired = false;
    Markup Gear;
    Markup Below;
};

Markup draw(const server& server) {
    const auto state = server.Paired ? look::Pill("paired", look::Tone::Ok)
                                     : Write(R"({}<a href="/pair">Pair it</a>)",
                                             look::Pill("not paired", look::Tone::Off));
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
        if (gears.LedTo(path)) continue;
        lines += Write(R"(<li><a href="{}">{}: camera settings</a></li>)", path, camera.Name);
    }
    return lines;
}

Markup onTheBridge(const Config& config) {
    const auto status = config.Status();
    const auto& bridge = status.Bridge;
    if (!bridge && config.Running.Bridge) {
        return Write(
            R"(<p>The HomeKit bridge couldn’t start. The <a href="/logs?q=bridge">log</a> says why.<br><small>{}</small></p>)",
            status.BridgeFault);
    }
    if (!bridge) {
        return Write(
            R"(<p class="muted">The HomeKit bridge is off. Turn it on in <a href="/settings">Settings</a>.</p>)");
    }
    gears gears(config);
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
    return Write(R"(<ul class="list">{}{}</ul>)", lines, otherCameraPages(config, gears));
}

Markup accounts(const Config& config) {
    const auto rows = Each(config.Accounts ? config.Accounts() : std::vector<cards::Account>(),
                           [](const cards::Account& account) {
                               return Write(R"(<li><b>{}</b> {} <small>{}</small></li>)",
                                            account.Kind, account.Name, account.Detail);
                           });
    if (rows.IsEmpty()) {
        return Write(R"(<p class="muted">None yet.</p><div class="row">{}</div>)",
                     look::LinkButton("Add a device", "/add"));
    }
    return Write(R"(<ul class="list accounts">{}</ul><div class="row">{}{}</div>)", rows,
                 look::LinkButton("Add a device", "/add"),
                 look::LinkButton("Remove devices", "/add/remove", look::Style::Danger));
}

}  // namespace

http::Response DevicesPage(Frame& frame, Visit& /*visit*/) {
    const auto& config = frame.Config;
    return frame.Render(
        {.Title = "Devices", .Tab = Tab::Devices},
        Write(R"(<div class="cards tops">{}{}{}</div>)",
              Draw(look::Card{.Title = "On the bridge", .Width = look::Width::Major},
                   onTheBridge(config)),
              Draw(look::Card{.Title = "Accounts", .Width = look::Width::Minor}, accounts(config)),
              Draw(look::Card{.Title = "On the network", .Width = look::Width::Wide},
                   DiscoveredBlock(GroupDiscovered(config), config.Now()))));
}

http::Response DiscoveredPart(Frame& frame, Visit& /*visit*/) {
    return Fragment(DiscoveredBlock(GroupDiscovered(frame.Config), frame.Config.Now()));
}

http::Response DiscoverPost(Frame& frame, Visit& /*visit*/) {
    const auto& config = frame.Config;
    std::optional<DiscoveredView> view;
    if (config.Scan && config.Discovered) {
        config.Scan();
        view = GroupDiscovered(config);
        view->Running = true;  // the scan may not have begun yet, and the block must poll
    }
    return Fragment(DiscoveredBlock(view, config.Now()));
}

}  // namespace tarnwel::ui::pages
