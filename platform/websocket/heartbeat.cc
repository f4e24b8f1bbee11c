/*
 * Waits for a message in slices that end when the next ping or the silence limit is due, so the
 * reading thread can do both jobs itself.
 */
#include "platform/websocket/heartbeat.h"

#include <algorithm>

namespace tarnwel::ws {

Heartbeat::Heartbeat(const Clock& clock, Conn& conn, Rule rule)
    : conn(conn), rule(std::move(rule)), nextPing(clock.Now().Mono + this->rule.PingPeriod) {}

Result<Message> Heartbeat::Read(const Context& context) {
    while (!context.Ended()) {
        const auto now = context.Time().Now().Mono;
        const auto givenUp = conn.LastHeard() + rule.MaxSilence;
        if (now >= givenUp) return rule.Silent;
        const bool pingIsDue = now >= nextPing;
        if (pingIsDue) nextPing = now + rule.PingPeriod;

        const Scope untilDue(context, std::min(nextPing, givenUp) - now);
        if (pingIsDue) TRY(conn.Ping(untilDue));
        auto message = conn.Read(untilDue);
        // An error while the slice is still running is a real one; otherwise the loop goes round.
        if (message || !untilDue.Ended()) return message;
    }
    return context.Cause();
}

}  // namespace tarnwel::ws
