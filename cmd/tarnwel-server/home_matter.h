#pragma once

#include <functional>
#include <memory>

#include "cmd/tarnwel-server/core.h"
#include "cmd/tarnwel-server/state_file.h"
#include "internal/helper/helper.h"
#include "matter/node/node.h"
#include "platform/mdns/responder.h"

namespace tarnwel {

struct webAccess;

// The Matter side: the node with the helper's accessories, their saved state, and the responder,
// which advertises HomeKit's servers too.
struct matterSide {
    matterSide(core& shared, webAccess& web);

    // With -reset it forgets the homes, so it comes after everything else that can refuse the
    // start. The node doesn't answer yet.
    Result<void> Open();

    core& shared;
    webAccess& web;
    Timer restartSoon;

    // All of them are there after Open.
    std::unique_ptr<keptState> state;
    std::unique_ptr<mdns::Responder> responder;
    std::unique_ptr<helper::Helper> helper;
    std::unique_ptr<node::Node> node;

    std::function<void()> flushMirror;  // set before the node answers, if there is a mirror

private:
    Result<void> readState();
    Result<void> makeResponder();
    helper::Config helperConfig();
    Result<void> makeNode();
    Result<node::Config> nodeConfig();
};

}  // namespace tarnwel
