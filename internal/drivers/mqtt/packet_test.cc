#include "internal/drivers/mqtt/packet.h"

#include <gtest/gtest.h>

#include "tests/kit/octets.h"

namespace tarnwel::mqtt {
namespace {

using namespace std::chrono_literals;
using kit::FromHex;

TEST(Packet, WhatWeSend) {
    const struct {
        const char* name;
        Bytes packet;
        const char* want;
    } cases[] = {
        {"connect", ConnectPacket({"c"}, 30s), "10 0d 0004 4d515454 04 02 001e 0001 63"},
        {"a password without a user stays here", ConnectPacket({"c", "", "p"}, 30s),
         "10 0d 0004 4d515454 04 02 001e 0001 63"},
        {"user", ConnectPacket({"c", "u"}, 30s), "10 10 0004 4d515454 04 82 001e 0001 63 0001 75"},
        {"password, and a keep-alive too long", ConnectPacket({"c", "u", "p"}, 100'000s),
         "10 13 0004 4d515454 04 c2 ffff 0001 63 0001 75 0001 70"},
        {"subscribe", SubscribePacket(1, {"a/b", "#"}), "82 0c 0001 0003 612f62 00 0001 23 00"},
        {"publish", PublishPacket("t", "on", false), "30 05 0001 74 6f6e"},
        {"retained", PublishPacket("t", "on", true), "31 05 0001 74 6f6e"},
    };
    for (const auto& c : cases) EXPECT_EQ(Hex(c.packet), Hex(FromHex(c.want))) << c.name;
}

// The header and the body's length of the first packet. The octets arrive one by one.
std::string framed(const Bytes& octets) {
    Framer framer;
    for (const uint8_t& octet : octets) {
        framer.Feed({&octet, 1});
        const auto packet = framer.Next();
        if (!packet) return packet.error().Text();
        if (*packet) return Format("{:#x} {}", (*packet)->Header, (*packet)->Body.size());
    }
    return "incomplete";
}

TEST(Packet, RemainingLengths) {
    const std::pair<size_t, std::string> cases[] = {
        {127, "307f"}, {128, "308001"}, {16383, "30ff7f"}, {16384, "30808001"}};
    for (const auto& [length, start] : cases) {
        const auto packet = PublishPacket("", std::string(length - 2, 'x'), false);
        EXPECT_EQ(Hex(packet).substr(0, start.size()), start);
        EXPECT_EQ(framed(packet), Format("0x30 {}", length));
    }
    EXPECT_EQ(framed(FromHex("d0 00")), "0xd0 0");
    EXPECT_EQ(framed(FromHex("30 808040")), "incomplete");  // the largest
    EXPECT_EQ(framed(FromHex("30 818040")), "mqtt: a 1048577-byte packet is too big");
    EXPECT_EQ(framed(FromHex("30 80808080")), "mqtt: bad remaining length");
}

TEST(Packet, ConnAck) {
    const std::pair<Packet, std::string> cases[] = {
        {{0x20, {1, 0}}, "ok"},
        {{0x20, {0, 1}}, "mqtt: the broker doesn't speak MQTT 3.1.1"},
        {{0x20, {0, 5}}, "mqtt: the broker says this user isn't allowed"},
        {{0x20, {0, 6}}, "mqtt: the broker refused the connection (code 6)"},
        {{0x20, {0, 0, 0}}, "mqtt: the broker answered connect with packet type 0x20"},
        {{0x30, {0, 0}}, "mqtt: the broker answered connect with packet type 0x30"},
    };
    for (const auto& [packet, want] : cases) EXPECT_EQ(kit::Show(CheckConnAck(packet)), want);
}

}  // namespace
}  // namespace tarnwel::mqtt
