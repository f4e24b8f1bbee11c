#pragma once

#include <atomic>
#include <bitset>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/log.h"
#include "matter/transport/loop.h"
#include "matter/transport/node.h"
#include "platform/crypto/random.h"

namespace tarnwel::transport {

// The local IDs of sessions: 1 to 65535, each in use at most once.
class sessionIDs {
public:
    // Reserves one ID. Destroying it frees the ID.
    class taken {
    public:
        taken(taken&& other) noexcept : from(std::exchange(other.from, nullptr)), id(other.id) {}
        ~taken() {
            if (from != nullptr) from->used.reset(id);
        }
        taken& operator=(taken&&) = delete;

        uint16_t operator*() const { return id; }

    private:
        friend class sessionIDs;
        taken(sessionIDs* from, uint16_t id) : from(from), id(id) {}
        sessionIDs* from;
        uint16_t id;
    };

    // Empty when all are in use.
    std::optional<taken> take(crypto::Random& random) {
        if (used.count() >= used.size() - 1) return {};
        auto id = static_cast<uint16_t>(random.Number());
        while (id == 0 || used.test(id)) id++;
        used.set(id);
        return taken(this, id);
    }

private:
    std::bitset<0x10000> used;
};

struct counters {
    std::atomic<int64_t> sent = 0;
    std::atomic<int64_t> received = 0;
    std::atomic<int64_t> retransmissions = 0;
    std::atomic<int64_t> duplicates = 0;
    std::atomic<int64_t> dropped = 0;
};

// Shared by the parts of a node that run on its event loop.
struct sharedState {
    Clock& clock;
    net::UdpSocket& conn;
    crypto::Random& random;
    const pase::SessionParams params;
    const Logf logf;
    const Logf logStranger = LimitLog(clock, logf);      // for lines that strangers can cause
    const std::function<void(const TraceEvent&)> trace;  // may be empty

    // Lets other threads run work on the event loop. The work may safely refer to the parts of the
    // node: after the node is closed it isn't run.
    const std::shared_ptr<owner> loop;
    // Runs a function on the delivery thread, after the earlier ones.
    const std::function<void(std::function<void()>)> deliver;

    counters& stats;
    transport::alarms alarms{clock};

    sessionIDs ids;

    // Objects that a step of the event loop has removed from the tables. They are destroyed at the
    // end of the step, since callers may still use them.
    std::vector<std::shared_ptr<void>> retired;

    void drop(const std::string& reason) {
        stats.dropped++;
        logStranger("transport: drop: " + reason);
    }
};

}  // namespace tarnwel::transport
