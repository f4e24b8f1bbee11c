/*
 * Parses, classifies and prints IP addresses, endpoints and prefixes. An address is kept as its
 * octets with a length and a zone. The parser and the named addresses all go through FromOctets(),
 * which settles on one form for each address, and WithZone() sees to it that only IPv6 has a zone.
 * Endpoint and Prefix build on these rules.
 */
#include "platform/net/address.h"

#include <arpa/inet.h>
#include <net/if.h>

#include <algorithm>
#include <limits>

#include "base/text.h"

namespace tarnwel::net {

namespace {

constexpr std::array<uint8_t, 12> mapped4 = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xff, 0xff};

bool parseZone(std::string_view text, uint32_t& zone) {
    zone = if_nametoindex(std::string(text).c_str());
    // The name of an interface goes before a number. 0 means no zone, so "%0" fails just as an
    // unknown name does.
    if (zone == 0) zone = ParseNumber<uint32_t>(text).value_or(0);
    return zone != 0;
}

std::string zoneText(uint32_t zone) {
    char name[IF_NAMESIZE];
    // The interface may have gone since, and then its number is shown.
    return if_indextoname(zone, name) != nullptr ? name : std::to_string(zone);
}

bool sameStart(ByteView a, ByteView b, unsigned bits) {
    const size_t whole = bits / 8;
    if (!std::equal(a.begin(), a.begin() + static_cast<ptrdiff_t>(whole), b.begin())) return false;
    const unsigned rest = bits % 8;
    // With 20 bits, two octets must be equal and the third is compared by its upper four bits:
    // 0x1f ^ 0x10 is 0x0f, and shifted by 4 it is 0. Whole octets must return first, since with
    // all 32 bits of an IPv4 address a[4] would be past the end.
    return rest == 0 || (a[whole] ^ b[whole]) >> (8 - rest) == 0;
}

}  // namespace

Address Address::FromOctets(ByteView octets, uint32_t zone) {
    if (octets.size() == 16 && std::equal(mapped4.begin(), mapped4.end(), octets.begin())) {
        octets = octets.subspan(mapped4.size());
    }
    Address address;
    if (octets.size() != 4 && octets.size() != 16) return address;
    std::copy(octets.begin(), octets.end(), address.octets.begin());
    address.length = static_cast<uint8_t>(octets.size());
    return address.WithZone(zone);
}

Result<Address> Address::Parse(std::string_view text) {
    const auto percent = text.find('%');
    const std::string number(text.substr(0, percent));
    std::array<uint8_t, 16> octets;
    uint32_t zone = 0;
    // inet_pton stops at a zero character and would accept whatever came after it.
    if (number.find('\0') == std::string::npos) {
        if (percent == std::string_view::npos &&
            inet_pton(AF_INET, number.c_str(), octets.data()) == 1) {
            return FromOctets(ByteView(octets).first(4));
        }
        if (inet_pton(AF_INET6, number.c_str(), octets.data()) == 1 &&
            (percent == std::string_view::npos || parseZone(text.substr(percent + 1), zone))) {
            return FromOctets(octets, zone);
        }
    }
    return Errorf("{} is not an IP address", Quote(text));
}

Address Address::Any4() { return FromOctets(std::array<uint8_t, 4>{}); }
Address Address::Any6() { return FromOctets(std::array<uint8_t, 16>{}); }
Address Address::Loopback4() { return FromOctets(std::array<uint8_t, 4>{127, 0, 0, 1}); }

Address Address::Loopback6() {
    std::array<uint8_t, 16> octets{};
    octets.back() = 1;
    return FromOctets(octets);
}

bool Address::IsLoopback() const {
    // The zone is dropped for the comparison, so that ::1%1 is a loopback address too.
    return Is4() ? octets[0] == 127 : Is6() && WithZone(0) == Loopback6();
}

bool Address::IsLinkLocal() const {
    return Is4() ? octets[0] == 169 && octets[1] == 254
                 : Is6() && octets[0] == 0xfe && (octets[1] & 0xc0) == 0x80;
}

bool Address::IsPrivate() const {
    if (Is6()) return (octets[0] & 0xfe) == 0xfc;
    // The mask covers 172.16 to 172.31: 31 & 0xf0 is 16, but 32 & 0xf0 is 32.
    return Is4() && (octets[0] == 10 || (octets[0] == 172 && (octets[1] & 0xf0) == 16) ||
                     (octets[0] == 192 && octets[1] == 168));
}

bool Address::IsMulticast() const {
    return Is4() ? (octets[0] & 0xf0) == 0xe0 : Is6() && octets[0] == 0xff;
}

bool Address::IsUnspecified() const {
    return !IsNone() && std::ranges::all_of(Octets(), [](uint8_t octet) { return octet == 0; });
}

Address Address::WithZone(uint32_t interfaceIndex) const {
    Address address = *this;
    address.zone = Is6() ? interfaceIndex : 0;
    return address;
}

std::string Address::Text() const {
    if (IsNone()) return "";
    char text[INET6_ADDRSTRLEN];
    inet_ntop(Is4() ? AF_INET : AF_INET6, octets.data(), text, sizeof text);
    return zone == 0 ? text : Format("{}%{}", text, zoneText(zone));
}

Result<Endpoint> Endpoint::Parse(std::string_view text) {
    // The last colon, because IPv6 addresses have colons of their own.
    const auto colon = text.rfind(':');
    const auto port =
        colon == text.npos ? std::nullopt : ParseNumber<uint16_t>(text.substr(colon + 1));
    if (!port) return Errorf("{} is not an address with a port", Quote(text));
    const auto host = text.substr(0, colon);
    if (host.empty()) return Endpoint{Address::Any6(), *port};
    if (host == "localhost") return Endpoint{Address::Loopback4(), *port};
    const bool brackets = host.size() > 2 && host.front() == '[' && host.back() == ']';
    TRY(const auto address, Address::Parse(brackets ? host.substr(1, host.size() - 2) : host));
    // Without brackets the port could be part of the address: "fd00::1:80" is refused,
    // "[fd00::1]:80" is not.
    if (address.Is6() && !brackets) {
        return Errorf("{} needs brackets around its address", Quote(text));
    }
    return Endpoint{address, *port};
}

std::string Endpoint::Text() const {
    return Format(Host.Is6() ? FormatPattern<2>("[{}]:{}") : FormatPattern<2>("{}:{}"), Host.Text(),
                  Port);
}

bool Prefix::Contains(const Address& address) const {
    const auto own = Base.Octets();
    const auto other = address.Octets();
    // Equal sizes keep IPv4 and IPv6 apart, and the limit on Bits keeps sameStart() within the
    // octets. With 0 bits each address of the same size matches.
    return own.size() == other.size() && Bits <= own.size() * 8 && sameStart(own, other, Bits);
}

}  // namespace tarnwel::net
