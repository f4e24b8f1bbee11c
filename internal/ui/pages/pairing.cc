/*
 * Draws the page on which a home pairs with the Matter helper, the HomeKit bridge and its cameras,
 * and answers the requests that this page makes. PairPage, PairedPart and PairingForWizard take
 * one status and split it into parts with partsOf; draw turns a part into a card, and waitingFor
 * writes what is still unpaired into the poll address of the list that paired draws. The browser
 * sends that text back every three seconds, so PairedPart can compare it with a fresh status and
 * the server needs no memory of open pages. Codes travel separately: CodeButton posts to
 * PairReveal, and the answer lands in the CodePlace of the same name.
 */
#include <algorithm>

#include "base/join.h"
#include "base/plural.h"
#include "base/text.h"
#include "internal/ui/pages/controls.h"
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
        // Pads to four upper-case digits, so 0x0FAB reads "vendor 0x0FAB".
        default: return Format("vendor 0x{:04X}", fabric.VendorID);
    }
}

Markup statePill(bool isPaired) {
    return isPaired ? Pill("Paired", Tone::Ok) : Pill("Not paired", Tone::Off);
}

Markup stateRow(std::string_view name, const Markup& state) {
    return Write(R"(<li class="split"><span>{}</span>{}</li>)", name, state);
}

// `waiting` is as waitingFor gives it.
Markup paired(const Status& status, bool inWizard, std::string_view waiting) {
    // Only the Matter helper and the bridge get this mark. An unpaired camera or child bridge gets
    // a plain "Not paired".
    const auto pending = look::Waiting("Waiting for Home…");
    auto rows = stateRow(matterHelper,
                         status.Fabrics.empty()
                             ? pending
                             : Pill("Paired: " + FabricCount(status.Fabrics.size()), Tone::Ok));
    if (const auto& bridge = status.Bridge) {
        // The parameter is auto so that both lists can share it, whatever their element types, as
        // long as these have Name and Paired.
        const auto rowOfItsOwn = [](const auto& one) {
            return stateRow(one.Name, statePill(one.Paired));
        };
        rows += stateRow(homeKitBridge, bridge->Paired ? statePill(true) : pending);
        rows += Each(bridge->Children, rowOfItsOwn);
        rows += Each(bridge->Cameras, rowOfItsOwn);
    }
    const auto fabrics = Each(status.Fabrics, [](const Fabric& fabric) {
        return Write("<li>Fabric {}: {}</li>", fabric.Index, FabricText(fabric));
    });
    // The list replaces itself with the answer, which carries a new `waiting`. So a poll compares
    // with the last answer that arrived, not with the page as first opened: once Matter has
    // paired, "matter,bridge" becomes "bridge". If an answer gets lost, the old list goes on
    // polling with the old text, and the change is still reported later.
    return Write(
        R"(<div id="paired" hx-get="/part/paired?waiting={}{}" hx-trigger="every 3s" )"
        R"(hx-swap="outerHTML"><ul class="list">{}</ul>{}</div>)",
        waiting, When(inWizard, Markup("&amp;wizard=1")), rows,
        When(!inWizard && !fabrics.IsEmpty(), Write(R"(<ul class="fabrics">{}</ul>)", fabrics)));
}

// ---- The codes

Result<SetupCode> ask(const std::function<Result<SetupCode>()>& source, const char* missing) {
    // Calling an empty std::function would throw. Here it means that there is no such code, and
    // `missing` is the text that the person reads in its place.
    if (!source) return Error(missing);
    return source();
}

// Passes on an error from the source or from drawing the QR code, for revealed to show. A paired
// part still gets its code; `isPaired` only adds the remark.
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

// Of those with the same name, the browser keeps only one open.
Result<Markup> foldedCode(const CameraCode& camera, bool open) {
    TRY(const auto picture, look::QRCode(camera.Text, "QR code of " + camera.Name));
    return Write(R"(<details name="camera-code"{}><summary>{}{}{}</summary>{}</details>)",
                 When(open, Markup(" open")), camera.Name,
                 When(camera.Bridge, Markup(" <small>child bridge</small>")),
                 When(camera.Paired, Write(" {}", statePill(true))), picture);
}

// One setup code from the bridge serves the whole list, while the QR codes differ by camera.
// Without `alsoPaired` the list holds only what is unpaired and redraws itself as that shrinks.
Result<Markup> cameraCodes(const Config& config, bool alsoPaired) {
    if (!config.CameraCodes || !config.BridgeCode)
        return Error("No cameras on the HomeKit bridge.");
    TRY(const auto code, config.BridgeCode());
    Markup codes;
    for (const auto& camera : config.CameraCodes()) {
        if (camera.Paired && !alsoPaired) continue;
        // `codes` is empty until the first camera that isn't skipped, so that one starts open.
        // With Porch paired and Shed not, Shed is open.
        TRY(const auto folded, foldedCode(camera, codes.IsEmpty()));
        codes += folded;
    }
    // PairedPart tells when one has been paired. Then the list draws itself again, without it.
    const Markup redraws(
        R"( hx-post="/pair/cameras" hx-trigger="camera-paired from:body" hx-target="#code-cameras")");
    const auto sheet = Write(R"(<ol class="steps">
<li>In the Home app, choose Add Accessory.</li>
<li>Scan a QR code below. On the phone that shows this page, choose <b>More options</b> instead, pick the camera or bridge by name and type the code.</li>
<li>Repeat for the others. Each drops off this list once it is paired.</li>
</ol><div>{}</div>)",
                             codes);
    // The full list gets no trigger, because the redraw posts without `all` and would replace it
    // with the shorter one.
    return Write(
        R"(<div{}><p class="small muted">Setup code for every one</p><p class="digits">{}</p></div>{}
<p class="small muted">A paired one takes the code again only after it is removed from Home.</p>)",
        When(!alsoPaired, redraws), code.Manual,
        codes.IsEmpty() ? look::Notice(Tone::Ok, "Every one is paired.") : sheet);
}

// An error becomes an ordinary fragment too, so its text appears where the code would have been.
// By default htmx swaps nothing in for an error status.
http::Response revealed(const Result<Markup>& code) {
    return Fragment(code ? *code : look::Notice(Tone::Bad, code.error().Text()));
}

// ---- The parts of the helper that a home adds, each with its own code

struct part {
    // Goes into the button's address, the ID of the code's place, the ID of the card and the
    // entries of `waiting`. PairReveal must know the name as well, or the button gets a 404.
    std::string_view Which;  // as for CodeButton
    std::string_view Icon;
    std::string_view Title;
    std::string About;
    // For the Matter helper and the bridge this is 0 or 1, for the cameras a count. At 0 the card
    // folds.
    int64_t Unpaired = 0;  // how many of it a home still has to add
    Markup Advice;         // above and below its button
    Markup Below;
    Markup More;  // beside its button
};

template <class List>
int64_t unpaired(const List& list) {
    return std::ranges::count_if(list, [](const auto& one) { return !one.Paired; });
}

// One fabric is enough to count as paired: `Unpaired` is 1 without any and 0 from the first one
// on. A second fabric changes neither the card nor `waiting`.
part matterPart(const Frame& frame, const Status& status) {
    return {
        .Which = "matter",
        .Icon = "house-wifi",
        .Title = matterHelper,
        .About = "1. Timers, alerts and other helpers for your automations",
        .Unpaired = status.Fabrics.empty(),
        .Advice = Markup(
            R"(<p>In the Home app, choose Add Accessory and scan its code. On the phone that shows this page, choose <b>More options</b> there and type the code.</p>)"),
        .Below = Write(
            R"(<p class="small muted">To start over, stop the helper and run <code>{}</code>: it forgets every Matter pairing. It also takes the HomeKit bridge and all cameras out of Home, with their rooms and automations.</p>)",
            frame.Cmd("-reset"))};
}

part bridgePart(const BridgeStatus& bridge) {
    return {.Which = "bridge",
            .Icon = "waypoints",
            .Title = homeKitBridge,
            .About = "2. The devices that you have added here",
            .Unpaired = !bridge.Paired};
}

// Expects at least one camera or child bridge, as partsOf makes sure; the title depends on it. Two
// unpaired cameras and one paired child bridge give an `Unpaired` of 2. The second button sends
// `all`, which makes PairReveal list the paired ones too.
part camerasPart(const BridgeStatus& bridge) {
    return {
        .Which = "cameras",
        .Icon = "cctv",
        .Title = bridge.Children.empty()  ? "Cameras"
                 : bridge.Cameras.empty() ? "Child bridges"
                                          : "Cameras and child bridges",
        .About = "Beside the HomeKit bridge",
        .Unpaired = unpaired(bridge.Cameras) + unpaired(bridge.Children),
        .Advice = Markup("<p>Each is added to Home on its own, with the bridge’s setup code.</p>"),
        .More = CodeButton("cameras", {.Label = "Show them all", .Style = Style::Secondary},
                           look::Hidden("all", "1"))};
}

// Gives one part without a bridge, two with it and three if that has cameras or child bridges. The
// Matter helper must stay first, since PairingForWizard changes the front one, and reasonsFor
// takes a single part to mean that there is no bridge.
std::vector<part> partsOf(const Frame& frame, const Status& status) {
    std::vector<part> parts{matterPart(frame, status)};
    if (const auto& bridge = status.Bridge) {
        parts.push_back(bridgePart(*bridge));
        const bool others = !bridge->Cameras.empty() || !bridge->Children.empty();
        if (others) parts.push_back(camerasPart(*bridge));
    }
    return parts;
}

// What is paired folds away.
Markup draw(const part& part, const Markup& attributes = {}) {
    const auto* const label =
        part.Which == "cameras" ? "Show the cameras to pair" : "Show the setup code";
    const bool isPaired = part.Unpaired == 0;
    const auto style = isPaired ? Style::Secondary : Style::Main;
    // The place for the code follows the buttons, so the code opens beneath them. A folded card
    // holds both as well, and can still show its code.
    const auto code = Write(R"({}<div class="row">{}{}</div>{}{})", part.Advice,
                            CodeButton(part.Which, {.Label = label, .Style = style}), part.More,
                            CodePlace(part.Which), part.Below);
    const auto folded = Write(
        R"(<details id="again-{}"><summary>Add it again</summary><div class="stack">{}</div></details>)",
        part.Which, code);
    // When `attributes` asks for an out-of-band swap, htmx finds the card to replace by this ID,
    // so it must be the same in both drawings.
    return Write(
        R"(<section class="card" id="part-{}"{}><div class="split"><div class="who">{}<div><h2>{}</h2><small>{}</small></div></div>{}</div>{}</section>)",
        part.Which, attributes, look::Puck(part.Icon), part.Title, part.About, statePill(isPaired),
        isPaired ? folded : code);
}

// Names the parts whose pairing the page awaits, each as often as something of it is unpaired.
std::string waitingFor(const std::vector<part>& parts) {
    // The repeats are how PairedPart can tell that one of several cameras has been paired. With
    // Matter and two cameras unpaired and the bridge paired, the text is "matter,cameras,cameras".
    std::vector<std::string_view> names;
    for (const auto& part : parts)
        names.insert(names.end(), static_cast<size_t>(part.Unpaired), part.Which);
    return JoinTexts(names, ",");
}

std::string_view reasonsFor(const std::vector<part>& parts) {
    return parts.size() == 1 ? ""
                             : "Home gets two things from here, each with a code of its own: "
                               "1. timers and alerts, 2. your devices.";
}

}  // namespace

http::Response PairPage(Frame& frame, Visit&) {
    // The cards and `waiting` must come from the same status. If something were paired between two
    // of them, its card could be drawn as unpaired while `waiting` no longer named it, and no poll
    // would ever fold it.
    const auto status = frame.Config.Status();
    const auto parts = partsOf(frame, status);
    const auto now =
        Write(R"({}<p class="small muted">A fabric is one pairing. One home often holds two.</p>)",
              paired(status, false, waitingFor(parts)));
    return frame.Render(
        {.Title = "Pairing",
         .Tab = Tab::Pairing,
         .Head = look::Head("Pairing", Write(R"(<p class="lead">{}</p>)", reasonsFor(parts)))},
        Write(
            R"(<div class="cards tops"><div class="stack major">{}</div><div class="stack minor">{}</div></div>)",
            Each(parts, [](const part& part) { return draw(part); }),
            Draw(Card{.Title = "Now"}, now)));
}

http::Response PairReveal(Frame& frame, Visit& visit) {
    const auto& config = frame.Config;
    const auto which = visit.Request.PathValue("which");
    if (which == "cameras") {
        // Logged before the codes are fetched, so a request that ends in an error is in the log
        // too.
        config.Logf("ui: camera setup codes shown to " + visit.Client());
        return revealed(cameraCodes(config, !visit.Value("all").empty()));
    }
    // Must come before the log line and the choices below, which take whatever isn't "matter" for
    // the bridge.
    if (which != "matter" && which != "bridge") return http::NotFound();
    const bool isMatter = which == "matter";
    const auto what = isMatter ? matterHelper : homeKitBridge;
    config.Logf("ui: {} setup code shown to {}", what, visit.Client());
    const auto status = config.Status();
    // Without a bridge the test stops at `status.Bridge`, before anything is read from it.
    const bool isPaired =
        isMatter ? !status.Fabrics.empty() : status.Bridge && status.Bridge->Paired;
    const auto code = isMatter ? ask(config.MatterCode, "Not available.")
                               : ask(config.BridgeCode, "The HomeKit bridge is off.");
    return revealed(setupCode(what, code, isPaired));
}

// Answers a poll with the list, and adds what has been paired since the browser's last answer: a
// folded card for a part that is done, or an event for the open camera list.
http::Response PairedPart(Frame& frame, Visit& visit) {
    const auto status = frame.Config.Status();
    const auto parts = partsOf(frame, status);
    auto answer = Fragment(paired(status, !visit.Value("wizard").empty(), waitingFor(parts)));
    const auto waiting = visit.Value("waiting");
    const auto awaited = Split(waiting, ',');
    for (const auto& part : parts) {
        // Skips a part unless fewer of it are unpaired than the browser awaits. With
        // "cameras,cameras" and one camera left, 2 is more than 1 and the part goes on; with a
        // third camera added, 2 is less than 3 and it is skipped. An empty `waiting` names no
        // part, so nothing is added.
        if (std::ranges::count(awaited, part.Which) <= part.Unpaired) continue;
        if (part.Unpaired == 0) {
            answer.Body += draw(part, Markup(R"( hx-swap-oob="true")")).Release();
        } else {
            // For a `waiting` made by waitingFor, only the cameras get here, since the others
            // await one at most and go straight to 0. Redrawing the card would wipe the codes that
            // are open in it. The event bubbles up to the body, where the camera list listens for
            // it.
            answer.Headers.Add("HX-Trigger", "camera-paired");
        }
    }
    return answer;
}

Markup PairingForWizard(const Frame& frame) {
    const auto status = frame.Config.Status();
    auto parts = partsOf(frame, status);
    parts.front().Advice = {};  // the wizard has said it already
    parts.front().Below = {};
    // Passing true puts wizard=1 into the poll address, so later answers leave out the list of
    // fabrics as well.
    return Write("{}{}{}", Paragraph(reasonsFor(parts)),
                 Each(parts, [](const part& part) { return draw(part); }),
                 Draw(Card{.Title = "Now"}, paired(status, true, waitingFor(parts))));
}

// Needs a CodePlace with the same `which` on the page, or htmx has no target. Only the content of
// that place is swapped, so pressing again replaces the code and the place remains. `fields` are
// sent along with the post.
Markup CodeButton(std::string_view which, const look::Button& button, const Markup& fields) {
    return Write(R"(<form hx-post="/pair/{}" hx-target="#code-{}" hx-swap="innerHTML">{}{}</form>)",
                 which, which, fields, Draw(button));
}

// Stands on the page while still empty, because screen readers announce changes only within a live
// region that they already know.
Markup CodePlace(std::string_view which) {
    return Write(R"(<div class="code-place" id="code-{}" aria-live="polite"></div>)", which);
}

std::string FabricText(const Fabric& fabric) {
    auto text = vendorName(fabric);
    if (fabric.VendorID == vendor::AppleKeychain) {
        text += ", the Home app's companion pairing, usually beside an Apple Home fabric";
    }
    // An empty label takes its comma and quotation marks with it.
    return fabric.Label.empty() ? text : Format("{}, “{}”", text, fabric.Label);
}

std::string FabricCount(size_t count) { return Plural(count, "Matter fabric", "Matter fabrics"); }

}  // namespace tarnwel::ui::pages
