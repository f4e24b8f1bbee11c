#pragma once

#include <functional>
#include <memory>

#include "platform/net/tcp.h"
#include "platform/tls/identity.h"

namespace tarnwel::webtls {

// A listener whose port speaks both HTTPS and plain HTTP. Accept never waits for a client's first
// octet, which tells the two apart: whoever first reads from the connection does, so one that stays
// silent holds up nobody else. That reader also sets the time limit, as http::Server does for a
// first request. `identity` is asked for each connection.
std::unique_ptr<net::TcpListener> Sniff(std::unique_ptr<net::TcpListener> listener,
                                        std::function<tls::Identity()> identity);

}  // namespace tarnwel::webtls
