#include "base/text.h"
#include "cmd/tarnwel-server/discovery.h"
#include "cmd/tarnwel-server/home_server.h"
#include "cmd/tarnwel-server/page_command.h"
#include "cmd/tarnwel-server/restart.h"
#include "cmd/tarnwel-server/version.h"
#include "internal/webtls/sniff.h"
#include "platform/http/server.h"
#include "platform/net/host_port.h"
#include "platform/process/self.h"

// The steps of the start for the web page.
namespace tarnwel {
namespace {

helper::HomeValue valuesOf(const home::State& home) {
    return [&home](const auto& accessory, const auto& control) -> std::optional<helper::Reading> {
        const auto latest = home.Latest(accessory, control);
        if (!latest) return std::nullopt;
        return helper::Reading{latest->Number, latest->At};
    };
}

void offerUpdates(ui::Config& config, updater& updates) {
    config.Update = [&updates] { return updates.state(); };
    config.CheckUpdate = [&updates](const Context& context) { return updates.now(context); };
    if (!updates.canStart()) return;
    config.StartUpdate = [&updates, &clock = config.Clock] {
        return updates.start(clock.Now().Wall);
    };
}

}  // namespace

Result<undo> homeServer::runDiscovery() {
    if (!options.settings.Discover) return undo();
    const auto find = [this](const Context& context) {
        return findDevices(context, interface.Name, options.dir, drivers, driversHome);
    };
    discovery = std::make_unique<discover::Runner>(find, logf);
    return runBeside("discover", [this](const Context& context) { discovery->Run(context); });
}

Result<undo> homeServer::loadCertificate() {
    if (!hasPage()) return undo();
    auto loaded = webtls::Certificate::Open(options.dir, net::HostName(), root.Time(), logf);
    if (loaded) {
        certificate = *std::move(loaded);
    } else {
        logf("{}; the web page is plain HTTP only", loaded.error());
    }
    return undo();
}

Result<undo> homeServer::openPagePort() {
    if (!hasPage()) return undo();
    auto listening = net::ListenHostPort(running, options.uiAddr);
    if (!listening) return Wrap("-ui", listening.error());
    pagePort = *std::move(listening);
    return undo([this] { pagePort.reset(); });
}

Result<undo> homeServer::readPageAccess() {
    if (!hasPage()) return undo();
    TRY(pageStore, ui::Store::Open(file(ui::StoreFile)));
    return undo();
}

Result<undo> homeServer::watchReleases() {
    if (hasPage()) updates = newUpdater(options, update::OwnSite(), logf);
    if (!updates) return undo();
    return runBeside("updates", [this](const Context& context) { updates->run(context); });
}

ui::Status homeServer::pageStatus(const std::string& zoneName) const {
    ui::Status status{.Interface = interface.Name,
                      .Port = static_cast<int>(options.port),
                      .TimeZone = zoneName,
                      .Unsaved = state->Failure(),
                      .API = apiAddress,
                      .Bridge = bridgeStatus(),
                      .BridgeFault = bridgeRun ? bridgeRun->MainFault() : bridgeFault};
    for (const auto& address : responder->Addresses()) status.Addrs.push_back(address.Text());
    for (const auto& fabric : state->Now().Device.Fabrics) {
        status.Fabrics.push_back({fabric.Index, fabric.VendorID, fabric.Label});
    }
    return status;
}

Result<ui::Config> homeServer::pageConfig() {
    ui::Config config{.Clock = root.Time(), .Store = *pageStore, .Logs = logs, .Logf = logf};
    config.Name = options.settings.Name;
    config.Version = programVersion;
    config.Site = update::OwnSite().Page;
    config.Dir = options.dir;
    // The desktop app's copy of the program isn't on the search path, so show its full path.
    if (const auto path = process::OwnPath(); path && !options.group.empty()) {
        config.Command = shellQuote(*path);
    }
    config.DirArg = dirArgument(options.dir);
    config.Running = options.settings;
    config.Locked = options.set;
    TRY(config.Zone, timeZone());
    config.Started = started;

    const auto zoneName =
        options.settings.TimeZone.empty()
            ? Format("the system's ({})", config.Zone.AbbreviationAt(started.Wall))
            : options.settings.TimeZone;
    config.Status = [this, zoneName] { return pageStatus(zoneName); };
    config.Restart = [this] {
        running.Cancel(errRestart);
        return Result<void>();
    };

    config.Helper = [this] { return helper->Snapshot(); };
    config.CallHook = [this](std::string_view token) { return helper->CallHook(token); };
    config.Cancel = [this](int timer) { return helper->Cancel(timer); };
    config.MatterCode = [this]() -> Result<ui::SetupCode> {
        TRY(const auto codes, setup.Codes());
        return ui::SetupCode{codes.Manual, codes.QR};
    };
    config.PairCodes = &pairCodes;

    offerBridge(config);
    if (discovery) {
        config.Discovered = [this] { return discovery->Snapshot(); };
        config.Scan = [this] { discovery->ScanNow(); };
    }
    if (updates) offerUpdates(config, *updates);
    return config;
}

Result<undo> homeServer::servePage() {
    if (!hasPage()) return undo();
    TRY(const auto config, pageConfig());
    page = std::make_unique<ui::server::Server>(config);
    helper->SetHomeValues(valuesOf(page->Home()));

    auto listener = std::move(pagePort);
    auto news = Format("web page on port {}", listener->Local().Port);
    if (pageStore->NeedsPassword()) {
        news += Format(": the first visit asks for a one-time code; {} ui code{} prints it",
                       config.Command, config.DirArg);
    }
    if (certificate) {
        listener =
            webtls::Sniff(std::move(listener), [this] { return certificate->Current().TLS; });
    }

    const auto handler = [this](const Context& context, http::Request request) {
        return page->Handle(context, std::move(request));
    };
    const auto web =
        std::make_shared<http::Server>(root, handler, http::ServerOptions{.Logf = logf});
    web->Listen(std::move(listener));
    logf(news);
    const auto endGraphs =
        runBeside("graphs", [this](const Context& context) { page->Run(context); });
    return undo([web, endGraphs] {
        web->Close();
        endGraphs();  // last, so that it saves the data of the last request
    });
}

}  // namespace tarnwel
