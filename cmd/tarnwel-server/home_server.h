#pragma once

#include <memory>
#include <optional>

#include "base/context.h"
#include "base/log.h"
#include "cmd/tarnwel-server/options.h"
#include "cmd/tarnwel-server/state_file.h"
#include "cmd/tarnwel-server/steps.h"
#include "internal/helper/helper.h"
#include "internal/setupcode/setupcode.h"
#include "matter/mdns/responder.h"
#include "matter/node/node.h"
#include "platform/files/lock.h"
#include "platform/net/interfaces.h"
#include "platform/net/udp.h"

namespace tarnwel {

// Serves the home. Its members are what the steps of the start have made and later ones use.
class homeServer {
public:
    homeServer(const Context& root, const options& options, Logf logf);

    // Returns when somebody stops the program; fails with errRestart when it is to start again.
    Result<void> Run();

private:
    // The steps.
    Result<undo> lockFolder();
    Result<undo> openPort();
    Result<undo> keepCrashLog();
    Result<undo> restoreSnapshot();
    Result<undo> readSettings();
    Result<undo> findNetwork();
    Result<undo> readSetup();
    Result<undo> readState();
    // home_matter.cc
    Result<undo> makeResponder();
    Result<undo> makeHelper();
    Result<undo> makeNode();
    Result<undo> runHelper();
    Result<undo> runWeather();
    Result<undo> serveApi();
    Result<undo> runNode();
    Result<undo> advertise();

    helper::Config helperConfig();
    Result<node::Config> nodeConfig();
    Result<void> grow(const std::string& option, int count);
    // Runs it on a thread of its own until the undo, which ends its context.
    undo runBeside(const std::string& name, std::function<void(const Context&)> run) const;

    std::string file(std::string_view name) const;  // in the state directory
    void announce() const;

    const Context root;
    Scope running;  // whoever ends it ends the server, for that cause
    tarnwel::options options;
    const Logf logf;

    std::optional<files::Lock> lock;
    std::unique_ptr<net::UdpSocket> port;
    net::Interface interface;
    setupcode::Setup setup;
    std::optional<keptState> state;
    std::unique_ptr<mdns::Responder> responder;
    std::unique_ptr<helper::Helper> helper;
    std::unique_ptr<node::Node> node;

    Timer restartSoon;
};

}  // namespace tarnwel
