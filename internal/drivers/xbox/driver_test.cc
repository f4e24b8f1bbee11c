/*
 * Tests the driver from its packets up to what Home reads. The first tests run tables of inputs
 * through the parser and the card, and one runs the command line. The Console tests start a device
 * against a loopback socket that plays the console. Time there moves only when a test advances the
 * clock, so a test first waits for a datagram or a timer that shows how far the device has come.
 */
#include "internal/drivers/xbox/driver.h"

#include <gtest/gtest.h>

#include "internal/drivers/xbox/account.h"
#include "internal/drivers/xbox/client.h"
#include "platform/net/udp.h"
#include "tests/kit/driver/card.h"
#include "tests/kit/driver/driver.h"
#include "tests/kit/octets.h"

namespace tarnwel::xbox {
namespace {

using namespace std::chrono_literals;

constexpr const char* liveID = "FD00123456789ABC";
constexpr uint64_t active = 17;
// 24 octets, the 0x0018 in the headers below: flags 6, the texts "Den" and "u", no error, and a
// certificate of two octets.
const std::string payload = "00000006 0001 0003 44656e 00 0001 75 00 00000000 0002 cece";

TEST(Packet, Discovery) {
    // Octets after the stated length are ignored. A length of 0x0019 wants one octet more than
    // came, and 0x0017 cuts the certificate short.
    const std::pair<std::string, const char*> cases[] = {
        {"dd01 0018 0002" + payload + "ffff", "Den u 6"},
        {"dd02 0018 0002" + payload, "xbox: message type 0xdd02, not a discovery response"},
        {"dd01 0018 0001" + payload, "xbox: discovery version 1"},
        {"dd01 0019 0000" + payload, "xbox: short discovery response"},
        {"dd01 0017 0000" + payload, "xbox: short discovery response"},
        {"dd01 00", "xbox: short discovery response"},
    };
    for (const auto& [octets, want] : cases) {
        const auto found = ParseDiscovery(kit::FromHex(octets));
        EXPECT_EQ(found ? Format("{} {} {}", found->Name, found->UUID, found->Flags)
                        : found.error().Text(),
                  want);
    }
}

TEST(Card, WhatIsTyped) {
    const struct {
        const char *address, *id, *want;
    } cases[] = {
        {" 10.0.0.7 ", " fd00123456789abc ", "10.0.0.7:5050 FD00123456789ABC"},
        {"den:6000", liveID, "den:6000 FD00123456789ABC"},
        {"fe80::1", liveID, "[fe80::1]:5050 FD00123456789ABC"},
        {"http://den/a", liveID, "error: \"http://den/a\" isn't an address such as 192.168.1.40"},
        {"", liveID, "error: \"\" isn't an address such as 192.168.1.40"},
        {"", "FD00123456789AB",
         "error: the live ID has 16 letters and digits, such as FD00123456789ABC"},
        {"den", "FD00-23456789ABC", "error: the live ID has only letters and digits"},
    };
    for (const auto& c : cases) {
        // A new home for each case, so that saved[0] can only come from this one.
        const kit::DriverHome home(Driver());
        const auto said =
            kit::CardFlow(home.Card("xbox")).Submit({{"address", c.address}, {"liveid", c.id}});
        const auto saved = Accounts.Load(home.World).value();
        EXPECT_EQ(saved.empty() ? said : saved[0].Address + " " + saved[0].ID, c.want);
    }
}

TEST(Command, AddingAgainKeepsTheName) {
    kit::DriverHome home(Driver());
    // The option comes after the words and so counts as a third one, which the check refuses.
    EXPECT_TRUE(home.Run({"add", "a", liveID, "-name=Den"}).starts_with("error: usage: "));
    home.Run({"add", "-name=Den", "a", liveID});
    EXPECT_EQ(home.Run({"add", "b", liveID}),
              "saved Den at b:5050; restart the helper to show it in Home\n");
    EXPECT_EQ(home.Run({"list"}), "FD00123456789ABC\tb:5050\tDen\n");
}

// Addresses are given without a port, so the device sends to the default one, on which `socket`
// listens.
class Console : public testing::Test {
protected:
    void start(const char* address) {
        home.Run({"add", address, liveID});
        ASSERT_EQ(home.Start(), "ok");
    }
    std::string read() const {
        return kit::ReadCharacteristic(*home.Running.Accessories[0], active);
    }
    std::string write(int value) const {
        return kit::WriteCharacteristic(*home.Running.Accessories[0], active, value);
    }
    // Returns the next datagram, and answers it with these.
    std::string hear(const std::vector<std::string>& answers = {}) const {
        Bytes buffer(100);
        const auto came = socket->Receive(*home.Life, buffer).value();
        for (const auto& one : answers) EXPECT_TRUE(socket->Send(kit::FromHex(one), came.From));
        return Hex(ByteView(buffer).first(came.Length));
    }
    void passHalfASecond() {
        // Without this wait the time could pass before the thread begins its pause, which would
        // then not end.
        home.Clock.AwaitTimer(500ms);
        home.Clock.Advance(500ms);
    }

    kit::DriverHome home{Driver()};
    std::unique_ptr<net::UdpSocket> socket =
        net::UdpSocket::Open({.Bind = {net::Address::Loopback4(), 5050}}).value();
};

TEST_F(Console, IsAskedAtMostEveryFiveSeconds) {
    start("127.0.0.1");
    // The console needs a thread of its own, because read() blocks until an answer or the timeout.
    Thread console("console", [&] {
        // "dd02" is too short to parse, so the device has to pass over it and take the second
        // datagram.
        EXPECT_EQ(hear({"dd02", "dd01 0018 0002" + payload}), "dd00000a000000000000000300000002");
        hear({"dd01 0018 0001" + payload});
        // The limit of 1 s was set before the question went out, so this step ends it without a
        // usable answer.
        home.Clock.Advance(1s);
    });
    EXPECT_EQ(read(), "1");
    // After 4999 ms the first answer still counts; one more millisecond makes the device ask
    // again.
    home.Clock.Advance(4999ms);
    EXPECT_EQ(read(), "1");
    home.Clock.Advance(1ms);
    EXPECT_EQ(read(), "0");
    console.Join();
    EXPECT_EQ(home.Health->List()[0].State, health::State::OK);

    EXPECT_EQ(write(0), "-70404");
    EXPECT_EQ(write(1), "ok");
    EXPECT_EQ(read(), "1");
    // The first packet comes from write itself, the other four from the repeats.
    for (int i = 0; i < 5; i++) {
        if (i > 0) passHalfASecond();
        auto heard = hear();
        while (heard.starts_with("dd00")) heard = hear();  // the last question, repeated
        EXPECT_EQ(heard, "dd020013000000104644303031323334353637383941424300");
    }
}

TEST_F(Console, IsNotOffAfterALostDatagramOrWhileItStarts) {
    start("127.0.0.1");
    hear();  // lost
    // The round's timer has to exist before the clock moves, or the request wouldn't be repeated.
    home.Clock.AwaitTimer(300ms);
    home.Clock.Advance(300ms);
    hear({"dd01 0018 0002" + payload});
    EXPECT_TRUE(kit::Eventually([&] { return home.Health->List()[0].State == health::State::OK; }));
    EXPECT_EQ(read(), "1");

    EXPECT_EQ(write(1), "ok");
    for (int i = 0; i < 4; i++) passHalfASecond();
    const auto readAfter = [&](Duration time) {
        home.Clock.Advance(time);
        const Thread clock("clock", [&] {
            home.Clock.AwaitTimer(1s);
            home.Clock.Advance(1s);
        });
        return read();
    };
    // 8 s after the power-on the known state has expired, but silence still means on. The question
    // takes 1 s, so the next read begins at 31 s, when the start is over.
    EXPECT_EQ(readAfter(6s), "1");
    EXPECT_EQ(readAfter(22s), "0");
}

TEST_F(Console, StartsAlsoWhileItRefuses) {
    socket.reset();
    start("127.0.0.1");
    EXPECT_EQ(write(1), "ok");
    home.Clock.Advance(5s);
    EXPECT_EQ(read(), "1");
    // Exactly 30 s after the power-on the start no longer counts, so the refusal becomes an error.
    home.Clock.Advance(25s);
    EXPECT_EQ(read(), "-70402");
}

TEST_F(Console, WithoutARouteItIsNotOff) {
    start("10.0.0.7");
    // The packet can't be sent, so no start is noted and the reads that follow fail too.
    EXPECT_EQ(write(1), "-70402");
    for (int i = 0; i < 4; i++) EXPECT_EQ(read(), "-70402");
    // One for each read: an error isn't remembered, and those of write and Run aren't reported.
    EXPECT_EQ(home.Health->List()[0].Fails, 4);
}

}  // namespace
}  // namespace tarnwel::xbox
