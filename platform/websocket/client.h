#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "platform/http/message.h"
#include "platform/tls/trust.h"
#include "platform/websocket/conn.h"

namespace tarnwel::ws {

// The context counts for connecting and the opening handshake only. No error shows the address's
// path or query, which often holds a token.

// Connects to a "ws://" or "wss://" address.
Result<std::unique_ptr<Conn>> Dial(const Context& context, std::string_view address,
                                   const http::HeaderList& headers = {},
                                   const tls::Trust& trust = {});

// The same over a connection that the caller has made.
Result<std::unique_ptr<Conn>> Client(const Context& context, std::unique_ptr<Stream> stream,
                                     std::string_view address,
                                     const http::HeaderList& headers = {});

// What a server must answer to this key.
std::string Accept(std::string_view key);

}  // namespace tarnwel::ws
