/*
 * Checks that neither the resampler nor the whole conversion depends on how the input is cut. The
 * first test uses a ramp, whose right values are known exactly; the second compares packets from
 * one big call with those from single frames.
 */
#include "media/sound/sound.h"

#include <gtest/gtest.h>

#include <numeric>

#include "tests/kit/ffmpeg/ffmpeg.h"
#include "tests/kit/octets.h"

namespace tarnwel::sound {
namespace {

TEST(Resampler, ARampStaysStraightAcrossBlocks) {
    resampler one;  // also across changes of the rate
    for (const int rate : {8000, 44100, 48000, 11025}) {
        std::vector<float> ramp(4096);
        std::iota(ramp.begin(), ramp.end(), 1.0F);
        std::vector<float> got;
        for (size_t at = 0; at < ramp.size(); at += 1024) {
            one.resample(std::span(ramp).subspan(at, 1024), rate, got);
        }
        // The count is rounded up, as the output at position 0 counts too: 4096 samples at 48000
        // Hz give 1366.
        ASSERT_EQ(got.size(), (ramp.size() * 16000 + rate - 1) / rate) << rate;
        for (size_t i = 0; i < got.size(); i++) {
            // The ramp starts at 1 after an initial 0, so the delay of one sample makes output i
            // equal its own input position.
            ASSERT_NEAR(got[i], static_cast<double>(i) * rate / 16000, 1e-3) << rate << " at " << i;
        }
    }
}

TEST(Sound, GivesAPacketForEvery20msHoweverTheFramesCome) {
    for (const int rate : {16000, 44100}) {
        const auto frames =
            kit::FFmpeg(Format("-f lavfi -i sine=440:r={}:d=1 -c:a aac -f adts", rate));
        std::vector<Bytes> atOnce;
        ASSERT_TRUE(
            Sound([&](Bytes packet) { atOnce.push_back(std::move(packet)); }).Frame(frames));

        std::vector<Bytes> oneByOne;
        Sound sound([&](Bytes packet) { oneByOne.push_back(std::move(packet)); });
        size_t count = 0;
        for (ByteView left = frames; !left.empty(); count++) {
            // The 13 bits of the ADTS frame length start in the last two bits of octet 3. They
            // include the header, so the length leads to the next frame.
            const size_t size = ReadBig<uint32_t>(left.subspan(3)) >> 13 & 0x1fff;
            ASSERT_TRUE(sound.Frame(left.first(size)));
            left = left.subspan(size);
        }
        EXPECT_EQ(oneByOne.size(), count * 1024 * 50 / rate);
        EXPECT_EQ(oneByOne, atOnce);
        EXPECT_EQ(kit::Show(sound.Frame(AsBytes("no sound at all"))), "aac: no ADTS sync word");
    }
}

}  // namespace
}  // namespace tarnwel::sound
