#include "cmd/tarnwel-server/home_server.h"

#include <atomic>
#include <cerrno>

#include "base/text.h"
#include "base/wait.h"
#include "base/worker.h"
#include "cmd/tarnwel-server/interface.h"
#include "cmd/tarnwel-server/page_command.h"
#include "cmd/tarnwel-server/restart.h"
#include "cmd/tarnwel-server/version.h"
#include "internal/bridge/reset.h"
#include "internal/drivers/all/all.h"
#include "internal/snapshot/restore.h"
#include "platform/files/files.h"
#include "platform/process/heap.h"
#include "platform/process/self.h"

namespace tarnwel {
namespace {

constexpr ErrorKind errStopped{"stopped"};
constexpr Duration lastCommandsTime = std::chrono::milliseconds(1500);

constexpr size_t minApiToken = 16;
constexpr size_t maxTokenFile = size_t{64} << 10;

Result<std::string> readToken(const std::string& path) {
    TRY(const auto content, files::Read(path, maxTokenFile));
    return std::string(Trim(AsText(content)));
}

bool isFullDisk(const Error& error) {
    const auto* failure = As<system::Failure>(error);
    return failure != nullptr && (failure->Number == ENOSPC || failure->Number == EDQUOT);
}

}  // namespace

homeServer::homeServer(const Context& root, const tarnwel::options& options, ui::Logs& logs,
                       Logf logf)
    : root(root),
      running(root),
      driving(root),
      endDriving(running, [this] { driving.SetLimit(lastCommandsTime, errStopped); }),
      options(options),
      logf(std::move(logf)),
      drivers(all::Drivers()),
      driversHome(drivers.Open(options.dir, root.Time(), this->logf)),
      logs(logs),
      restartSoon(root.Time(), [this] { running.Cancel(errRestart); }) {}

std::string homeServer::file(std::string_view name) const { return files::Join(options.dir, name); }

std::vector<step> homeServer::steps() {
    return {
        // These two come first, so that nothing changes if another server is running.
        {"state directory", [this] { return lockFolder(); }},
        {"Matter port", [this] { return openPort(); }},

        {"leftovers", [this] { return removeLeftovers(); }},
        {"crash log", [this] { return keepCrashLog(); }},
        {"snapshot", [this] { return restoreSnapshot(); }},
        {"saved settings", [this] { return readSettings(); }},
        {"network", [this] { return findNetwork(); }},
        {"setup code", [this] { return readSetup(); }},
        {"tokens", [this] { return readTokens(); }},
        // Before any HomeKit server, which may have been given the same port on the page.
        {"web page's port", [this] { return openPagePort(); }},
        {"settings API's port", [this] { return openApiPort(); }},
        {"multicast DNS's port", [this] { return checkMulticast(); }},
        {"web page's access", [this] { return readPageAccess(); }},
        // With -reset it forgets the homes, so it comes after the steps that can refuse the start.
        {"state", [this] { return readState(); }},

        {"heap", [this] { return runBeside("heap", process::KeepHeapTrimmed); }},
        {"responder", [this] { return makeResponder(); }},
        {"web certificate", [this] { return loadCertificate(); }},
        {"helper", [this] { return makeHelper(); }},
        {"node", [this] { return makeNode(); }},
        {"HomeKit", [this] { return runBridge(); }},
        // Before the node answers: a hub forgets devices that are missing.
        {"Matter mirror", [this] { return runMirror(); }},

        // The node ends after everything that reports through it.
        {"Matter", [this] { return runNode(); }},
        {"helper's clock", [this] { return runHelper(); }},
        {"weather", [this] { return runWeather(); }},
        {"discovery", [this] { return runDiscovery(); }},
        {"settings API", [this] { return serveApi(); }},
        {"multicast DNS", [this] { return advertise(); }},
        {"update check", [this] { return watchReleases(); }},

        // Calls into all the others, so it ends first.
        {"web page", [this] { return servePage(); }},
    };
}

Result<void> homeServer::Run() {
    std::atomic<bool> toldToStop = false;
    const auto serve = [this] {
        announce();
        return Signal().Wait(running);
    };
    const process::StopSignals signals([&] {
        toldToStop = true;
        running.Cancel(errStopped);
    });
    auto ended = runSteps(steps(), serve, logf);
    if (ended || Is(ended.error(), errStopped)) return {};
    // A stop signal overrides a pending restart.
    if (toldToStop && Is(ended.error(), errRestart)) return {};
    return ended;
}

Result<undo> homeServer::lockFolder() {
    auto taken = files::Lock::TakeFolder(options.dir);
    if (taken) {
        lock = *std::move(taken);
        return undo([this] { lock.reset(); });
    }
    if (Is(taken.error(), files::ErrLocked)) {
        return Error("another tarnwel-server is using " + options.dir);
    }
    logf("{}; make sure that no other server uses this folder", taken.error());
    return undo();
}

Result<undo> homeServer::openPort() {
    const net::Endpoint all{net::Address::Any6(), static_cast<uint16_t>(options.port)};
    TRY(port, net::UdpSocket::Open({.Bind = all, .BothFamilies = true}));
    return undo([this] { port.reset(); });
}

// They may hold keys, even of homes that were forgotten since.
Result<undo> homeServer::removeLeftovers() {
    if (!lock) return undo();
    // The state directory may also contain other people's files.
    for (const auto& removed : {files::RemoveLeftovers(options.dir, files::Depth::Folder),
                                files::RemoveLeftovers(file("bridge"), files::Depth::Tree)}) {
        if (!removed) logf("temporary files: {}", removed.error());
    }
    return undo();
}

Result<undo> homeServer::keepCrashLog() {
    if (options.group.empty()) return undo();
    if (const auto kept = crashLog(options.dir); !kept) {
        logf("crash.log: {}", kept.error());
    }
    return undo();
}

Result<undo> homeServer::restoreSnapshot() {
    const auto restored = snapshot::Apply(options.dir);
    if (!restored && Is(restored.error(), snapshot::ErrNoRoom)) {
        logf("{}; starting with the files as they are", restored.error());
        return runBeside("restore", [this](const Context& context) { awaitRoom(context); });
    }
    if (!restored) return Wrap("restoring the snapshot", restored.error());
    if (!restored->empty()) {
        logf("snapshot restored: {} files; old files kept in before-restore", restored->size());
    }
    return undo();
}

void homeServer::awaitRoom(const Context& context) {
    while (Sleep(context, std::chrono::minutes(10))) {
        if (!snapshot::Staged(options.dir)) return;  // somebody has cancelled it on the page
        if (snapshot::CheckRoom(options.dir)) return running.Cancel(errRestart);
    }
}

Result<undo> homeServer::readSettings() {
    applySettings(options, logf);
    return undo();
}

Result<undo> homeServer::findNetwork() {
    TRY(interface, awaitInterface(running, options.iface, logf));
    if (!options.iface.empty()) return undo();
    return runBeside("network", [this](const Context& context) { followNetwork(context); });
}

void homeServer::followNetwork(const Context& context) {
    const auto other = awaitOtherInterface(context, interface.Name);
    if (!other) return;
    logf("{} has no address any more; changing to {}", interface.Name, *other);
    running.Cancel(errRestart);
}

Result<undo> homeServer::readSetup() {
    const auto path = file("setup.json");
    auto loaded = setupcode::Load(path, macID(interface));
    if (loaded) {
        setup = *std::move(loaded);
        return undo();
    }
    if (files::Exists(path)) return loaded.error();
    // Nobody could pair with a code that is never saved. A home is served all the same.
    if (!isFullDisk(loaded.error()) && !files::Exists(file("state.json"))) {
        return Wrap("nothing can be saved in " + options.dir, loaded.error());
    }
    logf("{}; the setup code is saved later", loaded.error());
    setup = setupcode::New(crypto::SystemRandom(), macID(interface));
    setupSaver.emplace(
        root.Time(), "setup code", [this] { return saveSetup(); }, logf);
    setupSaver->Save(std::chrono::seconds(10));
    return undo([this] { setupSaver.reset(); });
}

Result<void> homeServer::saveSetup() {
    auto saved = setupcode::Save(file("setup.json"), setup);
    if (saved || !Is(saved.error(), system::ErrExists)) return saved;
    // Another program has saved a code first, and may have shown it to a person.
    running.Cancel(errRestart);
    return {};
}

Result<undo> homeServer::readTokens() {
    ntfyToken = options.settings.NtfyToken;
    if (!options.ntfyTokenFile.empty()) {
        TRY(ntfyToken, readToken(options.ntfyTokenFile));
    }
    if (options.apiTokenFile.empty()) return undo();
    TRY(apiToken, readToken(options.apiTokenFile));
    if (apiToken.size() < minApiToken) {
        return Errorf("the API token must be at least {} characters", minApiToken);
    }
    return undo();
}

Result<undo> homeServer::readState() {
    TRY(auto loaded, loadState(file("state.json")));
    // The service's options stay, and it starts again with them.
    const bool resets = options.reset && loaded.ResetBy != options.line;
    if (options.reset && !resets) {
        logf("-reset forgot the homes at an earlier start, and does nothing now");
    }
    loaded = nextRun(std::move(loaded), resets, root.Time().Now().Wall);
    if (resets) {
        loaded.ResetBy = options.line;
        // A full disk doesn't stop other starts, but forgotten homes must not come back.
        auto forgotten = bridge::ForgetHomes(driversHome.Dir, root.Time());
        if (forgotten) forgotten = saveState(file("state.json"), loaded);
        if (!forgotten) return Wrap("the homes can't be forgotten", forgotten.error());
    } else if (!options.set.contains("reset")) {  // a restart by itself adds -reset=false
        loaded.ResetBy.clear();
    }
    for (const auto& option : helper::countOptions()) {
        loaded.Counts[option.Name] = options.settings.*option.Count;
    }
    state.emplace(root, file("state.json"), std::move(loaded), logf);
    return undo([this] { state.reset(); });
}

undo homeServer::runBeside(const std::string& name, std::function<void(const Context&)> run) const {
    return [worker = std::make_shared<Worker>(root, name, std::move(run))] { worker->Stop(); };
}

void homeServer::announce() const {
    const auto& settings = options.settings;
    logf("{} {}: {} timers, {} alerts, {} date ranges", settings.Name, programVersion,
         settings.Timers, settings.Alerts, settings.Dates);
    std::vector<std::string> addresses;
    for (const auto& address : responder->Addresses()) addresses.push_back(address.Text());
    const auto where =
        Format("on {} {}, UDP port {}", interface.Name, ListText(addresses), options.port);
    if (node->Device().Commissioned()) {
        logf("paired; serving " + where);
    } else {
        logf("ready to pair {}; tarnwel-server -pin{} shows the QR code", where,
             dirArgument(options.dir));
    }
}

}  // namespace tarnwel
