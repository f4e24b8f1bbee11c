#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "base/stream.h"
#include "platform/net/address.h"

// Battery cameras have no TCP port. We call them by the UID on their label, and then get the same
// ordered stream of octets over UDP.
//
// The context only limits the call, which otherwise goes on for ever; its clock must outlive the
// stream. The stream has a thread until it fails or is closed, and it fails after 10 s of silence.
// Write never blocks. Read returns all received data before an error. Closing or destroying the
// stream tells the camera.
namespace tarnwel::reolink::udp {

// Checks the form of a UID. The functions below check it too, and send it unchanged.
Result<void> CheckUID(std::string_view uid);

Result<std::unique_ptr<Stream>> DialUDP(const Context& context, const net::Address& address,
                                        std::string_view uid);

struct Found {
    std::unique_ptr<tarnwel::Stream> Stream;
    net::Address Address;
};

// Calls by broadcast in all IPv4 networks of the list from /8 to /30. Any device can answer that;
// it ignores refusals and the answers of `strangers`.
Result<Found> FindUDP(const Context& context, const std::vector<net::Prefix>& networks,
                      std::string_view uid, const std::vector<net::Address>& strangers = {});

}  // namespace tarnwel::reolink::udp
