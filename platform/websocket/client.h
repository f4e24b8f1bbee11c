#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "platform/http/message.h"
#include "platform/tls/trust.h"
#include "platform/websocket/conn.h"

namespace tarnwel::ws {

// The context limits only the connecting and the opening handshake. Errors never show the address's
// path or query, which often holds a token.

// Connects to a "ws://" or "wss://" address.
Result<std::unique_ptr<Conn>> Dial(const Context& context, std::string_view address,
                                   const http::HeaderList& headers = {},
                                   const tls::Trust& trust = {});

// The same over an existing connection.
Result<std::unique_ptr<Conn>> Client(const Context& context, std::unique_ptr<Stream> stream,
                                     std::string_view address,
                                     const http::HeaderList& headers = {});

// The server's correct answer to this key.
std::string Accept(std::string_view key);

}  // namespace tarnwel::ws
