/*
 * Passes each datagram to the part that handles its kind, and releases retired objects between
 * steps.
 */
#include "matter/transport/core.h"

#include <utility>

namespace tarnwel::transport {

core::core(sharedState& shared, answerer& self, const std::function<void(Message)>& handler,
           handshakes::hooks tell)
    : messenger(shared),
      sessions(shared, messenger, handler),
      groups(shared, handler),
      handshakes(shared, messenger, sessions, self, std::move(tell)),
      shared(shared) {}

void core::receive(ByteView datagram, const net::Endpoint& from, const net::Address& to) {
    shared.stats.received++;
    ByteView rest = datagram;
    const auto header = message::DecodeHeader(rest);
    if (!header) return shared.drop(header.error().Text());
    if (header->SessionType == message::SessionType::Group) {
        groups.receive(*header, datagram, from);
    } else if (header->SessionID != 0) {
        sessions.receive(*header, datagram, from, to);
    } else {
        // Handshakes get only what DecodeHeader left over, the others the whole datagram.
        handshakes.receive(*header, rest, from, to);
    }
}

void core::tidy() {
    handshakes.tidy();
    // The list is taken out first, so a destructor that retires something more adds to a fresh
    // list.
    std::exchange(shared.retired, {}).clear();
}

void core::end() {
    handshakes.endAll();
    sessions.endAll();
    // Comes last, to release what the two calls above may have retired.
    tidy();
}

}  // namespace tarnwel::transport
