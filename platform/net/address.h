#pragma once

#include <array>
#include <compare>
#include <cstdint>
#include <string>
#include <string_view>

#include "base/bytes.h"
#include "base/result.h"

namespace tarnwel::net {

// An IPv4 or IPv6 address. An IPv4 address mapped into IPv6 counts as IPv4. A link-local IPv6
// address has a zone, the index of its interface.
//
// Order: none, IPv4, IPv6; each by value.
class Address {
public:
    Address() = default;                                            // none
    static Address FromOctets(ByteView octets, uint32_t zone = 0);  // 4 or 16, else none
    static Result<Address> Parse(std::string_view text);            // "10.0.0.7", "fe80::1%eth0"
    static Address Any4();
    static Address Any6();
    static Address Loopback4();
    static Address Loopback6();

    bool IsNone() const { return length == 0; }
    bool Is4() const { return length == 4; }
    bool Is6() const { return length == 16; }
    bool IsLoopback() const;
    bool IsLinkLocal() const;  // 169.254/16, fe80::/10
    bool IsPrivate() const;    // 10/8, 172.16/12, 192.168/16, fc00::/7
    bool IsMulticast() const;
    bool IsUnspecified() const;

    ByteView Octets() const { return {octets.data(), length}; }
    uint32_t Zone() const { return zone; }
    Address WithZone(uint32_t interfaceIndex) const;  // 0 removes the zone; IPv4 has none
    std::string Text() const;  // canonical (RFC 5952), with "%eth0" for a zone

    auto operator<=>(const Address&) const = default;

private:
    uint8_t length = 0;
    std::array<uint8_t, 16> octets{};
    uint32_t zone = 0;
};

struct Endpoint {
    Address Host;
    uint16_t Port = 0;

    // Parses "10.0.0.7:5540", "[::1]:5540" or "localhost:8750". ":8750" means [::], every address.
    static Result<Endpoint> Parse(std::string_view text);
    std::string Text() const;
    auto operator<=>(const Endpoint&) const = default;
};

// Addresses that begin with the same `Bits` bits.
struct Prefix {
    Address Base;
    uint8_t Bits = 0;

    bool Contains(const Address& address) const;
    auto operator<=>(const Prefix&) const = default;
};

}  // namespace tarnwel::net
