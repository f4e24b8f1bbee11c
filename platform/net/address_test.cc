/*
 * Tables of texts drive most of these tests: each text is parsed, and the result is printed again
 * or, if parsing failed, replaced by the text of its error. So one expected string covers both
 * outcomes. Address cases also get their kinds appended, which checks the classifying methods in
 * the same pass. Octets, order and prefixes are checked directly on parsed values.
 */
#include "platform/net/address.h"

#include <gtest/gtest.h>

#include "tests/kit/octets.h"

namespace tarnwel::net {
namespace {

// Each kind brings its own leading space, so an address without a kind adds nothing and its line
// in the table is just the canonical text.
std::string kinds(const Address& address) {
    std::string text;
    if (address.IsLoopback()) text += " loopback";
    if (address.IsLinkLocal()) text += " link";
    if (address.IsPrivate()) text += " private";
    if (address.IsMulticast()) text += " multicast";
    if (address.IsUnspecified()) text += " any";
    return text;
}

TEST(Address, Text) {
    const struct {
        const char* text;
        const char* want;  // the canonical text and the kind
    } cases[] = {
        {"10.0.0.7", "10.0.0.7 private"},
        {"172.31.255.1", "172.31.255.1 private"},
        {"172.32.0.1", "172.32.0.1"},
        {"192.168.1.20", "192.168.1.20 private"},
        {"169.254.3.4", "169.254.3.4 link"},
        {"127.8.0.1", "127.8.0.1 loopback"},
        {"224.0.0.251", "224.0.0.251 multicast"},
        {"0.0.0.0", "0.0.0.0 any"},
        {"::FFFF:192.168.1.20", "192.168.1.20 private"},
        {"2001:DB8:0:0:1:0:0:5", "2001:db8::1:0:0:5"},
        {"fd12::1", "fd12::1 private"},
        {"fe80::1%lo", "fe80::1%lo link"},
        {"fe80::1%1", "fe80::1%lo link"},
        {"fe80::1%4000000", "fe80::1%4000000 link"},
        {"ff02::fb", "ff02::fb multicast"},
        {"::1", "::1 loopback"},
        {"::", ":: any"},
        {"10.0.0", "\"10.0.0\" is not an IP address"},
        {"10.0.0.07", "\"10.0.0.07\" is not an IP address"},
        {"10.0.0.7%lo", "\"10.0.0.7%lo\" is not an IP address"},
        {"fe80::1%nosuch", "\"fe80::1%nosuch\" is not an IP address"},
        {"", "\"\" is not an IP address"},
    };
    for (const auto& c : cases) {
        const auto address = Address::Parse(c.text);
        EXPECT_EQ(address ? address->Text() + kinds(*address) : address.error().Text(), c.want);
    }
}

TEST(Address, FromOctetsUnmapsAndRefusesOtherLengths) {
    // The last four octets, c0 a8 01 14, are 192, 168, 1 and 20. Without the first 12 octets of
    // the mapping this is an IPv4 address. Cut to 15 octets, it is neither of the two accepted
    // lengths.
    const auto mapped = kit::FromHex("00000000 00000000 0000ffff c0a80114");
    EXPECT_EQ(Address::FromOctets(mapped).Text(), "192.168.1.20");
    EXPECT_TRUE(Address::FromOctets(ByteView(mapped).first(15)).IsNone());
}

TEST(Address, OrderPutsIPv4First) {
    // The length is compared before the octets, so 4 against 16 decides this case although 192 is
    // greater than the first octet of ::1.
    EXPECT_LT(*Address::Parse("192.168.1.20"), *Address::Parse("::1"));
    EXPECT_LT(*Address::Parse("9.0.0.1"), *Address::Parse("10.0.0.1"));
}

TEST(Endpoint, Text) {
    const struct {
        const char* text;
        const char* want;
    } cases[] = {
        {"10.0.0.7:5540", "10.0.0.7:5540"},
        {"[FE80::1%lo]:80", "[fe80::1%lo]:80"},
        {"localhost:8750", "127.0.0.1:8750"},
        {":8750", "[::]:8750"},
        {"::1:80", "\"::1:80\" needs brackets around its address"},
        {"10.0.0.7", "\"10.0.0.7\" is not an address with a port"},
        {"10.0.0.7:65536", "\"10.0.0.7:65536\" is not an address with a port"},
        {"10.0.0.7:", "\"10.0.0.7:\" is not an address with a port"},
        {"lamp:80", "\"lamp\" is not an IP address"},
    };
    for (const auto& c : cases) {
        const auto endpoint = Endpoint::Parse(c.text);
        EXPECT_EQ(endpoint ? endpoint->Text() : endpoint.error().Text(), c.want);
    }
}

TEST(Prefix, Contains) {
    const struct {
        const char* base;
        uint8_t bits;
        const char* address;
        bool want;
    } cases[] = {
        {"192.168.1.7", 24, "192.168.1.255", true}, {"192.168.1.7", 24, "192.168.2.7", false},
        {"10.1.2.3", 12, "10.15.0.0", true},        {"10.1.2.3", 12, "10.16.0.0", false},
        {"10.1.2.3", 0, "11.0.0.1", true},          {"10.1.2.3", 0, "::1", false},
        {"fd00::1", 128, "fd00::1", true},          {"fd00::1", 128, "fd00::2", false},
    };
    for (const auto& c : cases) {
        const Prefix prefix{*Address::Parse(c.base), c.bits};
        EXPECT_EQ(prefix.Contains(*Address::Parse(c.address)), c.want) << c.base << c.address;
    }
}

}  // namespace
}  // namespace tarnwel::net
