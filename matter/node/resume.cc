/*
 * Calls back the controllers whose saved subscriptions wait to be resumed. callBack starts one
 * thread per subscriber, which looks up its addresses, opens a session and resumes the
 * subscriptions one after another. After a failure it waits, but a change of the network cuts the
 * wait short. The thread ends when nothing is pending for its subscriber or when the node closes.
 */
#include <algorithm>
#include <utility>

#include "base/backoff.h"
#include "base/text.h"
#include "base/wait.h"
#include "matter/node/node.h"

// Subscribers expect that their subscriptions survive a restart of the program, and some minutes
// without a network. So the node connects to them again.
namespace tarnwel::node {

namespace {

using std::chrono::seconds;

// With the default first wait of 5 s, the waits are 5, 10, 20 and so on up to 320 s, then 600 s.
constexpr Duration maxResumeWait = seconds(600);
constexpr Duration timeToReach = seconds(30);

}  // namespace

void Node::callBack(const subscriber& one) {
    const MutexLock lock(calling);
    if (!called.insert(one).second) return;
    // Without a thread the entry must go, or later calls would take the subscriber for served.
    if (!threads.Start("matter resume", [this, one] { resume(one); })) called.erase(one);
}

void Node::resume(const subscriber& of) {
    const auto name = Format("{:016X} on fabric {}", of.node, of.fabric);
    Backoff backoff({.First = config.ResumeWait, .Max = maxResumeWait});
    for (int attempt = 1;; attempt++) {
        MutexLock lock(calling);
        // Read before the try, so that a change during the try also ends the wait after it.
        const auto changesBefore = networkChanges;
        lock.Unlock();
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
            drop(waiting);
            // Goes back to pendingOf, which removes the subscriber from `called`. A plain return
            // would leave it there.
            continue;
        }
        const auto resumed = resume(*fabric, waiting);
        // Checked before the error, because closing makes the try fail too, and that must not lead
        // to a drop.
        if (life.Ended()) return;  // keep them for the next start
        if (resumed) continue;
        config.Logf("node: reaching subscriber {} (try {} of {}): {}", name, attempt,
                    config.ResumeRetries, resumed.error());
        if (attempt >= config.ResumeRetries) {
            config.Logf("node: dropping {} saved subscriptions of node {}", waiting.size(), name);
            drop(waiting);
        } else if (awaitNetwork(backoff.Next(), changesBefore)) {
            backoff.Reset();
            // The loop makes it 1 again, so a changed network gets the full number of tries.
            attempt = 0;
        }
    }
}

// Fails if the subscriber doesn't answer.
Result<void> Node::resume(const std::shared_ptr<const sigma::Fabric>& fabric,
                          const std::vector<server::Saved>& waiting) {
    // All of them belong to one node, and the caller has made sure that there is at least one.
    TRY(const auto session, reach(fabric, waiting.front().NodeID));
    config.Logf("node: opened {} to resume its subscriptions", session->String());
    for (const auto& one : waiting) {
        const auto resumed = server->Resume(session, one);
        if (resumed || Is(resumed.error(), server::ErrNotWaiting)) continue;
        // The others stay pending for the next try. Other errors concern just this subscription.
        if (Is(resumed.error(), server::ErrNoAnswer)) return resumed;
        config.Logf("node: dropped: {}", resumed.error());
    }
    return {};
}

// Waits for this time. True if an interface has changed since the last try began: the network may
// be back.
bool Node::awaitNetwork(Duration longest, uint64_t changesBefore) {
    const Scope limited(life, longest);
    const MutexLock lock(calling);
    return networkChanged.Wait(limited, calling,
                               [&]() REQUIRES(calling) { return networkChanges != changesBefore; });
}

// If none is left, the subscriber's thread ends.
std::vector<server::Saved> Node::pendingOf(const subscriber& one) {
    // Held over both steps. Otherwise callBack could find the entry just before it is erased and
    // start no thread for a new subscription.
    const MutexLock lock(calling);
    auto all = server->Pending();
    std::erase_if(all, [&](const server::Saved& saved) {
        return subscriber{saved.FabricIndex, saved.NodeID} != one;
    });
    if (all.empty()) called.erase(one);
    return all;
}

void Node::drop(const std::vector<server::Saved>& all) {
    for (const auto& one : all) server->Drop(one.ID);
}

Result<std::shared_ptr<transport::Session>> Node::reach(
    const std::shared_ptr<const sigma::Fabric>& fabric, uint64_t node) {
    // One limit for the lookup and all addresses together.
    const Scope limited(life, timeToReach);
    const advertise::Operational peer{fabric->CompressedID, node};
    TRY(const auto addresses, config.Resolve(limited, peer.InstanceName()));
    // The result if there are no addresses or none has a route.
    Result<std::shared_ptr<transport::Session>> session = Error("node: no route to it");
    for (const auto& address : addresses) {
        const net::UdpOptions there{
            .Bind = {address.Host.Is4() ? net::Address::Any4() : net::Address::Any6(), 0},
            .Peer = address};
        // Opening a socket with a peer sends nothing but fails without a route, which saves the
        // wait for a handshake.
        if (!net::UdpSocket::Open(there)) continue;  // no route
        session = transport->CASE(limited, address, fabric, node);
        if (session || limited.Ended()) break;
    }
    return session;
}

}  // namespace tarnwel::node
