/*
 * Checks the demuxer and its two wrappers, once against FFmpeg on a generated file and then on
 * small streams written in hex. Sources that hand out limited pieces make the reader refill its
 * buffer in the middle of headers and data. Expected failures are compared by their full text.
 */
#include "media/flv/demuxer.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "base/text.h"
#include "tests/kit/ffmpeg/ffmpeg.h"
#include "tests/kit/octets.h"

namespace tarnwel::flv {
namespace {

using kit::FFmpeg;
using kit::FromHex;

// The lambda is mutable because `rest` is its position in the stream. It holds only a view, so the
// octets must outlive the source.
Source inPieces(ByteView rest, size_t piece) {
    return [=](std::span<uint8_t> into) mutable -> Result<size_t> {
        if (rest.empty()) return ErrEnd;
        const size_t count = std::min({piece, into.size(), rest.size()});
        std::copy_n(rest.begin(), count, into.begin());
        rest = rest.subspan(count);
        return count;
    };
}

std::vector<std::string> checksums(ByteView file) {
    const Bytes listing = FFmpeg("-threads 1 -i INPUT -an -f framemd5", file);
    std::vector<std::string> sums;
    for (const auto word : Words(AsText(listing))) {
        // An MD5 sum has 32 hex digits; the length tells it from the other words of the listing.
        if (word.size() >= 32) sums.emplace_back(word.substr(0, 32));
    }
    return sums;
}

TEST(Demuxer, AgreesWithFFmpeg) {
    const Bytes file = FFmpeg(
        "-f lavfi -i testsrc=s=96x64:r=10:d=1 -f lavfi -i sine=r=16000:d=1 -threads 1 "
        "-pix_fmt yuv420p -c:v libx264 -bf 0 -g 4 -c:a aac -f flv");
    // Pieces of 5000 exceed the reader's buffer of 4096, so here the buffer sets the limit.
    Demuxer demuxer(inPieces(file, 5000));
    Bytes video, sound;
    auto frame = demuxer.Next();
    for (; frame; frame = demuxer.Next()) {
        // The parameter sets come separately in FLV, so they are put before each key frame for the
        // decoder to find in the plain stream.
        if (frame->Key) Append(video, AnnexB({{demuxer.SPS.at(0), demuxer.PPS.at(0)}}));
        // Sound frames have no units and add nothing here.
        Append(video, AnnexB(frame->NALUs));
        if (!frame->Video) Append(sound, ADTS(demuxer.ASC, frame->AAC).value());
    }
    EXPECT_TRUE(Is(frame.error(), ErrEnd)) << frame.error().Text();
    // The video is compared by its decoded pictures, 10 for one second at 10 a second, so the two
    // streams may differ in their octets. The sound below must match octet for octet.
    const auto want = checksums(FFmpeg("-i INPUT -an -c copy -f h264", file));
    ASSERT_EQ(want.size(), 10U);
    EXPECT_EQ(checksums(video), want);
    EXPECT_EQ(sound, FFmpeg("-i INPUT -vn -c copy -f adts", file));
}

// Makes a tag from hex digits, with its size counted in octets. The time is always 0x01000002, to
// test the highest octet, which is stored last. The trailer can be zero because the reader ignores
// it.
std::string tag(int type, std::string_view data) {
    return Format("{:02x}{:06x} 000002 01 000000 {} 00000000", type, FromHex(data).size(), data);
}

TEST(Demuxer, FramesAndFailures) {
    const std::string head = "464c56 0105 00000009 00000000";
    // A configuration with length size 2, from fd, and one set of each kind: 67 and 68.
    const std::string ready = head + tag(9, "17 00 000000 0142001e fd e1 0001 67 01 0001 68");
    // The result lists each frame's time in hex, composition time and units, then how the stream
    // ended. In the case with two units, fffffe is read as -2 and the empty unit between them
    // vanishes.
    const std::pair<std::string, const char*> cases[] = {
        {"", "flv: header: unexpected end of input"},
        {"464c57 0105 00000009", "flv: not an FLV stream"},
        {"464c56 0105 00000401", "flv: header size 1025"},
        {"464c56 0105 0000000a ff 00000000", "end"},
        {head + "09 00", "flv: tag: unexpected end of input"},
        {head + "09 000001 00000000 000000", "flv: tag: unexpected end of input"},
        {head + "09 400001 00000000 000000", "flv: tag of 4194305 bytes"},
        {head + tag(18, "02") + tag(8, "2f 00") + tag(8, "af 01 aa") + tag(9, "17 01 000000 00"),
         "end"},
        {ready + tag(9, "27 01 fffffe 0001 41 0000 0001 42"), "1000002-2 00000001410000000142 end"},
        {ready + tag(9, "17 01 000000 0003 65"), "flv: NAL unit of 3 bytes in 1"},
        {ready + tag(9, "17 01 000000 00"), "flv: short NAL unit length"},
        {head + tag(9, "17 00 000000 0142001e fe e0 00"), "flv: AVC length size 3"},
        {head + tag(9, "17 00 000000 0142001e ff e1 0001 67"), "flv: bad AVC configuration"},
        {head + tag(8, "af 00 12"), "flv: bad AudioSpecificConfig"},
    };
    for (const auto& [digits, want] : cases) {
        const Bytes stream = FromHex(digits);
        // One octet at a time, so every field of several octets is split between fills.
        Demuxer demuxer(inPieces(stream, 1));
        std::string got;
        auto frame = demuxer.Next();
        for (; frame; frame = demuxer.Next()) {
            got +=
                Format("{:x}{:+} {} ", frame->Time, frame->Composition, Hex(AnnexB(frame->NALUs)));
        }
        got += Is(frame.error(), ErrEnd) ? "end" : frame.error().Text();
        EXPECT_EQ(got, want) << digits;
    }
}

TEST(ADTS, Headers) {
    // With the header of 7, 8185 octets make 8192, one more than the 13-bit length can hold.
    const struct {
        const char* asc;
        size_t size;
        const char* want;
    } cases[] = {
        {"1208", 100, "fff150400d7ffc"},
        {"1208", 8185, "flv: AAC frame of 8185 bytes"},
        {"2a08", 1, "flv: AAC object 5, rate index 4, channels 1"},
        {"12", 1, "flv: short AudioSpecificConfig"},
    };
    for (const auto& c : cases) {
        const auto frame = ADTS(FromHex(c.asc), Bytes(c.size));
        // Only the header is compared; its length field holds 107 for the first case.
        EXPECT_EQ(frame ? Hex(ByteView(*frame).first(7)) : frame.error().Text(), c.want);
    }
}

}  // namespace
}  // namespace tarnwel::flv
