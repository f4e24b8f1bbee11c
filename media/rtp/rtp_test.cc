/*
 * Checks serial numbers, packet parsing, RTCP and the cutting of pictures, mostly through tables
 * that pair an input with the octets or text it must give. Good and malformed input share one
 * loop, since an error's text is compared like any other result. RTCP packets are written, read
 * and written again. Sequence numbers start close to their upper end, so that wrapping is part of
 * the tests.
 */
#include <gtest/gtest.h>

#include "media/rtp/nal.h"
#include "media/rtp/packet.h"
#include "media/rtp/rtcp.h"
#include "tests/kit/octets.h"

namespace tarnwel::rtp {
namespace {

TEST(Serial, NumbersWrap) {
    EXPECT_EQ(Ahead<uint16_t>(2, 65535), 3);
    EXPECT_EQ(Ahead<uint32_t>(0xfffffff0, 4), -20);
    // The input for -2 is 65534, which counts as 3 behind 1, not 65533 ahead. No step here is
    // larger than 32767, the most a signed 16-bit step can hold: 90000 is fed as 24464 and still
    // comes out 30000 ahead of 60000.
    Unwrapper<uint16_t> numbers;
    for (const int64_t want : {1, -2, 30'000, 60'000, 90'000, 65'535, 65'536}) {
        EXPECT_EQ(numbers.Unwrap(static_cast<uint16_t>(want)), want);
    }
}

TEST(Packet, Parse) {
    const std::string numbers = "0102 00000003 00000004";
    // In a16f the padding bit and one contributing source are set, so 00000009 is skipped and the
    // final 03 removes three octets. After bede, 21 means extension 2 with two octets. 2f claims
    // 16 octets where fewer are left: no extension is found, but the packet still parses.
    const struct {
        std::string octets;
        const char* want;  // marker, type, the extension 2, payload
    } cases[] = {
        {"80e0" + numbers + "aabb", "true 96 [] aabb"},
        {"a16f" + numbers + "00000009 aa 000003", "false 111 [] aa"},
        {"9060" + numbers + "bede0002 10ff 00 21 0507 0000 aa", "false 96 [0507] aa"},
        {"9060" + numbers + "10000002 0100 00 0201 07 0000 aa", "false 96 [07] aa"},
        {"9060" + numbers + "bede0001 2f00 0000", "false 96 [] "},
        {"9060" + numbers + "bede0002 10ff0000", "rtp: malformed packet"},
        {"a060" + numbers + "aa03", "rtp: malformed packet"},
        {"4060" + numbers, "rtp: malformed packet"},
        {"8060 0102 00000003 000000", "rtp: malformed packet"},
    };
    for (const auto& c : cases) {
        const auto octets = kit::FromHex(c.octets);
        const auto got = Parse(octets);
        EXPECT_EQ(got ? Format("{} {} [{}] {}", got->Marker, got->PayloadType,
                               Hex(got->Extension(2)), Hex(got->Payload))
                      : got.error().Text(),
                  c.want);
    }
    // The ff must be gone afterwards: Marshal replaces what the buffer held.
    Bytes written = {0xff};
    Marshal(*Parse(kit::FromHex("90e0" + numbers + "bede0001 10ff0000 aa")), written);
    EXPECT_EQ(written, kit::FromHex("90e0" + numbers + "bede0001 10ff0000 aa"));
}

// A loss of 1 << 24 doesn't fit the signed 24-bit field and is written as its maximum, 7fffff. In
// the Nack, 65535 begins an entry whose mask covers the next 16 numbers: 0 is bit 0 and 15 is bit
// 15, which makes 8001, while 16 needs a second entry.
TEST(RTCP, EachKindIsWrittenAndRead) {
    const struct {
        Control packet;
        const char* octets;
    } cases[] = {
        {SenderReport{1, NTPTime(WallTime(std::chrono::milliseconds(1500))), 2, 3, 4},
         "80c80006 00000001 83aa7e81 80000000 00000002 00000003 00000004"},
        {ReceiverReport{1, {{2, 64, -2, 3, 4, 5, 6}}},
         "81c90007 00000001 00000002 40fffffe 00000003 00000004 00000005 00000006"},
        {ReceiverReport{1, {{.TotalLost = 1 << 24}}},
         "81c90007 00000001 00000000 007fffff 00000000 00000000 00000000 00000000"},
        {Nack{1, 2, {65535, 0, 15, 16}}, "81cd0004 00000001 00000002 ffff8001 00100000"},
        {PictureLoss{1, 2}, "81ce0002 00000001 00000002"},
        {FullIntraRequest{1, 2, 7}, "84ce0004 00000001 00000000 00000002 07000000"},
    };
    const std::string description = "a1ca0002 00000001 01000002";  // padded, and of no interest
    for (const auto& c : cases) {
        Bytes written;
        AppendRTCP(written, c.packet);
        EXPECT_EQ(Hex(written), Hex(kit::FromHex(c.octets)));

        const auto read = ParseRTCP(kit::FromHex(description + c.octets));
        ASSERT_TRUE(read && read->size() == 1) << c.octets;
        // Compared as octets, because the clamped loss can't come back as the number it was.
        Bytes again;
        AppendRTCP(again, read->front());
        EXPECT_EQ(again, written);
        EXPECT_FALSE(ParseRTCP(ByteView(written).first(written.size() - 1)));
    }
    EXPECT_FALSE(ParseRTCP(kit::FromHex("82c90001 00000001")));  // reports that aren't there
}

TEST(Packetizer, CutsAPicture) {
    const auto filled = [](size_t count) { return Hex(Bytes(count, 0xee)); };
    // No payload here exceeds 1188 octets. The H.264 slice of 1 + 1188 is cut: two octets replace
    // its first, so 1186 fit and the last 2 make a payload of 4. In H.265 three octets replace
    // two, which leaves 1185 for each piece. Parameter sets travel together, each after its 16-bit
    // size.
    const struct {
        Codec codec;
        std::string picture;
        const char* want;  // sequence number, start of the payload and its size
    } cases[] = {
        {Codec::H264, "00000001 09f0 00000001 6742 000001 68ce 000001 65" + filled(1187),
         "65535:78000267420002/9 0:65eeeeeeeeeeee/1188!"},
        {Codec::H264, "000001 65" + filled(1188) + "000001 0cff80",
         "65535:7c85eeeeeeeeee/1188 0:7c45eeee/4!"},
        {Codec::H264, "000001 41aa 000001 41bb 0000", "65535:41aa/2 0:41bb/2!"},
        {Codec::H265, "000001 40010c 000001 420101 000001 2601" + filled(2 * 1185 + 1),
         "65535:6001000340010c/12 0:620193eeeeeeee/1188 1:620113eeeeeeee/1188 2:620153ee/4!"},
        {Codec::H265, "000001 26 000001", ""},
    };
    for (const auto& c : cases) {
        std::string got;
        Packetizer(c.codec, 96, 1, 65535).Packetize(kit::FromHex(c.picture), 9, [&](auto& packet) {
            got += Format(" {}:{}/{}{}", packet.Sequence, Hex(packet.Payload).substr(0, 14),
                          packet.Payload.size(), packet.Marker ? "!" : "");
        });
        EXPECT_EQ(Trim(got), c.want);
    }
}

}  // namespace
}  // namespace tarnwel::rtp
