#pragma once

#include <algorithm>

#include "base/clock.h"
#include "media/stun/message.h"

namespace tarnwel::stun {

// A request that waits for its response. It is sent again after `interval`, then after twice as
// long each time (RFC 8489, section 6.2.1).
class Transaction {
public:
    // The request is due at once. TCP loses nothing, so there `interval` is the same as `timeout`.
    Transaction(const TransactionID& id, Bytes request, MonoTime now, Duration interval,
                Duration timeout)
        : id(id), request(std::move(request)), next(now), end(now + timeout), interval(interval) {}

    bool AnsweredBy(const Message& message) const {
        return message.IsResponse() && message.ID == id;
    }
    bool TimedOut(MonoTime now) const { return now >= end; }
    MonoTime Due() const { return std::min(next, end); }

    // Returns the request if it must be sent now, else nothing.
    ByteView TakeDue(MonoTime now) {
        if (now < next || TimedOut(now)) return {};
        next = now + interval;
        if (interval < maxDoubled) interval *= 2;
        return request;
    }
    void Hurry(MonoTime now) { next = now; }

private:
    static constexpr Duration maxDoubled = std::chrono::seconds(1);

    TransactionID id;
    Bytes request;
    MonoTime next;
    MonoTime end;
    Duration interval;
};

}  // namespace tarnwel::stun
