#pragma once

#include <memory>
#include <span>

#include "base/context.h"
#include "platform/net/address.h"
#include "platform/system/error.h"

namespace tarnwel::net {

struct Datagram {
    size_t Length = 0;  // octets in the caller's buffer; a longer datagram is cut there
    Endpoint From;
    Address To;              // the address it was sent to, if known
    uint32_t Interface = 0;  // where it came in
};

struct UdpOptions {
    Endpoint Bind;
    bool Share = false;         // others may bind the port too (multicast DNS)
    bool BothFamilies = false;  // takes IPv4 too; Bind is [::]:port
    bool Broadcast = false;
    int Hops = 0;  // how far it sends, but for multicast; 0 is the system's choice
    // Room for bursts, in octets, as far as the system grants it; 0 is its usual size.
    int SendBuffer = 0;
    int ReceiveBuffer = 0;
    // For bursts beyond that: how long Send waits for room, in real time, before it fails. After a
    // wait in vain none follows for ten times as long, so a slow network doesn't set the pace.
    Duration SendTimeout = {};
    // With a port: datagrams of anybody else are not received, and Local tells the address by which
    // this peer is reached.
    Endpoint Peer;
    bool HearRefusals = false;  // Receive fails when the Peer's host says that the port is closed
};

// A UDP socket. One thread may receive while others send; Close wakes the receiver with ErrClosed.
class UdpSocket {
public:
    // Fails with ErrAddressInUse in its causes when somebody has the port.
    static Result<std::unique_ptr<UdpSocket>> Open(const UdpOptions& options);
    virtual ~UdpSocket() = default;

    // Interruptions, and errors that earlier sends left in the socket, don't end it.
    virtual Result<Datagram> Receive(const Context& context, std::span<uint8_t> into) = 0;
    // Without a SendTimeout it never waits: when the system has no room for the datagram, it is
    // lost like one on the way. `from` is the address of this machine that it leaves from, such as
    // the one that a question was sent to (Datagram::To): where there are several, the peer or a
    // firewall may let no other pass. A group, none, or one that has gone leaves the choice to the
    // system.
    virtual Result<void> Send(ByteView octets, const Endpoint& to, const Address& from = {}) = 0;
    // For those who send bursts and can't wait within Send: waits for room as a SendTimeout does.
    virtual void AwaitRoom(Duration /*limit*/) {}
    virtual void Close() = 0;
    virtual Endpoint Local() const = 0;

    // A multicast group of either family on one interface; 0 lets the system choose. The socket
    // receives only the groups that it joined itself.
    virtual Result<void> Join(const Address& group, uint32_t interfaceIndex) = 0;
    virtual Result<void> Leave(const Address& group, uint32_t interfaceIndex) = 0;
    // Where multicast leaves and how far it goes. It also comes back to this machine.
    virtual Result<void> SetMulticast(uint32_t interfaceIndex, int hops) = 0;
};

using system::ErrAddressInUse;

}  // namespace tarnwel::net
