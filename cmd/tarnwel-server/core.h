#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/context.h"
#include "base/log.h"
#include "base/saver.h"
#include "base/worker.h"
#include "cmd/tarnwel-server/options.h"
#include "internal/driver/table.h"
#include "internal/setupcode/setupcode.h"
#include "platform/files/lock.h"
#include "platform/net/interfaces.h"
#include "platform/net/udp.h"
#include "platform/zone/zone.h"

namespace tarnwel {

// The server fails with this error to start again.
inline constexpr ErrorKind errRestart{"restart"};
// A signal has ended it.
inline constexpr ErrorKind errStopped{"stopped"};

// What all parts of the running server share: the options, the state folder, the network and the
// secrets.
struct core {
    core(Scope& running, const tarnwel::options& options, Logf logf);

    // Fails, and changes nothing, if another server runs. The members below are there after it.
    Result<void> Open();

    std::string file(std::string_view name) const;  // in the state folder
    bool hasPage() const { return !options.uiAddr.empty(); }

    Scope& running;  // ending it ends the server, with the same cause
    const Context root = running.Detached();
    const Moment started = root.Time().Now();
    tarnwel::options options;  // with the saved settings
    const Logf logf;
    const driver::Table drivers;
    const driver::World world;  // the drivers'

    std::optional<files::Lock> lock;       // none if the file system can't lock
    std::unique_ptr<net::UdpSocket> port;  // Matter's
    zone::Zone timeZone;
    net::Interface interface;
    setupcode::Setup setup;
    std::string ntfyToken;
    std::string apiToken;

private:
    Result<void> lockFolder();
    void removeLeftovers() const;
    Result<void> restoreSnapshot();
    void awaitRoom(const Context& context) const;
    void followNetwork(const Context& context) const;
    Result<void> readSetup();
    Result<void> saveSetup() const;
    Result<void> readTokens();

    std::optional<Worker> restoring;  // until the snapshot has room
    std::optional<Worker> following;  // unless a person chose the interface
    std::optional<Saver> saving;      // if the disk didn't take the setup code
};

}  // namespace tarnwel
