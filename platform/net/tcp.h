#pragma once

#include <memory>
#include <string>

#include "base/stream.h"
#include "platform/net/address.h"

namespace tarnwel::net {

// Connections, accepted or made, send without delay and have keep-alive on. They end after a minute
// in which a peer that vanished acknowledged nothing: so nobody goes on holding a place, and no
// write goes on succeeding into a dead link.

class TcpListener {
public:
    // Port 0 takes a free one; see Local. [::] also takes IPv4. The port can be taken again at once
    // after a stop, but never while another listener has it.
    static Result<std::unique_ptr<TcpListener>> Listen(const Endpoint& at);
    virtual ~TcpListener() = default;

    // Failures (too many open files, a peer that left while it waited) are waited out here, not
    // reported.
    virtual Result<std::unique_ptr<Stream>> Accept(const Context& context) = 0;
    virtual void Close() = 0;  // wakes Accept with ErrClosed
    virtual Endpoint Local() const = 0;
};

Result<std::unique_ptr<Stream>> ConnectTcp(const Context& context, const Endpoint& to);
// Looks the name up and tries its addresses in turn.
Result<std::unique_ptr<Stream>> ConnectTcp(const Context& context, const std::string& host,
                                           uint16_t port);

}  // namespace tarnwel::net
