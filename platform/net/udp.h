#pragma once

#include <memory>
#include <span>

#include "base/context.h"
#include "platform/net/address.h"

namespace tarnwel::net {

struct Datagram {
    size_t Length = 0;      // octets in the caller's buffer; a longer datagram is cut there
    Endpoint From;
    Address To;             // the address it was sent to, if known
    uint32_t Interface = 0;  // where it came in
};

struct UdpOptions {
    Endpoint Bind;
    bool Share = false;        // others may bind the port too (multicast DNS)
    bool BothFamilies = false;  // an IPv6 socket that also takes IPv4; Bind is [::]:port
    bool Broadcast = false;
};

// A UDP socket. One thread may receive while others send; Close wakes the receiver with ErrClosed.
class UdpSocket {
public:
    // Fails with ErrAddressInUse in its causes when somebody has the port.
    static Result<std::unique_ptr<UdpSocket>> Open(const UdpOptions& options);
    virtual ~UdpSocket() = default;

    // Interruptions, and errors that earlier sends left in the socket, don't end it.
    virtual Result<Datagram> Receive(const Context& context, std::span<uint8_t> into) = 0;
    virtual Result<void> Send(ByteView octets, const Endpoint& to) = 0;
    virtual void Close() = 0;
    virtual Endpoint Local() const = 0;

    // A multicast group of either family on one interface.
    virtual Result<void> Join(const Address& group, uint32_t interfaceIndex) = 0;
    virtual Result<void> Leave(const Address& group, uint32_t interfaceIndex) = 0;
    // Where multicast leaves and how far it goes. It also comes back to this machine.
    virtual Result<void> SetMulticast(uint32_t interfaceIndex, int hops) = 0;
};

inline constexpr ErrorKind ErrAddressInUse{"address already in use"};

}  // namespace tarnwel::net
