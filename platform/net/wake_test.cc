#include "platform/net/wake.h"

#include <gtest/gtest.h>

#include "base/text.h"
#include "platform/net/udp.h"
#include "tests/kit/eventually.h"

namespace tarnwel::net {
namespace {

TEST(Wake, TypedAddresses) {
    for (const auto* text : {" A8:23:fe:01:02:03", "A8-23-FE-01-02-03", "a823.fe01.0203"}) {
        EXPECT_EQ(TypedMAC(text), "a8:23:fe:01:02:03");
    }
    for (const auto* text :
         {"", "a823fe010203", "a8:23:fe:01:02", "a8:23:fe:01:02:03:04:05", "a8:23-fe:01:02:03",
          "a8:23:fe:1:02:003", "a8:23:fe:01:02:0g", "a8-:23-:fe-:01-:02-:03-"}) {
        EXPECT_EQ(TypedMAC(text), "") << text;
    }
}

// The test's network has no route for the limited broadcast.
TEST(Wake, OnePacketThatIsSentIsSuccess) {
    SystemClock clock;
    const Scope context(Context::Root(clock), kit::Patience);
    const auto device = UdpSocket::Open({.Bind = {Address::Any4(), 9}}).value();
    EXPECT_TRUE(Wake("a8:23:fe:01:02:03", Address::Loopback4()));
    std::string want = "ffffffffffff";
    for (int i = 0; i < 16; i++) want += "a823fe010203";
    for (int i = 0; i < 3; i++) {
        Bytes packet(200);
        const auto datagram = device->Receive(context, packet).value();
        EXPECT_EQ(Hex(ByteView(packet).first(datagram.Length)), want);
        EXPECT_EQ(datagram.To.Text(), "127.0.0.255");
    }
    EXPECT_FALSE(Wake("a8:23:fe:01:02:03"));
    EXPECT_FALSE(Wake("a8:23:fe", Address::Loopback4()));
}

}  // namespace
}  // namespace tarnwel::net
