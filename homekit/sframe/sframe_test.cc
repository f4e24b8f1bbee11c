/*
 * Holds each suite to a known frame, then changes and cuts these frames octet by octet to see
 * which check refuses them. The table pairs a suite with the frame that its key must seal from the
 * shared key ID, counter, metadata and plaintext. The later tests cover suite numbers, the length
 * of headers and the sender's counter. Errors are compared by their text, so the tests also fix
 * which error comes first.
 */
#include "homekit/sframe/sframe.h"

#include <gtest/gtest.h>

#include "tests/kit/octets.h"

namespace tarnwel::sframe {
namespace {

using kit::FromHex;
using kit::Show;

// The inputs of RFC 9605, appendix C.3.
constexpr uint64_t kid = 0x123;
constexpr uint64_t counter = 0x4567;
const Bytes baseKey = FromHex("000102030405060708090a0b0c0d0e0f");
const ByteView metadata = AsBytes("IETF SFrame WG");
const ByteView plain = AsBytes("draft-ietf-sframe-enc");

// The first answer is the RFC's. We computed the others, and the sender's frames below, with
// Python's `cryptography`.
const struct {
    Suite suite;
    const char* frame;
} vectors[] = {
    {Suite::Aes128CtrSha256Tag80,
     "9901234567449408b6f490086165b9d6f62b24ae1a59a56486b4ae8ed036b88912e24f11"},
    {Suite::Aes128CtrSha256Tag64,
     "99012345673f31438db4d09434e43afa0f8a2f00867a2be085046a9f5cb4f101d607"},
    {Suite::Aes128CtrSha256Tag32, "990123456717fc8af28a5a695afcfc6c8df6358a17e26b2fcb3bae32e443"},
    {Suite::Aes128GcmSha256,
     "9901234567b7412c2513a1b66dbb48841bbaf17f598751176ad847681a69c6d0b091c07018ce4adb34eb"},
    {Suite::Aes256GcmSha512,
     "990123456794f509d36e9beacb0e261d99c7d1e972f1fed787d4049f17ca21353c1cc24d56ceabced279"},
    {Suite::Aes256CtrSha512Tag80,
     "9901234567b369e03ec6467ad505ddc84914115069280c5c797555be6e32cde6ac25bc9e"},
    {Suite::Aes256CtrSha512Tag64,
     "990123456797cb5644d8831ff8bdc080249990b24b569144cab2a87be22c20d97976"},
    {Suite::Aes256CtrSha512Tag32, "9901234567112a94a288b85b49ffef1d279f2830165c39d76cac8884011c"},
};

TEST(SFrame, SealsAndOpensKnownFrames) {
    for (const auto& v : vectors) {
        const Key key = NewKey(v.suite, kid, baseKey).value();
        EXPECT_EQ(Hex(key.Seal(counter, metadata, plain)), v.frame);
        EXPECT_EQ(Show(key.Open(metadata, FromHex(v.frame))), Hex(plain)) << v.frame;

        // The largest counter takes 8 octets and the key ID 0x123 takes 2, so the header has 1 + 2
        // + 8 = 11. An empty frame adds nothing but the tag.
        const Bytes empty = key.Seal(UINT64_MAX, {}, {});
        EXPECT_EQ(empty.size(), 11 + key.TagSize()) << v.frame;
        EXPECT_EQ(Show(key.Open({}, empty)), "") << v.frame;
    }
}

TEST(SFrame, OpensNothingThatWasChangedOrCut) {
    for (const auto& v : vectors) {
        SCOPED_TRACE(v.frame);
        const Key key = NewKey(v.suite, kid, baseKey).value();
        const Bytes frame = FromHex(v.frame);
        // The frame is intact here, but the metadata it was sealed with is left out, and that
        // alone must make it fail.
        EXPECT_EQ(Show(key.Open({}, frame)), "sframe: authentication failed");
        for (size_t i = 0; i < frame.size(); i++) {
            // The header is 99 0123 4567, 5 octets. Shorter cuts fail in the parser; longer ones
            // parse and must fail authentication, even when fewer octets are left than a tag has.
            EXPECT_EQ(Show(key.Open(metadata, ByteView(frame).first(i))),
                      i < 5 ? "sframe: bad header" : "sframe: authentication failed")
                << i;
            Bytes changed = frame;
            changed[i] ^= 1;
            // Octets 1 and 2 hold the key ID, which is compared before the tag. A change to octet
            // 0 turns 99 into 98: the key ID stays 0x123, but the counter is now the single octet
            // 45, so the tag no longer fits.
            EXPECT_EQ(Show(key.Open(metadata, changed)),
                      i == 1 || i == 2 ? "sframe: wrong key ID" : "sframe: authentication failed")
                << i;
        }
    }
}

TEST(SFrame, RefusesUnknownSuites) {
    // The numbers just below and just above the valid range of 1 to 8.
    for (const Suite suite : {Suite{0}, Suite{9}}) {
        const auto key = NewKey(suite, kid, baseKey);
        ASSERT_FALSE(key);
        EXPECT_TRUE(Is(key.error(), ErrUnknownSuite));
    }
}

TEST(SFrame, HeadersAreAsShortAsTheirNumbersAllow) {
    const struct {
        uint64_t kid;
        uint64_t counter;
        const char* header;
    } cases[] = {
        {0, 0, "00"},
        {7, 7, "77"},
        {8, 0, "80 08"},
        {1, 255, "18 ff"},
        {256, 8, "98 0100 08"},
        {0, uint64_t{1} << 32, "0c 0100000000"},
        {UINT64_MAX, uint64_t{1} << 56, "ff ffffffffffffffff 0100000000000000"},
    };
    for (const auto& c : cases) {
        Bytes octets = FromHex(c.header);
        EXPECT_EQ(Header(c.kid, c.counter), octets) << c.header;
        // One octet of payload after the header. The parser must stop before it, hence the size
        // less one below.
        octets.push_back(0xAA);
        const auto parsed = ParseHeader(octets).value();
        EXPECT_EQ(parsed.KID, c.kid) << c.header;
        EXPECT_EQ(parsed.Counter, c.counter) << c.header;
        EXPECT_EQ(parsed.Length, octets.size() - 1) << c.header;
    }
}

TEST(SFrame, ASenderCountsUnderItsStreamsKey) {
    const Bytes streamKey = StreamBaseKey(baseKey, 0x01020304);
    Sender sender = NewSender(NewKey(Suite::Aes256CtrSha512Tag32, 256, streamKey).value());
    // Key ID 256 gives 90 0100 with the counter 0 and 91 0100 with 1. The same five octets of
    // plaintext encrypt differently, because the counter has moved on. Each frame has 3 + 5 + 4 =
    // 12 octets.
    EXPECT_EQ(Hex(sender.Protect(AsBytes("frame"))), "900100bb06b76c7fd5446a8e");
    EXPECT_EQ(Hex(sender.Protect(AsBytes("frame"))), "910100c2780b59f01ec59663");
}

}  // namespace
}  // namespace tarnwel::sframe
