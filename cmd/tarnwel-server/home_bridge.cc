/*
 * Runs the drivers with their HomeKit bridges and mirrors their devices into the Matter node. The
 * bridge starts first, because the mirror takes its devices from it; without a bridge, the mirror
 * falls back on the devices recorded in the last run. Both need the Matter side to be open
 * already, as they use its responder and its node. A failed start is logged and kept for the page,
 * while the server goes on. The web page gets callbacks into this object, so it must outlive them.
 */
#include "cmd/tarnwel-server/home_bridge.h"

#include <algorithm>

#include "base/text.h"
#include "cmd/tarnwel-server/page_command.h"
#include "cmd/tarnwel-server/version.h"
#include "internal/bridge/children.h"
#include "internal/bridgerun/last_values.h"
#include "internal/bridgerun/offers.h"
#include "internal/helper/kind.h"
#include "internal/matterbridge/source.h"

namespace tarnwel {
namespace {

// How long the drivers may go on after the server has begun to end.
constexpr Duration lastCommandsTime = std::chrono::milliseconds(1500);
constexpr Duration firstAnswersTime = std::chrono::seconds(5);  // of the devices at home

// Lists child bridges first, then cameras. The last member tells the page which of the two it has.
std::vector<ui::CameraCode> otherCodes(const bridgerun::Run& run) {
    std::vector<ui::CameraCode> codes;
    const auto add = [&](const hap::Server& server, bool isBridge) {
        codes.push_back({server.Name, server.SetupURI(), server.Paired(), isBridge});
    };
    for (const auto* child : run.Children()) add(child->Server(), true);
    for (const auto* camera : run.Cameras()) add(camera->Server(), false);
    return codes;
}

// The callbacks refer to the run instead of copying it, so the run must live as long as the page's
// configuration.
void offerRun(ui::Config& config, bridgerun::Run& run) {
    config.BridgeCode = [&server = run.Main().Server()]() -> Result<ui::SetupCode> {
        return ui::SetupCode{server.Code, server.SetupURI()};
    };
    // Decided once, at the start: without child bridges and cameras, CameraCodes stays unset.
    if (!run.Children().empty() || !run.Cameras().empty()) {
        config.CameraCodes = [&run] { return otherCodes(run); };
    }
    config.RestartDriver = [&run](const std::string& name) { return run.Health().Restart(name); };
    config.Cameras = run.CameraPages();
}

}  // namespace

// The drivers' scope comes from the detached root, so the end of the running scope doesn't stop
// them at once. The hook gives them 1.5 seconds from then. It refers to driving, which the header
// must therefore declare before it.
homekitSide::homekitSide(core& shared, matterSide& matter)
    : shared(shared),
      matter(matter),
      driving(shared.root),
      endDriving(shared.running, [this] { driving.SetLimit(lastCommandsTime, errStopped); }) {
    if (shared.options.settings.Bridge) runBridge();
    runMirror();
}

void homekitSide::runBridge() {
    const auto& settings = shared.options.settings;
    // The services are announced through the responder that Matter uses, under a name of their
    // own. An error reported through Failed, unlike one at the start, ends the whole server with
    // that cause.
    const bridgerun::Config config{
        .Drivers = shared.drivers,
        .Home = shared.world,
        .Settings = {.TimeZone = settings.TimeZone,
                     .PicturePeriod = std::chrono::minutes(settings.CameraPicture),
                     .Verbose = shared.options.verbose},
        .Version = std::string(programVersion),
        .Port = static_cast<uint16_t>(settings.BridgePort),
        .Advertise =
            [this](auto services) { return matter.responder->Set("HomeKit", std::move(services)); },
        .Failed = [this](const Error& error) { shared.running.Cancel(error); },
        .DirArg = dirArgument(shared.options.dir),
    };
    // The fault is kept as text, since fault() shows it for as long as there is no run.
    if (auto begun = bridgerun::Run::Start(driving, config)) {
        bridgeRun = *std::move(begun);
    } else {
        startFault = begun.error().Text();
        shared.logf("bridge: {}; the HomeKit bridge isn't running", startFault);
    }
}

void homekitSide::runMirror() {
    const auto started = startMirror();
    if (started) return;
    // Silence is needed only if homes exist and have something to lose. Without a commissioned
    // home, or if no device was ever mirrored, the node may answer although the mirror is missing.
    lacksMirrored =
        matter.node->Device().Commissioned() && matterbridge::HasMirrored(shared.world.Dir);
    shared.logf("matter bridge: {}; {}", started.error(),
                lacksMirrored ? "Matter doesn't answer until that is fixed: homes would "
                                "forget the bridged devices"
                              : "the bridged devices aren't in Matter");
}

Result<void> homekitSide::startMirror() {
    const auto config = matterbridge::Load(shared.world.Dir, shared.drivers.Names());
    // Three cases: a configuration that can't be read keeps the last devices, an absent one means
    // that nothing is to be mirrored, and a present one is shown.
    if (!config) return keepLastMirrored(config.error());
    if (!*config) return {};
    TRY(const auto sources, mirrorSources());
    TRY(showInMatter(**config, sources));
    shared.logf("matter: {} bridged devices from {}{}", mirror->Len(), ListText((*config)->Drivers),
                bridgeRun ? "" : ", unreachable without the HomeKit bridge");
    return {};
}

// Shows the devices of the last run as unreachable, so that homes don't forget them.
Result<void> homekitSide::keepLastMirrored(const Error& fault) {
    const auto last = bridgerun::LastShown(shared.world.Dir, shared.root.Time(), shared.logf);
    // Without a record of the last run there is nothing to show, so the caller gets the original
    // fault, not that of the record.
    if (!last) return fault;
    matterbridge::Config all;
    // The drivers that can't be read from the configuration are taken from the recorded devices
    // instead.
    for (const auto& source : *last) all.Drivers.push_back(source.Driver);
    TRY(showInMatter(all, *last));
    shared.logf("matter bridge: {}; the bridged devices are unreachable until that is fixed",
                fault);
    return {};
}

Result<void> homekitSide::showInMatter(const matterbridge::Config& config,
                                       const std::vector<matterbridge::Source>& sources) {
    // Assigns the member, not a local variable, because the bridge has to outlive this call.
    TRY(mirror, matterbridge::Bridge::New(shared.world.Dir, config, sources, shared.root.Time(),
                                          shared.logf));
    // Set once the mirror exists, since the callback uses it unchecked. The node's Flush calls it
    // before it flushes its own state.
    matter.flushMirror = [this] { mirror->Flush(); };
    // The node's address is bound here, so the node must have been made before and must not be
    // replaced later.
    return mirror->Add(std::bind_front(&node::Node::AddEndpoint, matter.node.get()),
                       helper::bridgeEndpoint,
                       std::bind_front(&device::Device::Groups, &matter.node->Device()));
}

// A running bridge gives live sources, otherwise the last run's record is used. If there is no
// record, that is an empty list with the bridge switched off, but an error with the bridge
// switched on, because then it failed to start.
Result<std::vector<matterbridge::Source>> homekitSide::mirrorSources() const {
    if (bridgeRun) return bridgeRun->Sources();
    auto last = bridgerun::LastShown(shared.world.Dir, shared.root.Time(), shared.logf);
    // If the bridge is off, maybe nothing was ever mirrored.
    const bool wasNone = !last && Is(last.error(), system::ErrNotFound);
    if (wasNone && !shared.options.settings.Bridge) return std::vector<matterbridge::Source>();
    return last;
}

void homekitSide::awaitDevices(const Context& context) const {
    // Waits at most five seconds, or less if the context ends first. Without a mirror it returns
    // at once.
    if (mirror) mirror->AwaitDevices(Scope(context, firstAnswersTime));
}

// Read anew at each call, so pairings made since the start show up. No value means that the bridge
// isn't running.
std::optional<ui::BridgeStatus> homekitSide::status() const {
    if (!bridgeRun) return std::nullopt;
    const auto& main = bridgeRun->Main();
    ui::BridgeStatus status{.Port = main.Port,
                            .Paired = main.Server().Paired(),
                            .Devices = main.Devices(),
                            .Drivers = bridgeRun->Health().List()};
    for (const auto* child : bridgeRun->Children()) {
        const auto& server = child->Server();
        status.Children.push_back({server.Name, server.Paired(), child->Devices()});
    }
    for (const auto* camera : bridgeRun->Cameras()) {
        const auto& server = camera->Server();
        status.Cameras.push_back({camera->Key, server.Name, server.Paired()});
    }
    return status;
}

// The first part works without a running bridge, so that a person can still mend its configuration
// on the page. Callbacks look things up when the page asks; plain values are made once, here.
void homekitSide::offer(ui::Config& config) const {
    config.BridgeDir = shared.world.Dir;
    config.Files = bridgerun::ConfigFiles(shared.drivers, shared.world);
    config.Integrations = bridgerun::Cards(shared.drivers, shared.world);
    // Loads the list at each call, so that edits show without a restart. The first child bridge
    // that names the driver wins; an empty name means none, and also that the list is absent or
    // unreadable.
    config.ChildOf = [this](std::string_view driver) {
        const auto listed = bridge::LoadChildren(shared.world.Dir, shared.drivers.Names());
        if (!listed || !*listed) return std::string();
        for (const auto& child : (*listed)->Bridges) {
            if (std::ranges::count(child.Drivers, driver) > 0) return child.Name;
        }
        return std::string();
    };
    config.Accounts = [this] { return bridgerun::AccountList(shared.drivers, shared.world); };
    config.SavedDevices = [this] { return bridgerun::SavedDevices(shared.drivers, shared.world); };
    config.Devices = bridgerun::DeviceSettings(shared.drivers, shared.world);
    config.SettingsPage = [this](const std::string& maker, const std::string& model) {
        return bridgerun::SettingsPage(shared.drivers, maker, model);
    };
    if (bridgeRun) offerRun(config, *bridgeRun);
}

}  // namespace tarnwel
