/*
 * Plays the peer of one association and checks what it sends back. hear wraps chunks in a packet
 * with the right checksum, said turns the packets sent so far into text, and answerTo and after do
 * both for a message or a stretch of time. said must run once before answerTo, because it learns
 * the association's random tag from the Init. Time moves only when a test advances the clock.
 */
#include "media/sctp/association.h"

#include <gtest/gtest.h>

#include <deque>

#include "base/text.h"
#include "platform/crypto/hash.h"
#include "tests/kit/clock.h"
#include "tests/kit/octets.h"
#include "tests/kit/random.h"

namespace tarnwel::sctp {
namespace {

using namespace std::chrono_literals;

// An association, and a peer with the tag 0a0b0c0d whose chunks are written by hand.
struct Channel : testing::Test {
    // The chunks that were sent since the last call, without random numbers.
    std::string said() {
        std::string all;
        for (const auto& packet : std::exchange(sent, {})) {
            const auto chunk = Hex(ByteView(packet).subspan(12));
            const auto type = chunk.substr(0, 2);
            if (type == "01") {
                // An Init goes out under the tag 0, as the peer's isn't known yet. Its value
                // begins with the tag that the peer has to use.
                EXPECT_EQ(Hex(ByteView(packet).subspan(4, 4)), "00000000");
                tag = chunk.substr(8, 8);
                all += "Init ";
            } else {
                EXPECT_EQ(Hex(ByteView(packet).subspan(4, 4)), "0a0b0c0d");
                if (type == "00") number = chunk.substr(8, 8);
                // Cuts off the chunk's head and its random number, 8 digits each.
                all += (type == "02"   ? "InitAck"
                        : type == "00" ? "Data " + chunk.substr(16)
                                       : chunk) +
                       " ";
            }
        }
        return all;
    }
    void hear(const std::string& chunks, const std::string& to) {
        auto packet = kit::FromHex("1388 1388" + to + "00000000" + chunks);
        Bytes checksum;
        AppendLittle(checksum, crypto::Crc32c(packet));
        std::ranges::copy(checksum, packet.begin() + 8);
        ours.Receive(packet);
    }
    std::string answerTo(const std::string& chunks) {
        hear(chunks, tag);
        return said();
    }
    std::string after(Duration time) {
        clock.Advance(time);
        ours.Tick();
        return said();
    }
    // Due is at its maximum when no chunk waits for an answer, which is also so after the end.
    bool isQuiet() const { return ours.Due() == MonoTime::max(); }

    kit::FakeClock clock;
    kit::SeededRandom random{1};
    std::deque<Bytes> sent;
    std::string tag, number;
    // Must stay below `sent`: the constructor already calls the lambda.
    Association ours{clock, random, [this](ByteView packet) { sent.push_back(Copy(packet)); }};
};

constexpr const char* greeting = "0a0b0c0d 00010000 ffff ffff 00000064";  // its data begin at 100
constexpr const char* openChannel = " 0001 0000 00000032 03000000 00000000 0000 0000";

TEST_F(Channel, OpensThoughPacketsAreLost) {
    EXPECT_EQ(said(), "Init ");
    EXPECT_EQ(after(999ms), "");
    EXPECT_EQ(after(1ms), "Init ");

    // The unknown parameter 8008 has to be stepped over with its padding to reach the cookie ee: a
    // length of 5 takes up 8 octets. The chunk has 4 + 16 + 8 + 5 = 33 octets, 21 in hex.
    const auto accept = Format("0200 0021 {} 8008 0005 c0000000 0007 0005 ee000000", greeting);
    EXPECT_EQ(answerTo(accept), "0a000005ee000000 ");
    EXPECT_EQ(answerTo(accept), "") << "a repetition";
    EXPECT_EQ(after(1s), "0a000005ee000000 ");
    EXPECT_EQ(answerTo("0b00 0004"), "");
    EXPECT_TRUE(isQuiet());

    const auto data = [](const char* flags, const char* at) {
        return Format("00{} 001c {}{}", flags, at, openChannel);
    };
    // 101 arrives before 100, so the answer still acknowledges 99, or 63 in hex, the number before
    // the first.
    EXPECT_EQ(answerTo(data("03", "00000065")),
              "0300001000000063"
              "0002000000000000 ")
        << "after a gap";
    const std::string ack = "Data 000100000000003202000000 ";
    EXPECT_EQ(answerTo(data("03", "00000064")), ack +
                                                    "03000010"
                                                    "00000064"
                                                    "0002000000000000 ");
    // A repeated 100 is acknowledged again, but doesn't open the channel twice. The earlier answer
    // is still waiting and is resent a second later.
    EXPECT_EQ(answerTo(data("03", "00000064")),
              "03000010"
              "00000064"
              "0002000000000000 ");
    EXPECT_EQ(after(1s), ack);
    EXPECT_EQ(answerTo("0300 0010" + number + "00010000 0000 0000"), "");
    EXPECT_TRUE(isQuiet());
    EXPECT_EQ(answerTo("0003 0011 00000065 0001 0001 00000033 68000000"),
              "03000010"
              "00000065"
              "0002000000000000 ")
        << "a text";
    EXPECT_EQ(answerTo("0400 0009 0001 0005 07000000"),
              "05000009"
              "0001000507000000 ");
}

TEST_F(Channel, ThePeerMayBeginAndEnd) {
    said();
    hear(Format("0100 0014 {}", greeting), "00000000");
    EXPECT_EQ(said(), "InitAck ");
    // The CookieEcho opens the association, which also drops its own Init from the waiting chunks,
    // so nothing is left to resend.
    EXPECT_EQ(answerTo("0a00 0004"), "0b000004 ");
    EXPECT_TRUE(isQuiet());
    EXPECT_EQ(answerTo("0700 0008 00000000"), "08000004 ");
    // After the shutdown, data gets neither an answer nor an acknowledgement.
    EXPECT_EQ(answerTo(Format("0003 001c 00000064{}", openChannel)), "");
}

TEST_F(Channel, GivesUpOnAPeerThatNeverAnswers) {
    int count = 0;
    while (!isQuiet() && count < 100) {
        clock.Advance(ours.Due() - clock.Now().Mono);
        ours.Tick();
        count++;
    }
    // The first eight ticks send the Init again; the ninth reaches maxTries and ends the
    // association instead.
    EXPECT_EQ(count, 9);
}

}  // namespace
}  // namespace tarnwel::sctp
