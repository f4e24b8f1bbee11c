#pragma once

#include <functional>
#include <memory>

#include "matter/transport/environment.h"
#include "matter/transport/groups.h"
#include "matter/transport/handshakes.h"
#include "matter/transport/messenger.h"
#include "matter/transport/sessions.h"

namespace tarnwel::transport {

// All that runs on a node's event loop. It has no threads and never waits: whoever owns it calls it
// from one thread, with `tidy` after each step, and runs the environment's alarms.
//
// A datagram goes to the sessions, the groups or the handshakes, by its head. They open it and
// check its counter; the messenger sees to acknowledgements and finds the exchange (groups have
// none), and hands the message back to them.
class core {
public:
    core(environment& around, answerer& self, const std::function<void(Message)>& handler,
         handshakes::hooks tell);

    // `to` is this node's address that it was sent to, if known.
    void receive(ByteView datagram, const net::Endpoint& from, const net::Address& to = {});
    void tidy();
    void end();  // everything open ends with ErrNodeClosed

    transport::messenger messenger;
    transport::sessions sessions;
    transport::groups groups;
    transport::handshakes handshakes;

private:
    environment& around;
};

}  // namespace tarnwel::transport
