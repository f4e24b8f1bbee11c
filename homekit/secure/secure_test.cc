/*
 * Checks the framing of Conn from both ends over streams in memory. The fixture's `sent` and
 * `sealed` collect the octets that a connection writes, and `opened` reads octets as the other
 * side would, returning the text and the reason for the end. The tests compare these with known
 * values, with each other and with damaged input.
 */
#include "homekit/secure/secure.h"

#include <gtest/gtest.h>

#include <numeric>

#include "homekit/pair/pairing.h"
#include "platform/crypto/cipher.h"
#include "tests/kit/clock.h"
#include "tests/kit/octets.h"
#include "tests/kit/stream.h"

namespace tarnwel::secure {
namespace {

// The shared secret of RFC 7748's example.
const Bytes shared =
    kit::FromHex("4a5d9d5ba4ce2de1728e3bf480350f25e07e21c947d19e3376f09b3c1e161742");

class SecureConn : public testing::Test {
protected:
    Bytes sealed(const std::vector<Bytes>& messages) {
        return sent([&](Conn& conn) {
            for (const auto& message : messages) EXPECT_TRUE(conn.Write(life, message));
        });
    }

    Bytes sent(const std::function<void(Conn&)>& write) {
        auto [near, far] = kit::MemoryStream::Pair();
        Conn conn(std::move(near), keys.Read, keys.Write);
        write(conn);
        // Closing gives the loop below an end to reach.
        conn.Close();
        Bytes octets;
        uint8_t piece[4096];
        while (const auto count = far->Read(life, piece)) Append(octets, {piece, *count});
        return octets;
    }

    // What the other side reads from these octets, then the reason for the end.
    std::string opened(const Bytes& octets, size_t max = 4096) {
        // The keys are swapped, because the other side reads with our Write key.
        Conn conn(kit::MemoryStream::Of(octets), keys.Write, keys.Read);
        std::string text;
        Bytes piece(max);
        for (;;) {
            const auto count = conn.Read(life, piece);
            if (!count) return text + "|" + count.error().Text();
            text += AsText(ByteView(piece).first(*count));
        }
    }

    const pair::Directions keys = pair::SessionKeys(shared);
    kit::FakeClock clock;
    const Context life = Context::Root(clock);
};

TEST_F(SecureConn, KnownFrame) {
    EXPECT_EQ(Hex(keys.Read), "55af022545eaa2dc8d998d047e055ec37025a759d96aef78d1523a832844b011");
    EXPECT_EQ(Hex(keys.Write), "522fa526a28d246e23ad85295ab1be5f06d279cf67da2e1263e34dab427fe463");
    // Two octets of length, low first, then 5 encrypted octets and the 16 of the tag.
    EXPECT_EQ(Hex(sealed({Copy(AsBytes("hello"))})),
              "0500fc1fab51f6b8c8d82c5f0876b95a911776811c8433");
}

TEST_F(SecureConn, FramesOfAnySize) {
    const Bytes large(2500, 'x');
    const Bytes octets = sealed({large, {}, Copy(AsBytes("!"))});
    // The large message takes three frames and "!" one; the empty message takes none. Each frame
    // adds 2 + 16 octets.
    EXPECT_EQ(octets.size(), 2501U + 4 * 18);
    const std::string all = std::string(2500, 'x') + "!|end of input";
    EXPECT_EQ(opened(octets), all);
    // Ten octets at a time don't divide 1024, so this also reads the short rests of frames.
    EXPECT_EQ(opened(octets, 10), all);
}

TEST_F(SecureConn, AMessageInPartsGivesTheSameFrames) {
    // No frame, exactly one, exactly one batch of 12, and several batches with a short last frame.
    for (const size_t length : {0, 1024, 12 * 1024, 40'000}) {
        Bytes message(length);
        std::iota(message.begin(), message.end(), 0);
        // Parts of 7 straddle the frame borders, since 1024 is no multiple of 7; parts of 30,000
        // span many frames.
        for (const size_t max : {7, 1024, 30'000}) {
            ByteView rest = message;
            const auto next = [&] {
                const auto part = rest.first(std::min(rest.size(), max));
                rest = rest.subspan(part.size());
                return part;
            };
            const Bytes frames =
                sent([&](Conn& conn) { EXPECT_TRUE(conn.WriteParts(life, next)); });
            EXPECT_TRUE(frames == sealed({message})) << length << " in parts of " << max;
        }
    }
}

TEST_F(SecureConn, AnEmptyFrameIsNotTheEnd) {
    Bytes octets;
    uint64_t number = 0;
    for (const std::string_view plain : {"", "", "hi"}) {
        const Bytes length = {static_cast<uint8_t>(plain.size()), 0};
        Append(octets, length);
        // Sealed by hand, because Write sends no frame for an empty message. Empty frames count
        // too, so "hi" has number 2.
        Append(octets, *crypto::SealChaCha(keys.Write, Nonce(number++), AsBytes(plain), length));
    }
    EXPECT_EQ(opened(octets), "hi|end of input");
    EXPECT_EQ(Hex(Nonce(0x0102)), "000000000201000000000000");
}

TEST_F(SecureConn, DamagedFrames) {
    const Bytes good = sealed({Copy(AsBytes("hello")), Copy(AsBytes("you"))});
    for (size_t i = 0; i < good.size(); i++) {
        Bytes bad = good;
        bad[i] ^= 1;
        // Damage to the second frame still lets "hello" through, so only the whole text must be
        // missing.
        EXPECT_EQ(opened(bad).find("helloyou"), std::string::npos) << i;
    }
    // The length is 0x0401, or 1025, one more than allowed.
    EXPECT_EQ(opened(kit::FromHex("0104")), "|secure: bad frame") << "before any more is read";
    EXPECT_EQ(opened(Bytes(good.begin(), good.end() - 1)), "hello|unexpected end of input");
}

}  // namespace
}  // namespace tarnwel::secure
