#include "base/text.h"
#include "cmd/tarnwel-server/home_server.h"
#include "cmd/tarnwel-server/page_command.h"
#include "cmd/tarnwel-server/version.h"
#include "internal/bridgerun/last_values.h"
#include "internal/bridgerun/offers.h"
#include "internal/bridgerun/removal.h"
#include "internal/helper/kind.h"
#include "internal/matterbridge/shown.h"

// The steps of the start that run the HomeKit bridge and its Matter mirror, and their status for
// the web page.
namespace tarnwel {
namespace {

std::vector<ui::Device> devicesOf(const bridgerun::Served& bridge) {
    std::vector<ui::Device> devices;
    for (const auto& device : bridge.Devices()) {
        devices.push_back({device.Key, device.Name, device.Maker, device.Model});
    }
    return devices;
}

std::vector<ui::CameraCode> otherCodes(const bridgerun::Run& run) {
    std::vector<ui::CameraCode> codes;
    const auto add = [&](const hap::Server& server, bool isBridge) {
        codes.push_back({server.Name, server.SetupURI(), server.Paired(), isBridge});
    };
    for (const auto* child : run.Children()) add(child->Server(), true);
    for (const auto* camera : run.Cameras()) add(camera->Server(), false);
    return codes;
}

void offerRun(ui::Config& config, bridgerun::Run& run) {
    config.BridgeCode = [&server = run.Main().Server()]() -> Result<ui::SetupCode> {
        return ui::SetupCode{server.Code, server.SetupURI()};
    };
    if (!run.Children().empty() || !run.Cameras().empty()) {
        config.CameraCodes = [&run] { return otherCodes(run); };
    }
    config.RestartDriver = [&run](const std::string& name) { return run.Health().Restart(name); };
    config.Cameras = run.CameraPages();
}

}  // namespace

// If this fails, Matter still runs.
Result<undo> homeServer::runBridge() {
    const auto& settings = options.settings;
    if (!settings.Bridge) return undo();
    const bridgerun::Config config{
        .Drivers = drivers,
        .Home = driversHome,
        .Settings = {.TimeZone = settings.TimeZone,
                     .PicturePeriod = std::chrono::minutes(settings.CameraPicture),
                     .Verbose = options.verbose},
        .Version = std::string(programVersion),
        .Port = static_cast<uint16_t>(settings.BridgePort),
        .Advertise =
            [this](auto services) { return responder->Set("HomeKit", std::move(services)); },
        .Failed = [this](const Error& error) { running.Cancel(error); },
        .DirArg = dirArgument(options.dir),
    };
    auto begun = bridgerun::Run::Start(driving, config);
    if (!begun) {
        bridgeFault = begun.error().Text();
        logf("bridge: {}; the HomeKit bridge isn't running", begun.error());
        return undo();
    }
    bridgeRun = *std::move(begun);
    return undo([this] { bridgeRun.reset(); });
}

// If this fails, HomeKit still runs.
Result<undo> homeServer::runMirror() {
    if (const auto started = startMatterBridge(); !started) {
        lacksBridged = node->Device().Commissioned() && matterbridge::HasMirrored(driversHome.Dir);
        logf("matter bridge: {}; {}", started.error(),
             lacksBridged ? "Matter doesn't answer until that is fixed: homes would "
                            "forget the bridged devices"
                          : "the bridged devices aren't in Matter");
    }
    return undo([this] { mirror.reset(); });
}

Result<void> homeServer::startMatterBridge() {
    const auto config = matterbridge::Load(driversHome.Dir, drivers.Names());
    if (!config) return keepLastMirrored(config.error());
    if (!*config) return {};
    TRY(const auto sources, mirrorSources());
    TRY(showInMatter(**config, sources));
    logf("matter: {} bridged devices from {}{}", mirror->Len(), ListText((*config)->Drivers),
         bridgeRun ? "" : ", unreachable without the HomeKit bridge");
    return {};
}

// Shows the devices of the last run as unreachable, so that homes don't forget them.
Result<void> homeServer::keepLastMirrored(const Error& fault) {
    const auto last = bridgerun::LastShown(driversHome.Dir, root.Time(), logf);
    if (!last) return fault;
    matterbridge::Config all;
    for (const auto& source : *last) all.Drivers.push_back(source.Driver);
    TRY(showInMatter(all, *last));
    logf("matter bridge: {}; the bridged devices are unreachable until that is fixed", fault);
    return {};
}

Result<void> homeServer::showInMatter(const matterbridge::Config& config,
                                      const std::vector<matterbridge::Source>& sources) {
    TRY(mirror, matterbridge::Bridge::New(driversHome.Dir, config, sources, root.Time(), logf));
    return mirror->Add(std::bind_front(&node::Node::AddEndpoint, node.get()),
                       helper::bridgeEndpoint,
                       std::bind_front(&device::Device::Groups, &node->Device()));
}

Result<std::vector<matterbridge::Source>> homeServer::mirrorSources() const {
    if (bridgeRun) return bridgeRun->Sources();
    auto last = bridgerun::LastShown(driversHome.Dir, root.Time(), logf);
    // If the bridge is off, maybe nothing was ever mirrored.
    const bool wasNone = !last && Is(last.error(), system::ErrNotFound);
    if (wasNone && !options.settings.Bridge) return std::vector<matterbridge::Source>();
    return last;
}

std::optional<ui::BridgeStatus> homeServer::bridgeStatus() const {
    if (!bridgeRun) return std::nullopt;
    const auto& main = bridgeRun->Main();
    ui::BridgeStatus status{.Port = main.Port,
                            .Paired = main.Server().Paired(),
                            .Devices = devicesOf(main),
                            .Drivers = bridgeRun->Health().List()};
    for (const auto* child : bridgeRun->Children()) {
        const auto& server = child->Server();
        status.Children.push_back({server.Name, child->Port, server.Paired(), devicesOf(*child)});
    }
    for (const auto* camera : bridgeRun->Cameras()) {
        const auto& server = camera->Server();
        status.Cameras.push_back({camera->Key, server.Name, camera->Port, server.Paired()});
    }
    return status;
}

void homeServer::offerBridge(ui::Config& config) {
    config.BridgeDir = driversHome.Dir;
    config.Files = bridgerun::ConfigFiles(drivers);
    config.Integrations = bridgerun::Cards(drivers, driversHome);
    config.Accounts = [this] { return bridgerun::AccountList(drivers, driversHome); };
    config.SavedDevices = [this] { return bridgerun::SavedDevices(drivers, driversHome); };
    config.Devices = bridgerun::DeviceSettings(drivers, driversHome);
    config.SettingsPage = [this](const std::string& maker, const std::string& model) {
        return bridgerun::SettingsPage(drivers, maker, model);
    };
    if (bridgeRun) offerRun(config, *bridgeRun);
}

}  // namespace tarnwel
