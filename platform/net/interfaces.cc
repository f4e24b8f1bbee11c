/*
 * Builds the list of network interfaces from three netlink dumps: links, then addresses, then
 * routes. The links must come first, since the other two only add to entries found by their index.
 * The watch uses netlink messages merely as a wake-up: it reads the whole list again, compares it
 * with the last one it knew and calls back if they differ.
 */
#include "platform/net/interfaces.h"

#include <linux/if_addr.h>
#include <linux/netlink.h>
#include <linux/rtnetlink.h>
#include <net/if.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

#include "base/thread.h"
#include "platform/net/netlink.h"
#include "platform/net/socket.h"
#include "platform/system/shared.h"

namespace tarnwel::net {

namespace {

// RTA_NEXT moves to the next aligned attribute and lowers `length` by the same step; RTA_OK ends
// the loop when what is left can't hold a whole attribute. The views given to `each` point into
// the message, so whatever must outlast it has to be copied.
template <class Each>
void readAttributes(const void* first, int length, Each each) {
    const auto* attribute = static_cast<const rtattr*>(first);
    for (; RTA_OK(attribute, length); attribute = RTA_NEXT(attribute, length)) {
        const auto* data = static_cast<const uint8_t*>(RTA_DATA(attribute));
        each(attribute->rta_type, ByteView(data, RTA_PAYLOAD(attribute)));
    }
}

// The attributes of a message whose fixed part is a `Body`.
template <class Body, class Each>
const Body& read(nlmsghdr& message, Each each) {
    auto& body = *static_cast<Body*>(NLMSG_DATA(&message));
    // The attributes start after the body, rounded up to netlink's alignment, and take up the rest
    // of the message.
    readAttributes(reinterpret_cast<char*>(&body) + NLMSG_ALIGN(sizeof body),
                   static_cast<int>(NLMSG_PAYLOAD(&message, sizeof body)), each);
    return body;
}

Interface readInterface(nlmsghdr& message) {
    Interface found;
    const auto& body = read<ifinfomsg>(message, [&](int type, ByteView data) {
        // The kernel sends the name with its terminating zero, which is dropped here.
        if (type == IFLA_IFNAME) found.Name = AsText(data.first(data.size() - 1));
        if (type == IFLA_ADDRESS) found.HardwareAddress = Copy(data);
        // The kind is nested one level deeper, as an attribute inside this one. Testing only its
        // beginning works with or without a terminating zero.
        if (type == IFLA_LINKINFO) {
            readAttributes(data.data(), static_cast<int>(data.size()), [&](int of, ByteView kind) {
                if (of == IFLA_INFO_KIND) found.Tunnel = AsText(kind).starts_with("tun");
            });
        }
    });
    found.Index = static_cast<uint32_t>(body.ifi_index);
    found.Up = (body.ifi_flags & IFF_UP) != 0;
    found.Linked = (body.ifi_flags & IFF_RUNNING) != 0;
    found.Loopback = (body.ifi_flags & IFF_LOOPBACK) != 0;
    found.PointToPoint = (body.ifi_flags & IFF_POINTOPOINT) != 0;
    found.Multicast = (body.ifi_flags & IFF_MULTICAST) != 0;
    if (found.Loopback) found.HardwareAddress.clear();  // zeros
    return found;
}

struct addressFound {
    uint32_t interface = 0;
    Prefix prefix;
    bool usable = false;  // no other host was found to use it
};

addressFound readAddress(nlmsghdr& message) {
    addressFound found;
    ByteView address;
    ByteView local;  // our own address, where the other attribute is the peer's
    uint32_t flags = 0;
    const auto& body = read<ifaddrmsg>(message, [&](int type, ByteView data) {
        if (type == IFA_ADDRESS) address = data;
        if (type == IFA_LOCAL) local = data;
        // The flags in the message's fixed part have only eight bits. This attribute holds all 32.
        if (type == IFA_FLAGS) std::memcpy(&flags, data.data(), sizeof flags);
    });
    found.interface = body.ifa_index;
    found.prefix = {Address::FromOctets(local.empty() ? address : local), body.ifa_prefixlen};
    // The same link-local IPv6 address can exist on several interfaces, so it is only unique with
    // its zone. Is6 is checked as well because IsLinkLocal is also true for 169.254/16.
    if (found.prefix.Base.Is6() && found.prefix.Base.IsLinkLocal()) {
        found.prefix.Base = found.prefix.Base.WithZone(body.ifa_index);
    }
    // A tentative address is still being checked for duplicates. An optimistic one may be used
    // meanwhile: tentative alone counts as checking, tentative with optimistic doesn't. If the
    // check has failed, the address is unusable in either case.
    const bool checking = (flags & IFA_F_TENTATIVE) != 0 && (flags & IFA_F_OPTIMISTIC) == 0;
    found.usable = !found.prefix.Base.IsNone() && !checking && (flags & IFA_F_DADFAILED) == 0;
    return found;
}

// The interface of a default route, or 0 if the message is about another one.
uint32_t readDefaultRoute(nlmsghdr& message) {
    uint32_t interface = 0;
    const auto& body = read<rtmsg>(message, [&](int type, ByteView data) {
        if (type == RTA_OIF) std::memcpy(&interface, data.data(), sizeof interface);
    });
    // A destination of zero bits matches everything. Other tables are left out, and so are default
    // routes that merely reject or drop packets, which aren't unicast.
    const bool isDefault =
        body.rtm_dst_len == 0 && body.rtm_table == RT_TABLE_MAIN && body.rtm_type == RTN_UNICAST;
    return isDefault ? interface : 0;
}

class watch final : public InterfaceWatch {
public:
    // If the first read fails, `known` starts empty, and the next read that finds an interface
    // counts as a change.
    watch(const Context& context, system::Descriptor file, std::function<void()> changed)
        : life(context),
          changed(std::move(changed)),
          socket(std::move(file)),
          known(Interfaces().value_or(std::vector<Interface>())),
          listener("interfaces", [this] { listen(); }) {}
    // This runs before any member is destroyed, so the thread is told to stop while all that it
    // uses still exists.
    ~watch() override { life.Cancel(); }

private:
    void listen() {
        std::array<char, 8192> ignored;  // not parsed: the whole list is read again
        // An overflow (ENOBUFS) means a change, too.
        while (socket.Read(life, "netlink", [&](int descriptor) {
            const auto length = recv(descriptor, ignored.data(), ignored.size(), 0);
            // An overflow becomes a read of 0 bytes, so it isn't reported as a failure and the
            // list is read again.
            return length < 0 && errno == ENOBUFS ? 0 : length;
        })) {
            auto now = Interfaces();
            // Many messages change nothing in the list, such as one about a route that isn't a
            // default. If the read fails, the old list stays and the next message brings another
            // try.
            if (!now || *now == known) continue;
            known = std::move(*now);
            // Called on the listener's thread, not on the one that called Start.
            changed();
        }
    }

    // The order of these members matters, because they are initialized in it. The socket is
    // subscribed before `known` is read, so a change in between waits in the socket instead of
    // being lost. The listener comes last, since its thread uses all the others.
    Scope life;
    const std::function<void()> changed;
    system::Shared socket;
    std::vector<Interface> known;  // used only by the thread
    Thread listener;
};

}  // namespace

Result<std::vector<Interface>> Interfaces() {
    std::vector<Interface> interfaces;
    TRY(dumpTable(RTM_GETLINK, [&](nlmsghdr& message) {
        if (message.nlmsg_type == RTM_NEWLINK) interfaces.push_back(readInterface(message));
    }));
    TRY(dumpTable(RTM_GETADDR, [&](nlmsghdr& message) {
        if (message.nlmsg_type != RTM_NEWADDR) return;
        const auto found = readAddress(message);
        // An address is dropped if its interface isn't in the list, for example because it
        // appeared after the links were read.
        const auto of = std::ranges::find(interfaces, found.interface, &Interface::Index);
        if (found.usable && of != interfaces.end()) of->Addresses.push_back(found.prefix);
    }));
    TRY(dumpTable(RTM_GETROUTE, [&](nlmsghdr& message) {
        if (message.nlmsg_type != RTM_NEWROUTE) return;
        // No interface has index 0, so a route that isn't a default finds nothing.
        const auto of = std::ranges::find(interfaces, readDefaultRoute(message), &Interface::Index);
        if (of != interfaces.end()) of->DefaultRoute = true;
    }));
    return interfaces;
}

uint32_t InterfaceIndex(const std::string& name) { return if_nametoindex(name.c_str()); }

Result<std::unique_ptr<InterfaceWatch>> InterfaceWatch::Start(const Context& context,
                                                              std::function<void()> changed) {
    // These groups cover the three tables that Interfaces reads, the last two for both IP
    // versions.
    TRY(auto file,
        openNetlink(SOCK_NONBLOCK, RTMGRP_LINK | RTMGRP_IPV4_IFADDR | RTMGRP_IPV6_IFADDR |
                                       RTMGRP_IPV4_ROUTE | RTMGRP_IPV6_ROUTE));
    return std::make_unique<watch>(context, std::move(file), std::move(changed));
}

std::string HostName() {
    // The array starts as zeros and its last byte isn't offered to gethostname, so the text is
    // terminated even if a long name is cut.
    std::array<char, 256> name{};
    gethostname(name.data(), name.size() - 1);
    return name.data();
}

}  // namespace tarnwel::net
