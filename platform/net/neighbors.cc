/*
 * Finds the MAC addresses of neighboring hosts in the kernel's tables. ARP asks netlink first and
 * reads /proc/net/arp if that yields nothing; DeviceOf searches the result to replace an IP
 * address by a MAC. The netlink dump is first collected as plain octets and then parsed with an
 * explicit byte order, so a dump from a machine of the other order can be read too.
 */
#include "platform/net/neighbors.h"

#include <linux/neighbour.h>
#include <linux/rtnetlink.h>

#include <algorithm>
#include <cstddef>
#include <optional>

#include "base/text.h"
#include "platform/files/files.h"
#include "platform/net/netlink.h"

namespace tarnwel::net {
namespace {

constexpr size_t macSize = 6;
constexpr std::string_view noMAC = "00:00:00:00:00:00";

// Reads at an offset rather than through a struct, so neither alignment nor this machine's byte
// order matters. The caller makes sure that the octets reach far enough.
template <class Number>
Number numberAt(ByteView octets, size_t offset, std::endian order) {
    const auto from = octets.subspan(offset);
    return order == std::endian::big ? ReadBig<Number>(from) : ReadLittle<Number>(from);
}

// Messages and attributes begin at multiples of four. The last one may lack its padding.
ByteView after(ByteView octets, size_t length) {
    // A length of 10 skips 12 octets, or just 10 if no more are left.
    return octets.subspan(std::min(octets.size(), (length + 3) / 4 * 4));
}

std::optional<Neighbor> parseNdmsg(ByteView body, std::endian order) {
    const auto state = numberAt<uint16_t>(body, offsetof(ndmsg, ndm_state), order);
    // Incomplete and failed entries have no confirmed MAC, and those marked NOARP were never
    // resolved. Stale entries are kept.
    if ((state & (NUD_INCOMPLETE | NUD_FAILED | NUD_NOARP)) != 0) return {};
    Neighbor found;
    for (auto left = body.subspan(sizeof(ndmsg)); left.size() >= sizeof(rtattr);) {
        const auto length = numberAt<uint16_t>(left, offsetof(rtattr, rta_len), order);
        const auto type = numberAt<uint16_t>(left, offsetof(rtattr, rta_type), order);
        // A length below that of the header could be 0, and the loop would then never advance.
        if (length < sizeof(rtattr) || length > left.size()) break;
        const auto value = left.first(length).subspan(sizeof(rtattr));
        if (type == NDA_DST) found.IP = Address::FromOctets(value);
        // MAC returns an empty text for a hardware address that isn't six octets long, and the
        // entry is dropped below.
        if (type == NDA_LLADDR) found.MAC = MAC(Hex(value));
        left = after(left, length);
    }
    if (found.IP.IsNone() || found.MAC.empty() || found.MAC == noMAC) return {};
    return found;
}

std::vector<Neighbor> neighbors() {
    Bytes dump;
    const auto read = dumpTable(RTM_GETNEIGH, [&](const nlmsghdr& message) {
        Append(dump, {reinterpret_cast<const uint8_t*>(&message), message.nlmsg_len});
        // Pads each message, so that the next one starts where ParseNeigh looks for it.
        dump.resize(NLMSG_ALIGN(dump.size()));
    });
    return read ? ParseNeigh(dump) : std::vector<Neighbor>();
}

}  // namespace

// "aa-bb-cc-00-11-22" and "aabb.cc00.1122" both become "aa:bb:cc:00:11:22". Anything that isn't
// six octets in hex gives an empty text.
std::string MAC(std::string_view text) {
    std::string digits(text);
    std::erase_if(digits, [](char c) { return c == ':' || c == '-' || c == '.'; });
    const auto parsed = ParseHex(digits);
    if (!parsed || parsed->size() != macSize) return "";
    const auto& octets = *parsed;
    return Format("{:02x}:{:02x}:{:02x}:{:02x}:{:02x}:{:02x}", octets[0], octets[1], octets[2],
                  octets[3], octets[4], octets[5]);
}

std::vector<Neighbor> ParseNeigh(ByteView dump, std::endian order) {
    std::vector<Neighbor> found;
    while (dump.size() >= sizeof(nlmsghdr)) {
        const auto length = numberAt<uint32_t>(dump, offsetof(nlmsghdr, nlmsg_len), order);
        const auto type = numberAt<uint16_t>(dump, offsetof(nlmsghdr, nlmsg_type), order);
        // A broken length ends the parsing, but the neighbors found so far are still returned.
        if (length < sizeof(nlmsghdr) || length > dump.size() || type == NLMSG_DONE) break;
        const auto body = dump.first(length).subspan(sizeof(nlmsghdr));
        if (type == RTM_NEWNEIGH && body.size() >= sizeof(ndmsg)) {
            if (auto neighbor = parseNdmsg(body, order)) found.push_back(*std::move(neighbor));
        }
        dump = after(dump, length);
    }
    return found;
}

std::vector<Neighbor> ParseARP(std::string_view text) {
    enum column : uint8_t { address, hardwareType, flags, hardwareAddress };
    std::vector<Neighbor> found;
    for (const auto line : Split(text, '\n')) {  // the titles drop out: "IP" is no address
        const auto row = Words(line);
        // The row must reach the hardware address, so it needs at least four words. Flags of 0x0
        // mark an entry that was never completed.
        if (row.size() <= hardwareAddress || row[flags] == "0x0" || row[hardwareAddress] == noMAC) {
            continue;
        }
        if (const auto ip = Address::Parse(row[address])) {
            found.push_back({*ip, LowerCase(row[hardwareAddress])});
        }
    }
    return found;
}

std::vector<Neighbor> ARP() {
    // A failed dump also arrives here as an empty list, so it leads to the file as well.
    if (auto found = neighbors(); !found.empty()) return found;
    const auto text = files::Read("/proc/net/arp");
    return text ? ParseARP(AsText(*text)) : std::vector<Neighbor>();
}

std::string DeviceOf(const std::string& host) {
    const bool inBrackets = host.starts_with('[') && host.ends_with(']');
    if (const auto address = Address::Parse(inBrackets ? host.substr(1, host.size() - 2) : host)) {
        for (const auto& neighbor : ARP()) {
            // Neighbors are stored without a zone, so "fe80::1%eth0" has to be compared as
            // "fe80::1".
            if (neighbor.IP == address->WithZone(0)) return neighbor.MAC;
        }
    }
    // A name, or an address without a known neighbor, comes back unchanged, brackets included.
    return host;
}

}  // namespace tarnwel::net
