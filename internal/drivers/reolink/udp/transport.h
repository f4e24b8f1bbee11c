#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "base/stream.h"
#include "platform/net/udp.h"

// Battery cameras have no TCP port. They are called by the UID on their label, and then offer the
// same ordered stream of octets over UDP.
//
// The socket belongs to the call, and then to the stream. The context limits the call alone, which
// otherwise tries for ever; its clock must outlive the stream. The stream has a thread until it
// fails or is closed, and fails by itself after 10 s of silence. Its Write never waits, and its
// Read gives what has arrived before any error. Closing or destroying it says goodbye to the
// camera.
namespace tarnwel::reolink::udp {

// A socket for the calls below: IPv4, any port, allowed to broadcast.
Result<std::unique_ptr<net::UdpSocket>> ListenUDP();

// Whether it has the form of a UID. The calls check that too, and send it as it is.
Result<void> CheckUID(std::string_view uid);

Result<std::unique_ptr<Stream>> DialUDP(const Context& context,
                                        std::unique_ptr<net::UdpSocket> socket,
                                        const net::Address& address, std::string_view uid);

struct Found {
    std::unique_ptr<tarnwel::Stream> Stream;
    net::Address Address;
};

// Calls by broadcast in those of the networks that are IPv4, from /8 to /30.
Result<Found> FindUDP(const Context& context, std::unique_ptr<net::UdpSocket> socket,
                      const std::vector<net::Prefix>& networks, std::string_view uid);

}  // namespace tarnwel::reolink::udp
