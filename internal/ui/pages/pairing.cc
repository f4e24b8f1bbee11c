#include <algorithm>

#include "base/plural.h"
#include "internal/ui/pages/pages.h"

namespace tarnwel::ui::pages {
namespace {

using html::Write;
using look::Card;
using look::Each;
using look::Pill;
using look::Style;
using look::Tone;
using look::When;

namespace vendor {
constexpr uint16_t AppleHome = 0x1349;
constexpr uint16_t AppleKeychain = 0x1384;
constexpr uint16_t GoogleHome = 0x6006;
}  // namespace vendor

constexpr std::string_view matterHelper = "Matter helper";
constexpr std::string_view homeKitBridge = "HomeKit bridge";

// ---- Who has paired

std::string vendorName(const Fabric& fabric) {
    switch (fabric.VendorID) {
        case vendor::AppleHome: return "Apple Home";
        case vendor::AppleKeychain: return "Apple Keychain";
        case vendor::GoogleHome: return "Google Home";
        default: return Format("vendor 0x{:04X}", fabric.VendorID);
    }
}

Markup stateRow(std::string_view name, const Markup& state) {
    return Write(R"(<li class="split"><span>{}</span>{}</li>)", name, state);
}

Markup paired(const Status& status, bool inWizard) {
    const auto waiting = look::Waiting("Waiting for Home…");
    auto rows = stateRow(matterHelper,
                         status.Fabrics.empty()
                             ? waiting
                             : Pill("Paired: " + FabricCount(status.Fabrics.size()), Tone::Ok));
    if (const auto& bridge = status.Bridge) {
        const auto rowOfItsOwn = [](const auto& one) {
            return stateRow(one.Name,
                            one.Paired ? Pill("Paired", Tone::Ok) : Pill("Not paired", Tone::Off));
        };
        rows += stateRow(homeKitBridge, bridge->Paired ? Pill("Paired", Tone::Ok) : waiting);
        rows += Each(bridge->Children, rowOfItsOwn);
        rows += Each(bridge->Cameras, rowOfItsOwn);
    }
    const auto fabrics = Each(status.Fabrics, [](const Fabric& fabric) {
        return Write("<li>Fabric {}: {}</li>", fabric.Index, FabricText(fabric));
    });
    return Write(
        R"(<div id="paired" hx-get="{}" hx-trigger="every 3s" )"
        R"(hx-swap="outerHTML"><ul class="list">{}</ul>{}</div>)",
        inWizard ? "/part/paired?wizard=1" : "/part/paired", rows,
        When(!inWizard && !fabrics.IsEmpty(), Write(R"(<ul class="fabrics">{}</ul>)", fabrics)));
}

// ---- The codes

Result<SetupCode> ask(const std::function<Result<SetupCode>()>& source, const char* missing) {
    if (!source) return Error(missing);
    return source();
}

Result<Markup> setupCode(std::string_view what, const Result<SetupCode>& code, bool isPaired) {
    if (!code) return code.error();
    TRY(const auto picture, look::QRCode(code->QR, Format("QR code of the {}", what)));
    const auto remark = Write(
        "<p>A home has the {} already. The code adds it again only after it is removed from that "
        "home.</p>",
        what);
    return Write(R"(<div class="setup-code">{}<div>
<p class="small muted">Setup code</p><p class="digits">{}</p>{}
<p class="small muted">To type it, choose <b>More options</b> in the Home app and pick the {}.</p>
<p class="small muted">Keep the code private: whoever has it can add the {} to their home.</p>
</div></div>)",
                 picture, code->Manual, When(isPaired, remark), what, what);
}

Result<Markup> cameraFigure(const CameraCode& camera) {
    TRY(const auto picture, look::QRCode(camera.Text, "QR code of " + camera.Name));
    return Write("<figure>{}<figcaption><b>{}</b>{}{}</figcaption></figure>", picture, camera.Name,
                 When(camera.Bridge, Markup("<small>child bridge</small>")),
                 When(camera.Paired, Pill("Paired", Tone::Ok)));
}

Result<Markup> cameraCodes(const Config& config, bool alsoPaired) {
    if (!config.CameraCodes || !config.BridgeCode)
        return Error("No cameras on the HomeKit bridge.");
    TRY(const auto code, config.BridgeCode());
    Markup figures;
    for (const auto& camera : config.CameraCodes()) {
        if (camera.Paired && !alsoPaired) continue;
        TRY(const auto figure, cameraFigure(camera));
        figures += figure;
    }
    const auto sheet = Write(R"(<ol class="steps">
<li>In the Home app, choose Add Accessory.</li>
<li>Scan a QR code below. On the phone that shows this page, choose <b>More options</b> instead, pick the camera or bridge by name and type the code.</li>
<li>Repeat for the others. Each drops off this list once it is paired.</li>
</ol><div class="qr-sheet">{}</div>)",
                             figures);
    return Write(
        R"(<div><p class="small muted">Setup code for every one</p><p class="digits">{}</p></div>{}
<p class="small muted">A paired one takes the code again only after it is removed from Home.</p>)",
        code.Manual, figures.IsEmpty() ? look::Notice(Tone::Ok, "Every one is paired.") : sheet);
}

http::Response revealed(const Result<Markup>& code) {
    return Fragment(code ? *code : look::Notice(Tone::Bad, code.error().Text()));
}

// ---- The page

Markup showCode(std::string_view which, Style style = Style::Main) {
    return Write(R"(<div class="row">{}</div>{})",
                 CodeButton(which, {.Label = "Show the setup code", .Style = style}),
                 CodePlace(which));
}

// The button of something that isn't paired yet stands out.
Style styleFor(bool isPaired) { return isPaired ? Style::Secondary : Style::Main; }

Markup showCameras(Style style) {
    return CodeButton("cameras", {.Label = "Show the cameras to pair", .Style = style});
}

template <class List>
bool allPaired(const List& list) {
    return std::ranges::all_of(list, [](const auto& one) { return one.Paired; });
}

Markup offer(std::string_view icon, std::string_view title, std::string_view about,
             const Markup& rest) {
    return Write(
        R"(<section class="card"><div class="who">{}<div><h2>{}</h2><small>{}</small></div></div>{}</section>)",
        look::Puck(icon), title, about, rest);
}

Markup matterCard(const Frame& frame, const Status& status) {
    return offer(
        "house-wifi", matterHelper, "Timers, alerts and other helpers for your automations",
        Write(
            R"(<p>In the Home app, choose Add Accessory and scan its code. On the phone that shows this page, choose <b>More options</b> there and type the code.</p>{}
<p class="small muted">To start over, stop the helper and run <code>{}</code>: it forgets every Matter pairing. It also takes the HomeKit bridge and all cameras out of Home, with their rooms and automations.</p>)",
            showCode("matter", styleFor(!status.Fabrics.empty())), frame.Cmd("-reset")));
}

Markup bridgeCard(const BridgeStatus& bridge) {
    return offer(
        "waypoints", homeKitBridge, "The devices that you have added here",
        Write("<p>It has a code of its own. Add it once, and its devices come with it.</p>{}",
              showCode("bridge", styleFor(bridge.Paired))));
}

Markup camerasCard(const BridgeStatus& bridge) {
    if (bridge.Cameras.empty() && bridge.Children.empty()) return {};
    const auto* const title = bridge.Children.empty()  ? "Cameras"
                              : bridge.Cameras.empty() ? "Child bridges"
                                                       : "Cameras and child bridges";
    const auto all = CodeButton("cameras", {.Label = "Show them all", .Style = Style::Secondary},
                                look::Hidden("all", "1"));
    return offer(
        "cctv", title, "Beside the HomeKit bridge",
        Write(R"(<p>Each is added to Home on its own, with the bridge’s setup code.</p>
<div class="row">{}{}</div>{})",
              showCameras(styleFor(allPaired(bridge.Cameras) && allPaired(bridge.Children))), all,
              CodePlace("cameras")));
}

}  // namespace

http::Response PairPage(Frame& frame, Visit&) {
    const auto status = frame.Config.Status();
    auto offers = matterCard(frame, status);
    if (status.Bridge) {
        offers += bridgeCard(*status.Bridge);
        offers += camerasCard(*status.Bridge);
    }
    const auto now =
        Write(R"({}<p class="small muted">A fabric is one pairing. One home often holds two.</p>)",
              paired(status, false));
    return frame.Render(
        {.Title = "Pairing", .Tab = Tab::Pairing},
        Write(
            R"(<div class="cards"><div class="stack major">{}</div><div class="stack minor">{}</div></div>)",
            offers, Draw(Card{.Title = "Now"}, now)));
}

http::Response PairReveal(Frame& frame, Visit& visit) {
    const auto& config = frame.Config;
    const auto which = visit.Request.PathValue("which");
    if (which == "cameras") {
        config.Logf("ui: camera setup codes shown to " + visit.Client());
        return revealed(cameraCodes(config, !visit.Value("all").empty()));
    }
    if (which != "matter" && which != "bridge") return http::NotFound();
    const auto what = which == "matter" ? matterHelper : homeKitBridge;
    config.Logf("ui: {} setup code shown to {}", what, visit.Client());
    const auto status = config.Status();
    if (which == "matter") {
        return revealed(
            setupCode(what, ask(config.MatterCode, "Not available."), !status.Fabrics.empty()));
    }
    return revealed(setupCode(what, ask(config.BridgeCode, "The HomeKit bridge is off."),
                              status.Bridge && status.Bridge->Paired));
}

http::Response PairedPart(Frame& frame, Visit& visit) {
    return Fragment(paired(frame.Config.Status(), !visit.Value("wizard").empty()));
}

Markup PairingForWizard(const Frame& frame) {
    const auto status = frame.Config.Status();
    const auto& bridge = status.Bridge;
    const auto step = [](std::string_view title, const Markup& rest) {
        return Write(R"(<div class="stack to-pair"><h3>{}</h3>{}</div>)", title, rest);
    };
    Markup all;
    if (status.Fabrics.empty()) all += step(matterHelper, showCode("matter", Style::Secondary));
    if (bridge && !bridge->Paired) all += step(homeKitBridge, showCode("bridge", Style::Secondary));
    if (bridge && !allPaired(bridge->Cameras)) {
        all += step("Cameras", Write(R"(<div class="row">{}</div>{})",
                                     showCameras(Style::Secondary), CodePlace("cameras")));
    }
    return all += paired(status, true);
}

Markup CodeButton(std::string_view which, const look::Button& button, const Markup& fields) {
    return Write(R"(<form hx-post="/pair/{}" hx-target="#code-{}" hx-swap="innerHTML">{}{}</form>)",
                 which, which, fields, Draw(button));
}

Markup CodePlace(std::string_view which) {
    return Write(R"(<div class="code-place" id="code-{}" aria-live="polite"></div>)", which);
}

std::string FabricText(const Fabric& fabric) {
    auto text = vendorName(fabric);
    if (fabric.VendorID == vendor::AppleKeychain) {
        text += ", the Home app's companion pairing, usually beside an Apple Home fabric";
    }
    return fabric.Label.empty() ? text : Format("{}, “{}”", text, fabric.Label);
}

std::string FabricCount(size_t count) { return Plural(count, "Matter fabric", "Matter fabrics"); }

}  // namespace tarnwel::ui::pages
