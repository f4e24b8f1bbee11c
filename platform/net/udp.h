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
    uint32_t Interface = 0;  // where it arrived
};

struct UdpOptions {
    Endpoint Bind;
    bool Share = false;         // others may bind the port too (multicast DNS)
    bool BothFamilies = false;  // takes IPv4 too; Bind is [::]:port
    bool Broadcast = false;
    int Hops = 0;  // hop limit, except for multicast; 0 is the system's choice
    // Buffers for bursts, in octets, as far as the system allows; 0 is its usual size.
    int SendBuffer = 0;
    int ReceiveBuffer = 0;
    // For bursts beyond that: for how long in all Send waits for room, in real time, before it
    // fails. Then it doesn't wait for ten times as long, so a slow network doesn't slow down the
    // sender.
    Duration SendTimeout = {};
    // If it has a port, the socket receives only datagrams from this peer, and Local returns the
    // address from which we reach it.
    Endpoint Peer;
    bool HearRefusals = false;  // Receive fails when the Peer's host says that the port is closed
};

// A UDP socket. One thread may receive while others send; Close wakes the receiver with ErrClosed.
class UdpSocket {
public:
    // Fails with ErrAddressInUse among its causes when another socket has the port.
    static Result<std::unique_ptr<UdpSocket>> Open(const UdpOptions& options);
    virtual ~UdpSocket() = default;

    // Interruptions, and errors that earlier sends left in the socket, don't end it.
    virtual Result<Datagram> Receive(const Context& context, std::span<uint8_t> into) = 0;
    // Without a SendTimeout it never waits: when the system has no room for the datagram, it is
    // lost, as it may be on the network. `from` is our own address to send from, such as the one
    // that a question was sent to (Datagram::To): if we have several, the peer or a firewall may
    // accept no other. If `from` is a group, none, or no longer ours, the system chooses.
    virtual Result<void> Send(ByteView octets, const Endpoint& to, const Address& from = {}) = 0;
    virtual void Close() = 0;
    virtual Endpoint Local() const = 0;

    // A multicast group of either family on one interface; 0 lets the system choose. The socket
    // receives only the groups that it joined itself.
    virtual Result<void> Join(const Address& group, uint32_t interfaceIndex) = 0;
    virtual Result<void> Leave(const Address& group, uint32_t interfaceIndex) = 0;
    // Sets the interface and the hop limit for multicast. This machine receives it too.
    virtual Result<void> SetMulticast(uint32_t interfaceIndex, int hops) = 0;
};

using system::ErrAddressInUse;

// Returns this machine's address as the host sees it. Sends nothing.
Result<Address> OwnAddressTo(const Address& host);

}  // namespace tarnwel::net
