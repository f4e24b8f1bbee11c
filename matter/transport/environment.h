#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "base/log_limit.h"
#include "matter/transport/alarm.h"
#include "matter/transport/loop.h"
#include "matter/transport/node.h"
#include "matter/transport/session_id.h"

namespace tarnwel::transport {

struct counters {
    std::atomic<int64_t> sent = 0;
    std::atomic<int64_t> received = 0;
    std::atomic<int64_t> retransmissions = 0;
    std::atomic<int64_t> duplicates = 0;
    std::atomic<int64_t> dropped = 0;
};

// What the parts of a node that run on its event loop share.
struct environment {
    Clock& clock;
    net::UdpSocket& conn;
    crypto::Random& random;
    const pase::SessionParams params;
    const Logf logf;
    const Logf logStranger = LimitLog(clock, logf);      // for lines that anybody can cause
    const std::function<void(const TraceEvent&)> trace;  // may be empty

    // For others who want something done on the event loop. Whatever they hand over refers to the
    // parts of the node freely: once the node is closed it isn't run any more.
    const std::shared_ptr<owner> loop;
    // Runs it on the delivery thread, after what was given before.
    const std::function<void(std::function<void()>)> deliver;

    counters& stats;
    transport::alarms alarms{clock};

    sessionIDs ids;

    // What has left the tables during a step of the event loop: it is destroyed at the step's end,
    // since functions further up may still be using it.
    std::vector<std::shared_ptr<void>> retired;

    void drop(const std::string& reason) {
        stats.dropped++;
        logStranger("transport: drop: " + reason);
    }
};

}  // namespace tarnwel::transport
