#include "platform/websocket/heartbeat.h"

#include <algorithm>

namespace tarnwel::ws {
namespace {

constexpr Duration pingTimeout = std::chrono::seconds(10);

}  // namespace

Heartbeat::Heartbeat(const Clock& clock, Conn& conn, Rule rule)
    : conn(conn), rule(std::move(rule)), nextPing(clock.Now().Mono + this->rule.PingPeriod) {}

Result<Message> Heartbeat::Read(const Context& context) {
    while (!context.Ended()) {
        const auto now = context.Time().Now().Mono;
        const auto givenUp = conn.LastHeard() + rule.MaxSilence;
        if (now >= givenUp) return rule.Silent;
        if (now >= nextPing) {
            nextPing = now + rule.PingPeriod;
            TRY(conn.Ping(Scope(context, pingTimeout)));
            continue;
        }
        const Scope untilDue(context, std::min(nextPing, givenUp) - now);
        auto message = conn.Read(untilDue);
        if (message || !untilDue.Ended()) return message;
    }
    return context.Cause();
}

}  // namespace tarnwel::ws
