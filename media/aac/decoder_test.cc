/*
 * Tests the decoder on two kinds of frames. Some come from FFmpeg, which encodes a sound and also
 * decodes it for comparison. Where a rare case is needed, frameOf puts the frames together bit by
 * bit, around a channel element with one band. Their results are held against FFmpeg again,
 * against a fresh decoder, or against an expected number of samples and error text.
 */
#include "media/aac/decoder.h"

#include <gtest/gtest.h>

#include <cmath>

#include "tests/kit/ffmpeg/ffmpeg.h"
#include "tests/kit/octets.h"

namespace tarnwel::aac {
namespace {

// A tone, then clicks, which cause short windows and TNS, then noise.
Bytes encoded(int rate, bool substitutesNoise = false) {
    return kit::FFmpeg(Format(
        "-f lavfi -i aevalsrc='if(lt(t,0.4),0.8*sin(2*PI*440*t),if(lt(t,1),exp(-400*mod(t,0.13))*"
        "(2*random(0)-1),random(0)-0.5))':d=1.5:s={} -c:a aac -b:a {} -aac_pns {} -f adts",
        rate, substitutesNoise ? rate / 2 : 2 * rate, substitutesNoise ? 1 : 0));
}

std::vector<float> ours(ByteView frames) {
    std::vector<float> samples;
    EXPECT_EQ(kit::Show(Decoder().Decode(frames, samples)), "ok");
    return samples;
}

std::vector<float> theirs(ByteView frames) {
    return kit::Samples(kit::FFmpeg("-f aac -i INPUT -f f32le", frames));
}

double distance(const std::vector<float>& a, const std::vector<float>& b) {  // root mean square
    EXPECT_EQ(a.size(), b.size());
    double sum = 0;
    for (size_t i = 0; i < std::min(a.size(), b.size()); i++) sum += std::pow(a[i] - b[i], 2);
    return std::sqrt(sum / static_cast<double>(a.size()));
}

// A frame at 16 kHz around blocks that are given in bits. "|" fills an octet up.
Bytes frameOf(std::string_view bits, uint32_t blocks = 1, bool withCRC = false) {
    // Room for the positions and the CRC, two octets for each block as in adtsHeader::size(). They
    // stay zero, since the decoder skips them.
    Bytes body(withCRC ? 2 * blocks : 0);
    int used = 0;
    for (const char bit : bits) {
        if (bit == '|') used = 0;
        if (bit != '0' && bit != '1') continue;
        if (used % 8 == 0) body.push_back(0);
        body.back() |= (bit - '0') << (7 - used++ % 8);
    }
    Bytes frame = {0xff, static_cast<uint8_t>(withCRC ? 0xf0 : 0xf1), 0x60};
    // These 32 bits start inside the channel field: bit 30 is its last, which makes mono. The size
    // sits above 13 bits of buffer fullness and block count.
    AppendBig(frame, static_cast<uint32_t>(1 << 30 | (7 + body.size()) << 13 | (blocks - 1)));
    Append(frame, body);
    return frame;
}

// A long window with one band in book 11 at the global gain. Then come pulses, TNS and gain
// control, and then the band's eight lines; the first two are escaped.
const std::string oneBand = "000 0000 10001100  0 00 0 000001 0  1011 00001  0 ";
// The signs 01 make the second line negative, and 0 0011 is its escape: 16 + 3, so -19. Three
// codewords of 0000 fill the other six lines with zeros.
std::string lines(const std::string& escape) {
    return " 00100 01 " + escape + " 0 0011  0000 0000 0000 ";
}
const std::string plain = oneBand + "000" + lines("0 0001");

TEST(AAC, DecodesAsFFmpegDoes) {
    for (const int rate : {8000, 16000, 44100, 48000}) {
        const auto frames = encoded(rate);
        EXPECT_LT(distance(ours(frames), theirs(frames)), 1e-6) << rate;
    }
}

TEST(AAC, SubstitutedNoiseIsAsLoudAsFFmpegs) {
    const auto frames = encoded(16000, true);
    const auto decoded = ours(frames);
    // The two decoders draw different random numbers, so single samples can't agree. The distance
    // from silence is the loudness.
    const std::vector<float> silence(decoded.size());
    EXPECT_NEAR(distance(decoded, silence) / distance(theirs(frames), silence), 1, 0.01);
}

TEST(AAC, PulsesAndTheLargestEscapeComeOutAsInFFmpeg) {
    Bytes frames;
    for (int i = 0; i < 4; i++) {
        Append(frames, frameOf(oneBand + "1 01 000000 00001 1111 00011 0101  00" +
                               lines("11111111 0 111111111111") + "111"));
    }
    const auto decoded = ours(frames);
    EXPECT_LT(distance(decoded, theirs(frames)),
              1e-4 * distance(decoded, std::vector<float>(decoded.size())));
}

TEST(AAC, Frames) {
    const std::string crc = "| 10101010 10101010";
    // In the hex, "cut short" claims 100 octets but has 7. The AAC headers after it claim just the
    // 7 they have, so that another field decides the error.
    const struct {
        const char* name;
        Bytes frames;
        const char* want;  // the number of samples, and how it ended
    } cases[] = {
        {"nothing", {}, "0 ok"},
        {"two blocks with CRC", frameOf(plain + "111" + crc + plain + "111" + crc, 2, true),
         "2048 ok"},
        {"data, fill and a program's description",
         frameOf("100 0000 1 00000001 | 11111111  110 0001 11111111"
                 "101 0000000000 0001 0000 0000 00 000 0000 1 1111 0 0 11111 | 00000001 11111111" +
                 plain + "111"),
         "1024 ok"},
        {"a second block that is missing", frameOf(plain + "111", 2), "1024 aac: malformed frame"},
        {"two channels", frameOf(plain + plain + "111"), "0 aac: not mono AAC-LC"},
        {"no channel", frameOf("110 0000 111"), "0 aac: malformed frame"},
        {"an escape too long",
         frameOf(oneBand + "000" + lines("111111111 0 0000000000000") + "111"),
         "0 aac: malformed frame"},
        {"cut short", kit::FromHex("fff16040 0c9ffc"), "0 aac: ADTS frame cut short"},
        {"main profile", kit::FromHex("fff12040 00fffc"), "0 aac: not mono AAC-LC"},
        {"stereo", kit::FromHex("fff16080 00fffc"), "0 aac: not mono AAC-LC"},
        {"7350 Hz", kit::FromHex("fff17040 00fffc"), "0 aac: malformed frame"},
        {"MP3", kit::FromHex("fffb9064 000000"), "0 aac: no ADTS sync word"},
    };
    for (const auto& c : cases) {
        std::vector<float> samples;
        const auto result = Decoder().Decode(c.frames, samples);
        EXPECT_EQ(Format("{} {}", samples.size(), kit::Show(result)), c.want) << c.name;
    }
}

TEST(AAC, AnotherRateBeginsInSilence) {
    const auto frame = frameOf(plain + "111");
    auto at8kHz =
        frameOf(oneBand + "000" + lines("0 0001") + "0000 0000 111");  // this rate has twelve lines
    // The third octet holds the frequency index: 0x60 has 8 for 16 kHz, 0x6c has 11 for 8 kHz.
    at8kHz[2] = 0x6c;
    Decoder decoder;
    std::vector<float> samples;
    ASSERT_TRUE(decoder.Decode(at8kHz, samples));
    EXPECT_EQ(decoder.SampleRate(), 8000);
    samples.clear();
    ASSERT_TRUE(decoder.Decode(frame, samples));
    // A fresh decoder gives the same samples only if nothing of the first frame's overlap is left.
    EXPECT_EQ(samples, ours(frame));
}

}  // namespace
}  // namespace tarnwel::aac
