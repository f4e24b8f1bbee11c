#pragma once

#include <algorithm>

#include "base/clock.h"
#include "media/stun/message.h"

namespace tarnwel::stun {

// A request that awaits its response, and when to send it again (RFC 8489, section 6.2.1): after
// `interval`, then after twice as long each time.
class Transaction {
public:
    // The first sending is due at once. Over TCP, which loses nothing, `interval` is the `timeout`.
    Transaction(const TransactionID& id, Bytes request, MonoTime now, Duration interval,
                Duration timeout)
        : id(id), request(std::move(request)), next(now), end(now + timeout), interval(interval) {}

    bool AnsweredBy(const Message& message) const {
        return message.IsResponse() && message.ID == id;
    }
    bool TimedOut(MonoTime now) const { return now >= end; }
    MonoTime Due() const { return std::min(next, end); }

    // The request if it is to be sent now, else nothing.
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
