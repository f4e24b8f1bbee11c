#include "cmd/tarnwel-server/home_server.h"

#include "base/text.h"
#include "base/wait.h"
#include "cmd/tarnwel-server/interface.h"
#include "cmd/tarnwel-server/restart.h"
#include "cmd/tarnwel-server/version.h"
#include "internal/snapshot/restore.h"
#include "platform/files/files.h"
#include "platform/process/self.h"

namespace tarnwel {
namespace {

constexpr ErrorKind errStopped{"stopped"};

}  // namespace

homeServer::homeServer(const Context& root, const tarnwel::options& options, Logf logf)
    : running(root), options(options), logf(std::move(logf)) {}

std::string homeServer::file(std::string_view name) const { return files::Join(options.dir, name); }

Result<void> homeServer::Run() {
    // The first two make sure that nothing is touched beside a server that runs already.
    const std::vector<step> steps = {
        {"state directory", [this] { return lockFolder(); }},
        {"Matter port", [this] { return openPort(); }},
        {"crash log", [this] { return keepCrashLog(); }},
        {"snapshot", [this] { return restoreSnapshot(); }},
        {"saved settings", [this] { return readSettings(); }},
        {"network", [this] { return findNetwork(); }},
        {"setup code", [this] { return readSetup(); }},
        {"state", [this] { return readState(); }},
    };
    auto signals = std::make_unique<process::StopSignals>([this] { running.Cancel(errStopped); });
    const auto ended = runSteps(
        steps,
        [&]() -> Result<void> {
            announce();
            auto cause = Signal().Wait(running);
            signals.reset();  // a second signal ends the program at once
            return cause;
        },
        logf);
    if (!ended && Is(ended.error(), errStopped)) return {};
    return ended;
}

Result<undo> homeServer::lockFolder() {
    auto taken = files::Lock::TakeFolder(options.dir);
    if (taken) {
        lock = *std::move(taken);
        return undo([this] { lock.reset(); });
    }
    if (Is(taken.error(), files::ErrLocked)) {
        return Error("another tarnwel-server runs with " + options.dir);
    }
    logf(Format("{}; make sure that no other server runs with this folder", taken.error()));
    return undo();
}

Result<undo> homeServer::openPort() {
    const net::Endpoint all{net::Address::Any6(), static_cast<uint16_t>(options.port)};
    TRY(port, net::UdpSocket::Open({.Bind = all, .BothFamilies = true}));
    return undo([this] { port.reset(); });
}

Result<undo> homeServer::keepCrashLog() {
    if (options.group.empty()) return undo();
    if (const auto kept = crashLog(options.dir); !kept) {
        logf(Format("crash.log: {}", kept.error()));
    }
    return undo();
}

Result<undo> homeServer::restoreSnapshot() {
    const auto restored = snapshot::Apply(options.dir);
    if (!restored) return Wrap("restoring the snapshot", restored.error());
    if (!restored->empty()) {
        logf(Format("snapshot restored: {} files; old files kept in before-restore",
                    restored->size()));
    }
    return undo();
}

Result<undo> homeServer::readSettings() {
    applySettings(options, logf);
    return undo();
}

Result<undo> homeServer::findNetwork() {
    TRY(interface, awaitInterface(running, options.iface, logf));
    return undo();
}

Result<undo> homeServer::readSetup() {
    TRY(setup, setupcode::Load(file("setup.json"), macID(interface)));
    return undo();
}

Result<undo> homeServer::readState() {
    TRY(auto loaded, loadState(file("state.json")));
    if (options.reset) {
        stateFile kept;
        kept.RebootCount = loaded.RebootCount;
        kept.Helper = std::move(loaded.Helper);
        loaded = std::move(kept);
    }
    if (loaded.RebootCount < 65535) loaded.RebootCount++;
    TRY(saveState(file("state.json"), loaded));
    state.emplace(file("state.json"), std::move(loaded), logf);
    return undo([this] { state.reset(); });
}

void homeServer::announce() const {
    std::string missing = "the Matter bridge";
    if (!options.apiAddr.empty()) missing += ", the settings API (-api)";
    if (options.settings.Bridge) missing += ", the HomeKit bridge (-bridge)";
    if (options.settings.Discover) missing += ", discovery (-discover)";
    if (!options.uiAddr.empty()) missing += ", the web page (-ui)";
    logf(Format("{} {} runs; this version doesn't have yet: {}", options.settings.Name,
                programVersion, missing));
}

}  // namespace tarnwel
