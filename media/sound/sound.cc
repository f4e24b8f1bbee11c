/*
 * Decodes AAC, converts the samples to the encoder's rate and cuts them into Opus packets. Both
 * the resampler's position and the samples in buf carry over between calls, so block borders leave
 * no gap.
 */
#include "media/sound/sound.h"

#include <utility>

namespace tarnwel::sound {

void resampler::resample(std::span<const float> block, int blockRate, std::vector<float>& to) {
    if (block.empty()) return;
    if (blockRate == opus::SampleRate) {
        to.insert(to.end(), block.begin(), block.end());
        return;
    }
    if (blockRate != rate) {
        *this = {};
        rate = blockRate;
    }
    const int64_t end = std::ssize(block) * int64_t{opus::SampleRate};
    for (; pos < end; pos += rate) {
        const auto right = static_cast<size_t>(pos / opus::SampleRate);
        const float left = right == 0 ? prev : block[right - 1];
        const float between = static_cast<float>(pos % opus::SampleRate) / opus::SampleRate;
        to.push_back(left + (block[right] - left) * between);
    }
    // At 48000 Hz a block of 1024 samples gives 342 outputs and leaves pos at 32000: the next
    // output lies two samples into the next block.
    pos -= end;
    prev = block.back();
}

Sound::Sound(std::function<void(Bytes)> out) : out(std::move(out)), enc(/*bitRate=*/24'000) {}

Result<void> Sound::Frame(ByteView adts) {
    decoded.clear();
    TRY(dec.Decode(adts, decoded));
    resampler.resample(decoded, dec.SampleRate(), buf);
    std::span<const float> left = buf;
    for (; left.size() >= opus::FrameSize; left = left.subspan(opus::FrameSize)) {
        TRY(auto packet, enc.Encode(left.first<opus::FrameSize>()));
        out(std::move(packet));
    }
    // Of 1024 samples at 16 kHz, three packets take 960 and 64 stay. A failure above returns
    // before this, with sent samples still in buf.
    buf.erase(buf.begin(), buf.end() - std::ssize(left));
    return {};
}

}  // namespace tarnwel::sound
