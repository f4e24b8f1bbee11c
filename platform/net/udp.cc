/*
 * Implements UDP sockets on the system's datagram sockets. Open creates one, sets its options,
 * binds it and, if there is a peer, connects it; the order matters, since sharing must be set
 * before the bind and the local address is known only at the end. Receive asks the system for the
 * address that a datagram was sent to, and Send can use that address as its source. Receive, Send
 * and the multicast calls reach the descriptor through one shared holder, which Close shuts. Sends
 * that wait for room also share the time budget of a burst.
 */
#include "platform/net/udp.h"

#include <netinet/in.h>
#include <poll.h>

#include <array>
#include <atomic>
#include <cstring>
#include <utility>

#include "platform/net/socket.h"
#include "platform/system/shared.h"

namespace tarnwel::net {

namespace {

// Whether the error belongs to an earlier datagram: a host or router has answered it.
bool leftByEarlierSend(int code) {
    // Linux keeps such an answer as the socket's pending error and returns it from a later call,
    // although that call did nothing wrong.
    return code == ECONNREFUSED || code == EHOSTUNREACH || code == ENETUNREACH ||
           code == EHOSTDOWN || code == ENETDOWN || code == EMSGSIZE || code == EPROTO;
}

// Reads from the control messages where a datagram arrived.
void readPath(msghdr& message, Datagram& datagram) {
    // If no part matches, the datagram keeps its defaults: no address and interface 0.
    for (auto* part = CMSG_FIRSTHDR(&message); part != nullptr;
         part = CMSG_NXTHDR(&message, part)) {
        if (part->cmsg_level == IPPROTO_IP && part->cmsg_type == IP_PKTINFO) {
            in_pktinfo info;
            // Copied out, because the data of a control message need not be aligned for the
            // struct.
            std::memcpy(&info, CMSG_DATA(part), sizeof info);
            const auto* octets = reinterpret_cast<const uint8_t*>(&info.ipi_addr);
            datagram.To = Address::FromOctets({octets, 4});
            datagram.Interface = static_cast<uint32_t>(info.ipi_ifindex);
        } else if (part->cmsg_level == IPPROTO_IPV6 && part->cmsg_type == IPV6_PKTINFO) {
            in6_pktinfo info;
            std::memcpy(&info, CMSG_DATA(part), sizeof info);
            datagram.To = Address::FromOctets(info.ipi6_addr.s6_addr);
            // A link-local address means something only together with its interface. With the
            // zone, it can serve as the source of an answer.
            if (datagram.To.IsLinkLocal()) datagram.To = datagram.To.WithZone(info.ipi6_ifindex);
            datagram.Interface = info.ipi6_ifindex;
        }
    }
}

// A control message that tells the system from which address a message must leave.
class sourceAddress {
public:
    explicit sourceAddress(const Address& from) {
        if (from.Is4()) {
            in_pktinfo info{};
            // When sending, the system takes the source from ipi_spec_dst, not from ipi_addr,
            // which readPath uses. The interface index stays 0, which leaves the choice of
            // interface to routing.
            std::memcpy(&info.ipi_spec_dst, from.Octets().data(), sizeof info.ipi_spec_dst);
            set(IPPROTO_IP, IP_PKTINFO, info);
        } else {
            in6_pktinfo info{};
            std::memcpy(&info.ipi6_addr, from.Octets().data(), sizeof info.ipi6_addr);
            info.ipi6_ifindex = from.Zone();
            set(IPPROTO_IPV6, IPV6_PKTINFO, info);
        }
    }
    // The message then points into this object, which must outlive each sendmsg that uses it.
    void AddTo(msghdr& message) {
        message.msg_control = part.data();
        message.msg_controllen = length;
    }

private:
    template <class Info>
    void set(int level, int type, const Info& info) {
        // The data begins after the padded header, at CMSG_LEN(0). On 64-bit Linux that is 16, so
        // an in_pktinfo of 12 octets gives a cmsg_len of 28 and, padded, a space of 32.
        const cmsghdr head{
            .cmsg_len = CMSG_LEN(sizeof info), .cmsg_level = level, .cmsg_type = type};
        std::memcpy(part.data(), &head, sizeof head);
        std::memcpy(part.data() + CMSG_LEN(0), &info, sizeof info);
        length = CMSG_SPACE(sizeof info);
    }

    // Has room for the larger of the two structs, so either family fits.
    alignas(cmsghdr) std::array<char, CMSG_SPACE(sizeof(in6_pktinfo))> part{};
    size_t length = 0;
};

// Beside the shared descriptor, only the two atomic times change after construction, so Receive
// and Send on different threads have no other changing state in common.
class udpSocket final : public UdpSocket {
public:
    udpSocket(openedSocket opened, Endpoint local, const UdpOptions& options)
        : family(opened.family),
          hearRefusals(options.HearRefusals),
          sendTimeout(options.SendTimeout),
          socket(std::move(opened.file)),
          local(std::move(local)) {}

    Result<Datagram> Receive(const Context& context, std::span<uint8_t> into) override {
        socketAddress from;
        iovec buffer{into.data(), into.size()};
        alignas(cmsghdr) char beside[256];
        msghdr message{};
        Datagram datagram;
        TRY(datagram.Length, socket.Read(context, "receive", [&](int descriptor) {
            // Filled in anew for each try, since recvmsg overwrites the lengths of the name and of
            // the control data.
            message.msg_name = from.data();
            message.msg_namelen = sizeof from.storage;
            message.msg_iov = &buffer;
            message.msg_iovlen = 1;
            message.msg_control = beside;
            message.msg_controllen = sizeof beside;
            // Without MSG_TRUNC the result is the number of octets copied, so it never exceeds the
            // buffer.
            const auto length = recvmsg(descriptor, &message, 0);
            const bool heard = hearRefusals && errno == ECONNREFUSED;
            // An old error is passed off as an interruption, which doesn't end a Receive. A
            // refusal stays as it is if the caller wants to hear it.
            if (length < 0 && leftByEarlierSend(errno) && !heard) errno = EINTR;
            return length;
        }));
        datagram.From = from.read();
        readPath(message, datagram);
        return datagram;
    }

    Result<void> Send(ByteView octets, const Endpoint& to, const Address& from) override {
        const auto open = socket.Take();
        if (!open) return ErrClosed;
        socketAddress address(to, family);
        // An iovec has no const form; sendmsg only reads from it.
        iovec buffer{const_cast<uint8_t*>(octets.data()), octets.size()};
        msghdr message{.msg_name = address.data(),
                       .msg_namelen = address.length,
                       .msg_iov = &buffer,
                       .msg_iovlen = 1};
        // Refers to the message itself, so changes to its control part count for the next call.
        const auto send = [&] { return sendmsg(open->Number(), &message, 0); };
        if (!from.IsNone() && !from.IsMulticast()) {
            sourceAddress source(from);
            source.AddTo(message);
            // A failure may mean that the address is no longer ours, so the datagram is tried once
            // more with a source of the system's choice. The pointer to the control part is
            // cleared first, as it ends with this block.
            if (send() >= 0) return {};
            message.msg_control = nullptr;
            message.msg_controllen = 0;
        }
        auto sent = send();
        // A socket with a Peer may report the refusal of an earlier datagram instead of sending.
        if (sent < 0 && errno == ECONNREFUSED) sent = send();
        // Without a timeout, a full buffer falls through to the end, where the datagram counts as
        // lost.
        if (sent < 0 && errno == EAGAIN && sendTimeout > Duration::zero()) {
            if (!awaitRoom(*open))
                return Error(to.Text() + ": the network is too slow", ErrTimeout);
            sent = send();
        }
        // Saved before to.Text() can change it. It means nothing if the send succeeded, which is
        // why sent is checked first.
        const int code = errno;
        if (sent >= 0 || code == EAGAIN || code == ENOBUFS) return {};
        return system::Failed(to.Text(), code);
    }

    void Close() override { socket.Close(); }
    Endpoint Local() const override { return local; }

    Result<void> Join(const Address& group, uint32_t interfaceIndex) override {
        return change(MCAST_JOIN_GROUP, group, interfaceIndex);
    }

    Result<void> Leave(const Address& group, uint32_t interfaceIndex) override {
        return change(MCAST_LEAVE_GROUP, group, interfaceIndex);
    }

    Result<void> SetMulticast(uint32_t interfaceIndex, int hops) override {
        const auto open = socket.Take();
        if (!open) return ErrClosed;
        // Only the index is set; the interface needs no address then.
        ip_mreqn leaving{};
        leaving.imr_ifindex = static_cast<int>(interfaceIndex);
        TRY(setOption(*open, IPPROTO_IP, IP_MULTICAST_IF, leaving));
        TRY(setOption(*open, IPPROTO_IP, IP_MULTICAST_TTL, hops));
        TRY(setOption(*open, IPPROTO_IP, IP_MULTICAST_LOOP, 1));
        // An IPv6 socket may send to IPv4 groups too, so it gets both sets of options. A failure
        // on the way leaves the earlier ones set.
        if (family != AF_INET6) return {};
        TRY(setOption(*open, IPPROTO_IPV6, IPV6_MULTICAST_IF, interfaceIndex));
        TRY(setOption(*open, IPPROTO_IPV6, IPV6_MULTICAST_HOPS, hops));
        return setOption(*open, IPPROTO_IPV6, IPV6_MULTICAST_LOOP, 1);
    }

private:
    // The waits of a burst count together. Otherwise a network that is slower than the stream would
    // hold up the sender with many short ones. A burst is over when no wait was needed for a while.
    bool awaitRoom(const system::Descriptor& open) {
        constexpr int pauseFactor = 10;
        const auto now = std::chrono::steady_clock::now();
        // With a timeout of 100 ms, a wait at 0 sets the end to 100. If room comes at 30,
        // nextBurst is 130, so a wait at 60 belongs to the same burst and has 40 ms left. If that
        // fails, nextBurst becomes 1100, and until then a full buffer fails at once. Repeated
        // failures don't prolong this, since it counts from the end, not from now.
        if (now >= nextBurst.load()) waitsEnd = now + sendTimeout;
        const auto end = waitsEnd.load();
        pollfd wanted{.fd = open.Number(), .events = POLLOUT, .revents = 0};
        // Rounded up, so that a last fraction of a millisecond doesn't become a poll that returns
        // at once.
        const auto limit = std::chrono::ceil<std::chrono::milliseconds>(end - now);
        // The check of the time comes first because poll takes a negative limit as no limit. Only
        // 0 means that time ran out; after anything else the next send decides.
        const bool hasRoom = now < end && poll(&wanted, 1, static_cast<int>(limit.count())) != 0;
        nextBurst = hasRoom ? std::chrono::steady_clock::now() + sendTimeout
                            : end + pauseFactor * sendTimeout;
        return hasRoom;
    }

    Result<void> change(int membership, const Address& group, uint32_t interfaceIndex) {
        const auto open = socket.Take();
        if (!open) return ErrClosed;
        group_req request{};
        request.gr_interface = interfaceIndex;
        request.gr_group = socketAddress({group, 0}, group.Is4() ? AF_INET : AF_INET6).storage;
        // Follows the group's family, not the socket's, so an IPv6 socket can join IPv4 groups as
        // well.
        const int level = group.Is4() ? IPPROTO_IP : IPPROTO_IPV6;
        if (setsockopt(open->Number(), level, membership, &request, sizeof request) == 0) return {};
        const int code = errno;
        return system::Failed(group.Text(), code);
    }

    const int family;
    const bool hearRefusals;
    const Duration sendTimeout;
    std::atomic<MonoTime> waitsEnd = MonoTime::min();   // of the latest burst
    std::atomic<MonoTime> nextBurst = MonoTime::min();  // from then on, a wait begins another one
    system::Shared socket;
    const Endpoint local;
};

// An IPv6 socket takes the options of both families.
Result<void> setUp(const openedSocket& socket, const UdpOptions& options) {
    const auto& file = socket.file;
    if (options.Share) {
        // The system looks at these when it binds, so they must be set before.
        TRY(setOption(file, SOL_SOCKET, SO_REUSEADDR, 1));
        TRY(setOption(file, SOL_SOCKET, SO_REUSEPORT, 1));
    }
    if (options.Broadcast) TRY(setOption(file, SOL_SOCKET, SO_BROADCAST, 1));
    if (options.SendBuffer > 0) TRY(setOption(file, SOL_SOCKET, SO_SNDBUF, options.SendBuffer));
    if (options.ReceiveBuffer > 0) {
        TRY(setOption(file, SOL_SOCKET, SO_RCVBUF, options.ReceiveBuffer));
    }
    if (options.Hops > 0) TRY(setOption(file, IPPROTO_IP, IP_TTL, options.Hops));
    // Makes the system add the control message that readPath looks for.
    TRY(setOption(file, IPPROTO_IP, IP_PKTINFO, 1));
    // Otherwise it also receives the groups that other programs have joined, on all interfaces.
    TRY(setOption(file, IPPROTO_IP, IP_MULTICAST_ALL, 0));
    if (socket.family != AF_INET6) return {};
    if (options.Hops > 0) TRY(setOption(file, IPPROTO_IPV6, IPV6_UNICAST_HOPS, options.Hops));
    TRY(setOption(file, IPPROTO_IPV6, IPV6_RECVPKTINFO, 1));
    return setOption(file, IPPROTO_IPV6, IPV6_MULTICAST_ALL, 0);
}

Result<void> connectTo(const openedSocket& socket, const Endpoint& peer) {
    const socketAddress address(peer, socket.family);
    // For UDP this sends nothing. It fixes the peer, makes the system drop datagrams from others,
    // and picks the local address by the route.
    if (connect(socket.file.Number(), address.data(), address.length) == 0) return {};
    const int code = errno;
    return system::Failed(peer.Text(), code);
}

}  // namespace

Result<std::unique_ptr<UdpSocket>> UdpSocket::Open(const UdpOptions& options) {
    TRY(auto opened, openSocket(options.Bind.Host, SOCK_DGRAM, options.BothFamilies));
    TRY(setUp(opened, options));
    TRY(bindSocket(opened, options.Bind));
    if (options.Peer.Port != 0) TRY(connectTo(opened, options.Peer));
    // Read after the bind, which replaces port 0 with a real one, and after the connect, which
    // replaces a wildcard with the address that faces the peer.
    auto local = localEndpoint(opened.file);
    return std::make_unique<udpSocket>(std::move(opened), std::move(local), options);
}

Result<Address> OwnAddressTo(const Address& host) {
    // Any port but 0 would do, since nothing is sent; with 0, Open would skip the connect and
    // Local would stay a wildcard.
    constexpr uint16_t discard = 9;
    TRY(const auto socket,
        UdpSocket::Open({.Bind = {host.Is4() ? Address::Any4() : Address::Any6(), 0},
                         .Peer = {host, discard}}));
    return socket->Local().Host;
}

}  // namespace tarnwel::net
