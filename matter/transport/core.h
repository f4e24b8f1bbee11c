#pragma once

#include <functional>
#include <memory>

#include "matter/transport/groups.h"
#include "matter/transport/handshakes.h"
#include "matter/transport/messenger.h"
#include "matter/transport/sessions.h"
#include "matter/transport/shared.h"

namespace tarnwel::transport {

// Everything that runs on a node's event loop. It has no threads and never waits. Its owner calls
// it from one thread, calls `tidy` after each step, and runs the alarms in `shared`.
//
// The header of a datagram decides whether the sessions, the groups or the handshakes receive it.
// They decrypt it and check its counter. The messenger then handles acknowledgements, finds the
// exchange (groups have none), and hands the message back to them.
class core {
public:
    core(sharedState& shared, answerer& self, const std::function<void(Message)>& handler,
         handshakes::hooks tell);

    // `to` is the local address that it was sent to, if known.
    void receive(ByteView datagram, const net::Endpoint& from, const net::Address& to = {});
    void tidy();
    void end();  // ends everything that is open with ErrNodeClosed

    transport::messenger messenger;
    transport::sessions sessions;
    transport::groups groups;
    transport::handshakes handshakes;

private:
    sharedState& shared;
};

}  // namespace tarnwel::transport
