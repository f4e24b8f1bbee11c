#include <algorithm>
#include <utility>

#include "base/backoff.h"
#include "base/text.h"
#include "base/wait.h"
#include "matter/node/node.h"

// Subscribers expect their subscriptions to survive a restart of the program. So the node connects
// to them again.
namespace tarnwel::node {

namespace {

using std::chrono::seconds;

constexpr Duration maxResumeWait = seconds(600);
constexpr Duration timeToReach = seconds(30);

}  // namespace

void Node::resumeSubscriptions() {
    std::set<subscriber> all;
    for (const auto& one : server->Pending()) all.insert({one.FabricIndex, one.NodeID});
    for (const auto& one : all) {
        threads.Start("matter resume", [this, one] { resume(one); });
    }
}

void Node::resume(const subscriber& of) {
    const auto name = Format("{:016X} on fabric {}", of.node, of.fabric);
    Backoff backoff({.First = config.ResumeWait, .Max = maxResumeWait});
    for (int attempt = 1;; attempt++) {
        // The subscriber may have connected by itself meanwhile.
        const auto waiting = pendingOf(of);
        if (waiting.empty()) return;
        const auto fabrics = device->Fabrics()->Get();
        const auto fabric = std::ranges::find(*fabrics, of.fabric, &sigma::Fabric::Index);
        if (fabric == fabrics->end() || !config.Resolve) {
            config.Logf(
                "node: dropping {} saved subscriptions of node {}: no fabric or no "
                "resolver",
                waiting.size(), name);
            return drop(waiting);
        }
        const auto session = reach(*fabric, of.node);
        if (session) {
            config.Logf("node: opened {} to resume its subscriptions", (*session)->String());
            for (const auto& one : waiting) {
                const auto resumed = server->Resume(*session, one);
                if (resumed || Is(resumed.error(), server::ErrNotWaiting)) continue;
                config.Logf("node: dropped: {}", resumed.error());
            }
            return;
        }
        if (life.Ended()) return;  // keep them for the next start
        config.Logf("node: reaching subscriber {} (try {} of {}): {}", name, attempt,
                    config.ResumeRetries, session.error());
        if (attempt >= config.ResumeRetries) {
            config.Logf("node: dropping {} saved subscriptions of node {}", waiting.size(), name);
            return drop(waiting);
        }
        if (!Sleep(life, backoff.Next())) return;
    }
}

std::vector<server::Saved> Node::pendingOf(const subscriber& one) {
    auto all = server->Pending();
    std::erase_if(all, [&](const server::Saved& saved) {
        return subscriber{saved.FabricIndex, saved.NodeID} != one;
    });
    return all;
}

void Node::drop(const std::vector<server::Saved>& all) {
    for (const auto& one : all) server->Drop(one.ID);
}

Result<std::shared_ptr<transport::Session>> Node::reach(
    const std::shared_ptr<const sigma::Fabric>& fabric, uint64_t node) {
    const Scope limited(life, timeToReach);
    TRY(const auto address, config.Resolve(limited, {fabric->CompressedID, node}));
    return transport->CASE(limited, address, fabric, node);
}

}  // namespace tarnwel::node
