/*
 * Encodes synthetic sound and decodes the packets with libopus, so that an independent decoder
 * judges them. Signals of 25 frames go through `through`, which checks the packet size, the
 * decoded length and the range coder's final state of each frame. Where quality matters, `compare`
 * then sets the decoded samples against the original. One encoder and one decoder serve a whole
 * signal, so prediction runs across its frames.
 */
#include "media/opus/encoder.h"

#include <gtest/gtest.h>
#include <opus/opus.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <random>

namespace tarnwel::opus {
namespace {

using sound = std::vector<float>;

constexpr size_t delay = 40;  // the overlap of 2.5 ms
constexpr size_t frames = 25;

template <class Function>
sound made(Function sampleAt) {
    sound samples(frames * FrameSize);
    for (size_t i = 0; i < samples.size(); i++) samples[i] = static_cast<float>(sampleAt(i));
    return samples;
}

sound tone() {
    return made(
        [](double i) { return 0.5 * std::sin(2 * std::numbers::pi * 440 * i / SampleRate); });
}

sound noise(double level) {
    // The generator starts anew in each call, so two calls with the same level return equal
    // samples.
    std::minstd_rand random(1);  // NOLINT: the same every time
    return made([&](size_t) { return std::uniform_real_distribution(-level, level)(random); });
}

// Decodes our packets with libopus. All must have this size, and be read correctly.
sound through(const sound& original, int bitRate, size_t packetSize) {
    Encoder encoder(bitRate);
    OpusDecoder* const decoder = opus_decoder_create(SampleRate, 1, nullptr);
    sound decoded(original.size());
    for (size_t at = 0; at < original.size(); at += FrameSize) {
        const auto packet = encoder.Encode(std::span(original).subspan(at).first<FrameSize>());
        // A failed Encode shows here as size 0. The loop then stops, and the rest of `decoded`
        // stays zero.
        EXPECT_EQ(packet.value_or(Bytes()).size(), packetSize) << bitRate << " at " << at;
        if (!packet) break;
        EXPECT_EQ(opus_decode_float(decoder, packet->data(), static_cast<int>(packet->size()),
                                    &decoded[at], FrameSize, 0),
                  static_cast<int>(FrameSize));
        opus_uint32 range = 0;
        opus_decoder_ctl(decoder, OPUS_GET_FINAL_RANGE(&range));
        EXPECT_EQ(range, encoder.FinalRange()) << bitRate << " at " << at;
    }
    opus_decoder_destroy(decoder);
    return decoded;
}

// The result compared with the original, in decibels, without the beginning.
struct verdict {
    double gain;
    double worstError;  // of any frame; one that was read wrongly is noise
};

verdict compare(const sound& original, const sound& decoded) {
    double sent = 0;
    double heard = 0;
    double worstError = 0;
    // Starting at frame 2 also keeps `i - delay` from going below zero.
    for (size_t frame = 2; frame < frames; frame++) {
        double error = 0;
        for (size_t i = frame * FrameSize; i < (frame + 1) * FrameSize; i++) {
            sent += std::pow(original[i - delay], 2);
            heard += std::pow(decoded[i], 2);
            error += std::pow(decoded[i] - original[i - delay], 2);
        }
        worstError = std::max(worstError, error);
    }
    // The worst frame's error is scaled as if all 23 compared frames had it, so -20 means that it
    // holds 1% of the average frame's energy.
    return {10 * std::log10(heard / sent), 10 * std::log10(worstError * (frames - 2) / sent)};
}

TEST(Opus, LibopusGivesTheSoundBack) {
    // A packet has bitRate / 400 octets: 24,000 bits per second for 20 ms are 480 bits, or 60
    // octets. A rate of 1,000,000 would give 2500, which is held to 1275.
    const struct {
        const char* name;
        sound original;
        int bitRate;
        size_t packetSize;
        double maxError;
    } cases[] = {
        {"a tone", tone(), 24'000, 60, -15},
        {"a tone, with bands skipped", tone(), 8'000, 20, -5},
        {"noise", noise(1), 24'000, 60, -2},
        {"noise, with bands split", noise(0.3), 64'000, 160, -14},
        {"quiet noise", noise(0.001), 96'000, 240, -20},
        {"noise, with more bits than the bands take", noise(0.3), 1'000'000, 1275, -20},
    };
    for (const auto& c : cases) {
        const auto [gain, error] =
            compare(c.original, through(c.original, c.bitRate, c.packetSize));
        EXPECT_NEAR(gain, 0, 1) << c.name;
        EXPECT_LT(error, c.maxError) << c.name;
    }
}

TEST(Opus, AnyInputIsReadCorrectlyAtAnySize) {
    auto wild = noise(1);
    const auto sine = tone();
    std::fill_n(&wild[3 * FrameSize], 2 * FrameSize, 0.0F);
    std::fill_n(&wild[7 * FrameSize], FrameSize, 1000.0F);
    std::copy_n(sine.begin(), 4 * FrameSize, &wild[10 * FrameSize]);
    // Only the checks inside `through` count here. The step grows with the size: 1 below 20
    // octets, 6 at 100.
    for (int size = 8; size < 700; size += 1 + size / 20) through(wild, size * 400, size);
    // This rate would give 2.5 octets, so it reaches the lower limit of 8.
    through(wild, 1000, 8);
}

TEST(Opus, InvalidSamplesAreSilence) {
    for (const float value : {0.0F, NAN, INFINITY}) {
        const auto decoded = through(made([&](size_t) { return value; }), 24'000, 60);
        EXPECT_LT(std::fabs(decoded.back()), 1e-4) << value;
    }
}

}  // namespace
}  // namespace tarnwel::opus
