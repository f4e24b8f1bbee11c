#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "cmd/tarnwel-server/home_matter.h"
#include "internal/bridgerun/run.h"
#include "internal/matterbridge/bridge.h"
#include "internal/ui/config.h"

namespace tarnwel {

// The HomeKit side: the drivers with their bridges, and the mirror of their devices in Matter. If
// either fails, it is missing, and the rest of the server runs.
class homekitSide {
public:
    homekitSide(core& shared, matterSide& matter);

    // Whether homes know mirrored devices that couldn't be added. They would forget them if the
    // node answered.
    bool lacksMirrored = false;

    // Until the mirrored devices have told their state, or for some seconds. Hubs that were told
    // that of the last run would run their rules when it changes.
    void awaitDevices(const Context& context) const;

    // For the web page.
    void offer(ui::Config& config) const;
    std::optional<ui::BridgeStatus> status() const;
    std::string fault() const { return bridgeRun ? bridgeRun->MainFault() : startFault; }

private:
    void runBridge();
    void runMirror();
    Result<void> startMirror();
    Result<void> keepLastMirrored(const Error& fault);
    Result<void> showInMatter(const matterbridge::Config& config,
                              const std::vector<matterbridge::Source>& sources);
    Result<std::vector<matterbridge::Source>> mirrorSources() const;

    core& shared;
    matterSide& matter;

    // The drivers run a little longer than the server, for the last commands that Matter has
    // accepted.
    Scope driving;
    const EndHook endDriving;
    std::unique_ptr<bridgerun::Run> bridgeRun;
    std::string startFault;  // why it is missing
    std::unique_ptr<matterbridge::Bridge> mirror;
};

}  // namespace tarnwel
