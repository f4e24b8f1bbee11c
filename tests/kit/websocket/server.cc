/*
 * Accepts connections on a loopback port and gives each a thread that answers the WebSocket
 * handshake and then runs the test's handler. Failures before the handler, such as a client that
 * leaves early, end just that connection.
 */
#include "tests/kit/websocket/server.h"

#include <list>
#include <utility>

#include "base/text.h"
#include "platform/http/wire.h"
#include "platform/tls/connection.h"
#include "platform/websocket/client.h"
#include "tests/kit/certificate.h"

namespace tarnwel::kit {

WebSocketServer::WebSocketServer(uint16_t port, Security security, Handler handler)
    : security(security),
      handler(std::move(handler)),
      listener(net::TcpListener::Listen({net::Address::Loopback4(), port}).value()),
      acceptor(Context::Root(clock), "acceptor", [this](const Context& life) { accept(life); }) {}

void WebSocketServer::accept(const Context& context) {
    std::list<Thread> connections;
    while (auto stream = listener->Accept(context)) {
        // A lambda that captures a unique_ptr can't be copied; the shared_ptr around it makes this
        // one copyable.
        const auto held = std::make_shared<std::unique_ptr<Stream>>(*std::move(stream));
        connections.emplace_back("connection", [this, context, held] {
            (void)serve(context, std::move(*held));  // the client may disconnect at any time
        });
    }
}

Result<void> WebSocketServer::serve(const Context& context, std::unique_ptr<Stream> stream) {
    if (security == Security::Tls) {
        stream = tls::Accept(std::move(stream), tls::Identity::FromPem(ServerPem).value());
    }
    http::ReadBuffer buffer;
    TRY(const auto request, http::ReadRequest(context, *stream, buffer));
    const auto reply = Format(
        "HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\nConnection: Upgrade\r\n"
        "Sec-WebSocket-Accept: {}\r\n\r\n",
        ws::Accept(request.Headers.Get("Sec-WebSocket-Key")));
    TRY(stream->Write(context, AsBytes(reply)));

    // The buffer may already hold octets that followed the request, so they are handed on rather
    // than lost.
    ws::Conn socket(std::move(stream), buffer.Take(), clock);  // our client accepts that it masks
    handler(context, request.Target, socket);
    return {};
}

}  // namespace tarnwel::kit
