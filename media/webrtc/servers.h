#pragma once

#include <memory>

#include "base/stream.h"
#include "media/turn/allocation.h"
#include "media/webrtc/peer.h"

// The STUN and TURN servers of a Config, and how to reach them.
namespace tarnwel::webrtc {

struct server {
    enum class carrier : uint8_t { udp, tcp, tls };

    bool relays = false;
    carrier over = carrier::udp;
    std::string host;
    uint16_t port = 0;
    turn::Credentials credentials;
};

// Leaves out STUN over TCP or TLS and TURN over DTLS, which are of no use here.
Result<std::vector<server>> parseServers(const std::vector<Server>& servers);

// Both give up after a few seconds. The first returns at most one address of each family. The
// second checks the certificate against the system's authorities.
std::vector<net::Endpoint> lookUpServer(const Context& context, const server& which);
Result<std::unique_ptr<Stream>> connectServer(const Context& context, const server& which);

Result<Bytes> readFrame(const Context& context, Stream& relay);

}  // namespace tarnwel::webrtc
