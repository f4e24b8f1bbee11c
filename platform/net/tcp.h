#pragma once

#include <memory>
#include <string>

#include "base/stream.h"
#include "platform/net/address.h"

namespace tarnwel::net {

// All connections send without delay and use keep-alive. They end after a minute in which a
// vanished peer acknowledged nothing. So it doesn't hold a place for ever, and writes into a dead
// link fail.

class TcpListener {
public:
    // Port 0 takes a free one; see Local. [::] also accepts IPv4. The port can be taken again right
    // after a stop, but never while another listener has it.
    static Result<std::unique_ptr<TcpListener>> Listen(const Endpoint& at);
    virtual ~TcpListener() = default;

    // Doesn't report passing failures (too many open files, a peer that left while it waited), but
    // tries again.
    virtual Result<std::unique_ptr<Stream>> Accept(const Context& context) = 0;
    virtual void Close() = 0;  // wakes Accept with ErrClosed
    virtual Endpoint Local() const = 0;
};

Result<std::unique_ptr<Stream>> ConnectTcp(const Context& context, const Endpoint& to);
// Looks up the name and tries its addresses in turn.
Result<std::unique_ptr<Stream>> ConnectTcp(const Context& context, const std::string& host,
                                           uint16_t port);

}  // namespace tarnwel::net
