/*
 * Tests the datagram format and the rules of a Link without sockets or threads. The first test
 * compares datagrams with fixed octets. The Rules fixture drives a Link by hand: it passes encoded
 * packets in, moves a fake clock and reads the datagrams of each tick as text. The last test joins
 * two Links through a simulated bad network and compares the streams at both ends.
 */
#include "internal/drivers/reolink/udp/link.h"

#include <gtest/gtest.h>

#include "tests/kit/clock.h"
#include "tests/kit/octets.h"
#include "tests/kit/random.h"

namespace tarnwel::reolink::udp {
namespace {

using namespace std::chrono_literals;
using kit::FromHex;
using kit::Show;

std::string show(ByteView datagram) {
    const auto packet = Decode(datagram);
    if (!packet) return packet.error().Text();
    if (const auto* data = std::get_if<Data>(&*packet)) {
        return Format("data to {} #{} of {}", data->Receiver, data->Number, data->Payload.size());
    }
    if (const auto* ack = std::get_if<Ack>(&*packet)) {
        return Format("ack to {} #{} [{}]", ack->Receiver, ack->UpTo, Hex(ack->Bitmap));
    }
    return std::get<Negotiation>(*packet).Body;
}

TEST(Packet, KnownAnswers) {
    const std::string goodbye =
        "<P2P>\n<C2D_DISC>\n<cid>82000</cid>\n<did>80</did>\n</C2D_DISC>\n</P2P>\n";
    const std::string scrambled =
        "976c1f4fd3755019996a487cf33032bc81265cef5cc6fe9724d241bf2ab79b739536117b841b52629b12385cd3"
        "074f88b7357cb47ca782ec47a14f8939fba225fb0227";
    const auto captured = FromHex("3acf872a 43000000 01000000 60000000 54458242" + scrambled);
    EXPECT_EQ(Encode(Negotiation{96, goodbye}), captured);
    EXPECT_EQ(show(captured), goodbye);
    EXPECT_EQ(show(Link(82000, 80, {}).Goodbye()), goodbye);

    const auto shortPacket = "reolink: short UDP packet";
    // Length errors and a wrong constant word both give the short-packet error. In the third case
    // the length is 2 but three octets follow: the surplus is ignored, and FEFFFFFF is read as the
    // signed id -2.
    const std::pair<std::string, const char*> cases[] = {
        {"3acf872a 43000000 01000000 60000000 e8c2fc40" + scrambled, "reolink: bad UDP checksum"},
        {"3acf872a 43000000 02000000 60000000 54458242" + scrambled, shortPacket},
        {"10cf872a feffffff 00000000 07000000 02000000 aabb cc", "data to -2 #7 of 2"},
        {"10cf872a 01000000 00000000 07000000 ffffffff aabb", shortPacket},
        {"20cf872a 01000000 00000000 00000000 04000000 00000000 02000000 0001",
         "ack to 1 #4 [0001]"},
        {"20cf872a 01000000 00000000 00000000 04000000 00000000 03000000 0001", shortPacket},
        {"10cf87", shortPacket},
        {"01020304", "reolink: not a Reolink UDP packet (04030201)"},
    };
    for (const auto& [octets, want] : cases) EXPECT_EQ(show(FromHex(octets)), want) << octets;
}

class Rules : public testing::Test {
protected:
    static constexpr int32_t us = 1, camera = 2;

    std::string receive(const auto& packet) { return Show(link.Receive(Encode(packet), now())); }
    std::string tick(Duration after = 0s) {
        clock.Advance(after);
        const auto datagrams = link.Tick(now());
        if (!datagrams) return datagrams.error().Text();
        std::string text;
        for (const auto& datagram : *datagrams) text += show(datagram) + "; ";
        return text;
    }
    static void drain(Link& from, Bytes& onto) {
        Bytes buffer(1 << 14);
        while (from.Readable()) Append(onto, ByteView(buffer).first(from.Read(buffer)));
    }
    MonoTime now() const { return clock.Now().Mono; }

    kit::FakeClock clock;
    Link link{us, camera, now()};
};

TEST_F(Rules, AcknowledgesFromTheMissingPacketOn) {
    // The payload is the number as text, so the drained stream shows the order of the packets.
    const auto take = [&](uint32_t number, int32_t to = us) {
        receive(Data{to, number, AsBytes(std::to_string(number))});
    };
    take(1);
    EXPECT_EQ(link.Tick(now())->front(),
              FromHex("20cf872a 02000000 00000000 ffffffff ffffffff 00000000 00000000"));
    // After these, 0 to 4 are complete. The bitmap starts at 5, so its ones stand for 7 and 9.
    // Packet 4101 is 4096 past the missing one and is dropped, as is the 5 with the wrong
    // receiver.
    for (const uint32_t number : {0, 3, 2, 9, 4, 7, 7, 2, 5 + 4096}) take(number);
    take(5, camera);
    EXPECT_EQ(link.Tick(now())->front(),
              FromHex("20cf872a 02000000 00000000 00000000 04000000 00000000 05000000 0000010001"));
    // 4100 is the furthest packet accepted while 5 is missing: the bitmap then covers 5 to 4100,
    // 4096 octets after a header of 28.
    take(5 + 4095);
    EXPECT_EQ(link.Tick(now())->front().size(), 28U + 4096);
    Bytes got;
    drain(link, got);
    EXPECT_EQ(AsText(got), "01234");
}

TEST_F(Rules, RepeatsUnacknowledgedPackets) {
    const std::string nothing = "ack to 2 #4294967295 []; ";
    const std::string heartbeat =
        "<P2P>\n<C2D_HB>\n<cid>1</cid>\n<did>2</did>\n</C2D_HB>\n</P2P>\n; ";
    EXPECT_EQ(link.Write(Bytes(3 * 1330 + 1))->size(), 4U);
    // Neither acknowledgement may count: the first has nothing in order, and the second carries
    // the camera's id instead of ours.
    receive(Ack{us, Ack::Nothing, {1, 1}});
    receive(Ack{camera, 3});
    EXPECT_EQ(tick(490ms), nothing + heartbeat);
    EXPECT_TRUE(tick(10ms).starts_with(nothing + "data to 2 #0 of 1330; "));
    // Confirms 0 by its number and 2 by the bitmap, whose first octet stands for 1. So 1 and 3 are
    // left to repeat.
    receive(Ack{us, 0, {0, 1}});
    EXPECT_EQ(tick(490ms), nothing);
    EXPECT_EQ(tick(500ms), nothing + "data to 2 #1 of 1330; data to 2 #3 of 1; " + heartbeat);
}

TEST_F(Rules, OnlyValidPacketsKeepTheConnectionAlive) {
    clock.Advance(9s);
    EXPECT_EQ(receive(Negotiation{7, "<P2P><D2C_HB/></P2P>"}), "ok");
    // At 19 s the last valid packet is exactly 10 s old, which is still allowed. The noise is
    // dropped without an error but doesn't renew that time, so 10 ms later the link gives up.
    EXPECT_TRUE(tick(10s).starts_with("ack"));
    EXPECT_TRUE(link.Receive(AsBytes("noise"), now()));
    EXPECT_EQ(tick(10ms), "reolink: the camera stopped answering");
}

TEST_F(Rules, BothDirectionsHaveALimit) {
    // Unread data may reach 4 MiB, 4096 times 1 KiB. In the other direction 4096 packets of one
    // octet are accepted without an acknowledgement, and the next is refused.
    const Bytes kibibyte(1024);
    for (uint32_t i = 0; i < 4096; i++) {
        ASSERT_EQ(receive(Data{us, i, kibibyte}), "ok");
        ASSERT_TRUE(link.Write(AsBytes("x")));
    }
    EXPECT_EQ(receive(Data{us, 4096, kibibyte}), "reolink: the camera sent more than was read");
    EXPECT_FALSE(link.Write(AsBytes("x")));
}

TEST_F(Rules, CarriesEightMegabitsThroughLossSwapsAndRepeats) {
    kit::SeededRandom random(1);
    Link far(camera, us, now());
    const auto carry = [&](std::vector<Bytes> datagrams, Link& to) {
        for (size_t i = 0; i < datagrams.size(); i++) {
            // Of 100 fates, 5 lose the datagram, 20 swap it with one up to three places later, and
            // 4 deliver it twice. A datagram moved back meets another fate at its new place.
            const auto fate = random.Below(100);
            if (fate < 5) continue;
            if (fate < 25)
                std::swap(datagrams[i], datagrams[std::min(i + 3, datagrams.size() - 1)]);
            ASSERT_TRUE(to.Receive(datagrams[i], now()));
            if (fate > 95) ASSERT_TRUE(to.Receive(datagrams[i], now()));
        }
    };
    // 10,000 octets every 10 ms are 8 megabits a second. The video takes 500 ticks; 300 more, or 3
    // s, leave time to repeat lost packets.
    constexpr size_t perTick = 10'000;
    const Bytes video = random.Octets(500 * perTick);
    const Bytes document = random.Octets(100'000);
    Bytes gotVideo;
    Bytes gotDocument;
    carry(link.Write(document).value(), far);
    for (size_t at = 0; at < video.size() + 300 * perTick; at += perTick) {
        clock.Advance(Link::TickPeriod);
        if (at < video.size()) carry(far.Write(ByteView(video).subspan(at, perTick)).value(), link);
        carry(link.Tick(now()).value(), far);
        carry(far.Tick(now()).value(), link);
        drain(link, gotVideo);
        drain(far, gotDocument);
    }
    EXPECT_TRUE(gotVideo == video) << gotVideo.size();
    EXPECT_TRUE(gotDocument == document) << gotDocument.size();
}

}  // namespace
}  // namespace tarnwel::reolink::udp
