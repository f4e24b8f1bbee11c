#pragma once

#include <functional>
#include <memory>
#include <string>

#include "base/worker.h"
#include "platform/net/tcp.h"
#include "platform/websocket/conn.h"
#include "tests/kit/clock.h"

namespace tarnwel::kit {

// A device's WebSocket server on a port of 127.0.0.1. With TLS it uses the certificate in
// certificate.h.
class WebSocketServer {
public:
    // Called for each connection on a thread of its own. The context ends with the server.
    using Handler = std::function<void(const Context&, const std::string& target, ws::Conn&)>;
    enum class Security : uint8_t { Plain, Tls };

    WebSocketServer(uint16_t port, Security security, Handler handler);

private:
    void accept(const Context& context);
    Result<void> serve(const Context& context, std::unique_ptr<Stream> stream);

    const Security security;
    const Handler handler;
    FakeClock clock;
    const std::unique_ptr<net::TcpListener> listener;
    Worker acceptor;
};

}  // namespace tarnwel::kit
