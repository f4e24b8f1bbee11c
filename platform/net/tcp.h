#pragma once

#include <memory>
#include <string>

#include "base/stream.h"
#include "platform/net/address.h"

namespace tarnwel::net {

// All connections send without delay and use keep-alive, so a vanished peer doesn't hold a place
// for ever. Those that we open end after a minute of silence, so writes into a dead link fail.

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

// How long the peer of a TCP connection may acknowledge nothing, or take nothing that we send,
// before the connection ends. Does nothing to other streams.
void LimitSilence(Stream& connection, Duration limit);

Result<std::unique_ptr<Stream>> ConnectTcp(const Context& context, const Endpoint& to);
// Looks up the name and tries its addresses in turn.
Result<std::unique_ptr<Stream>> ConnectTcp(const Context& context, const std::string& host,
                                           uint16_t port);

}  // namespace tarnwel::net
