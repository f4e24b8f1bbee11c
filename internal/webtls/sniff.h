#pragma once

#include <functional>
#include <memory>

#include "platform/net/tcp.h"
#include "platform/tls/identity.h"

namespace tarnwel::webtls {

// A listener whose port accepts both HTTPS and plain HTTP. The client's first octet tells which it
// is. Accept doesn't wait for it: the first read from the connection does, so a silent client
// delays nobody else. That reader also sets the timeout, as http::Server does for a first request.
// `identity` is called for each connection.
std::unique_ptr<net::TcpListener> Sniff(std::unique_ptr<net::TcpListener> listener,
                                        std::function<tls::Identity()> identity);

}  // namespace tarnwel::webtls
