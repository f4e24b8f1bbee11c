#pragma once

#include <memory>
#include <optional>

#include "base/context.h"
#include "base/log.h"
#include "base/saver.h"
#include "cmd/tarnwel-server/options.h"
#include "cmd/tarnwel-server/state_file.h"
#include "cmd/tarnwel-server/steps.h"
#include "cmd/tarnwel-server/updater.h"
#include "internal/bridgerun/run.h"
#include "internal/discover/runner.h"
#include "internal/helper/helper.h"
#include "internal/home/codes.h"
#include "internal/matterbridge/bridge.h"
#include "internal/setupcode/setupcode.h"
#include "internal/ui/logs.h"
#include "internal/ui/server/server.h"
#include "internal/webtls/certificate.h"
#include "matter/node/node.h"
#include "platform/files/lock.h"
#include "platform/mdns/responder.h"
#include "platform/net/interfaces.h"
#include "platform/net/udp.h"

namespace tarnwel {

// The running server. Its members are made by the steps of the start, for use by later steps.
class homeServer {
public:
    // `logs` gets every line that `logf` gets, and must outlive the server.
    homeServer(const Context& root, const options& options, ui::Logs& logs, Logf logf);

    // Returns when a signal stops the program. Fails with errRestart when it must start again.
    Result<void> Run();

private:
    std::vector<step> steps();

    // home_server.cc
    Result<undo> lockFolder();
    Result<undo> openPort();
    Result<undo> removeLeftovers();
    Result<undo> keepCrashLog();
    Result<undo> restoreSnapshot();
    Result<undo> readSettings();
    Result<undo> findNetwork();
    Result<undo> readSetup();
    Result<undo> readTokens();
    Result<undo> readState();
    // home_matter.cc
    Result<undo> checkMulticast();
    Result<undo> makeResponder();
    Result<undo> makeHelper();
    Result<undo> makeNode();
    Result<undo> runNode();
    Result<undo> runHelper();
    Result<undo> runWeather();
    Result<undo> openApiPort();
    Result<undo> serveApi();
    Result<undo> advertise();
    // home_bridge.cc
    Result<undo> runBridge();
    Result<undo> runMirror();
    // home_web.cc
    Result<undo> runDiscovery();
    Result<undo> loadCertificate();
    Result<undo> openPagePort();
    Result<undo> readPageAccess();
    Result<undo> watchReleases();
    Result<undo> servePage();

    helper::Config helperConfig();
    Result<node::Config> nodeConfig();
    Result<ui::Config> pageConfig();
    ui::Status pageStatus(const std::string& zoneName) const;
    std::optional<ui::BridgeStatus> bridgeStatus() const;
    Result<void> startMatterBridge();
    Result<void> keepLastMirrored(const Error& fault);
    Result<void> showInMatter(const matterbridge::Config& config,
                              const std::vector<matterbridge::Source>& sources);
    Result<std::vector<matterbridge::Source>> mirrorSources() const;
    void offerBridge(ui::Config& config);
    Result<zone::Zone> timeZone() const;
    Result<void> grow(const std::string& option, int count);
    Result<void> saveSetup();
    void awaitRoom(const Context& context);
    void followNetwork(const Context& context);
    // Runs a function on a thread of its own until the undo, which ends its context.
    undo runBeside(const std::string& name, std::function<void(const Context&)> run) const;

    std::string file(std::string_view name) const;  // in the state directory
    bool hasPage() const { return !options.uiAddr.empty(); }
    void announce() const;

    const Context root;
    const Moment started = root.Time().Now();
    Scope running;  // ending it ends the server, with the same cause
    // The drivers run a little longer, for the last commands that Matter has accepted.
    Scope driving;
    const EndHook endDriving;
    tarnwel::options options;
    const Logf logf;
    const driver::Table drivers;
    const driver::World driversHome;

    std::optional<files::Lock> lock;
    std::unique_ptr<net::UdpSocket> port;
    net::Interface interface;
    setupcode::Setup setup;
    std::optional<Saver> setupSaver;  // while the disk hasn't taken it
    std::string ntfyToken;
    std::string apiToken;
    std::unique_ptr<net::TcpListener> apiPort;  // until the settings API is served
    std::string apiAddress;                     // where it listens
    std::optional<keptState> state;
    std::unique_ptr<mdns::Responder> responder;
    std::unique_ptr<ui::Store> pageStore;
    std::unique_ptr<ui::server::Server> page;  // outlives the helper, which reads the home from it
    std::unique_ptr<helper::Helper> helper;
    std::unique_ptr<node::Node> node;
    std::unique_ptr<bridgerun::Run> bridgeRun;  // this and the mirror may be missing
    std::string bridgeFault;                    // why the bridge is missing
    std::unique_ptr<matterbridge::Bridge> mirror;
    bool lacksBridged = false;  // homes know mirrored devices that couldn't be added

    // For the web page.
    std::unique_ptr<discover::Runner> discovery;  // with -discover
    ui::Logs& logs;
    home::Codes pairCodes;
    std::unique_ptr<webtls::Certificate> certificate;  // without it the page is plain HTTP only
    std::unique_ptr<net::TcpListener> pagePort;        // until the page is served
    std::unique_ptr<updater> updates;                  // may be missing

    Timer restartSoon;
};

}  // namespace tarnwel
