#include "media/opus/encoder.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "media/fft/fft.h"
#include "media/opus/frame.h"

// CELT codes the loudness of each frequency band separately, because the ear notices it most. A
// frame is transformed into lines. Each band of them is written as its energy and its shape, a
// vector of length one (shapes.cc). The shares of the bits are not written: the decoder computes
// them as we do, from the number of remaining bits (allocation.cc).
//
// CELT always runs at 48 kHz. We add two zeros after each of our samples to get that rate. This
// makes images above 8 kHz, but they are never coded. The frame's flags switch off every tool that
// an encoder may omit: post-filter, short blocks, changes of resolution, boosts.

namespace tarnwel::opus {
namespace {

constexpr float minPredicted = -9;
constexpr float minEnergy = -28;
constexpr float maxDecay = 16;

// Writes as much of a step as the remaining bits allow, and returns that part.
int encodeStep(int step, const energyModel& model, int band, int left, rangeEnc& out) {
    const int spare = left - 3 * (bands - band);  // beyond a minimum for each band to come
    if (band > 0 && spare < 24) step = std::min(step, 1);
    if (band > 0 && spare < 16) step = std::max(step, -1);
    if (left >= 15) return out.laplace(step, model.zero[band] << 7, model.decay[band] << 6);
    if (left < 1) return -1;
    step = std::clamp(step, -1, left >= 2 ? 1 : 0);
    if (left >= 2) {
        out.icdf(step < 0 ? 1 : 2 * step, smallEnergyICDF, 4);
    } else {
        out.bitLogp(step < 0, 1);
    }
    return step;
}

// Writes the energies of the bands in three ever finer steps (RFC 6716, section 4.3.2). It keeps
// the values that the decoder gets, because they predict the next frame. Energies are binary
// logarithms of amplitudes, less the band's mean; `budget` is the frame's size in whole bits.
class energyEncoder {
public:
    void coarse(const perBand<float>& energies, bool intra, int budget, rangeEnc& out) {
        out.bitLogp(intra, 3);
        const auto& model = intra ? intraModel : interModel;
        const float decay = std::min(maxDecay, static_cast<float>(budget) / 64);
        float fromBelow = 0;
        for (int band = 0; band < bands; band++) {
            const float predicted = model.alpha * std::max(minPredicted, oldE[band]) + fromBelow;
            const float missing = energies[band] - predicted;
            auto step = static_cast<int>(std::floor(missing + 0.5F));
            // A sudden silence isn't worth many bits: it may take some frames.
            const float bound = std::max(minEnergy, oldE[band]) - decay;
            if (step < 0 && energies[band] < bound) {
                step = std::min(step + static_cast<int>(bound - energies[band]), 0);
            }
            const auto coded =
                static_cast<float>(encodeStep(step, model, band, budget - out.tell(), out));
            error[band] = missing - coded;
            oldE[band] = predicted + coded;
            fromBelow += coded - model.beta * coded;
        }
    }

    void fine(const alloc& shares, rangeEnc& out) {
        for (int band = 0; band < bands; band++) {
            const auto levels = static_cast<float>(1 << shares.ebits[band]);
            const float level =
                std::clamp(std::floor((error[band] + 0.5F) * levels), 0.0F, levels - 1);
            out.bits(static_cast<uint32_t>(level), shares.ebits[band]);
            correct(band, (level + 0.5F) / levels - 0.5F);
        }
    }

    // Uses the remaining bits.
    void finalise(const alloc& shares, int budget, rangeEnc& out) {
        for (const bool late : {false, true}) {
            for (int band = 0; band < bands && out.tell() < budget; band++) {
                if (shares.ebits[band] >= maxFineBits || shares.late[band] != late) continue;
                const bool up = error[band] >= 0;
                out.bits(up ? 1 : 0, 1);
                correct(band, std::ldexp(up ? 0.25F : -0.25F, -shares.ebits[band]));
            }
        }
    }

private:
    void correct(int band, float by) {
        oldE[band] += by;
        error[band] -= by;
    }

    perBand<float> oldE{};
    perBand<float> error{};
};

using std::numbers::pi;

constexpr uint8_t widebandMono20ms = 0xb8;  // the packet's first octet
constexpr int minPacketSize = 8;
constexpr int maxPacketSize = 1275;
constexpr int framesPerSecond = SampleRate / FrameSize;

constexpr int upsampling = 3;
constexpr int lines = upsampling * FrameSize;
constexpr int overlap = 120;  // with each neighbouring frame
constexpr double fullScale = 32768;
constexpr double preemphasis = 0.8500061035;

// The samples of a frame, after the last of the one before it.
using samples = std::array<float, overlap + lines>;
using spectrum = std::array<float, FrameSize>;  // the lines up to 8 kHz

// The modified discrete cosine transform. Its FFT has half as many points as it has lines.
class mdct {
public:
    mdct() {
        for (int i = 0; i < overlap; i++) {
            window[i] = std::sin(pi / 2 * std::pow(std::sin(pi / 2 * (i + 0.5) / overlap), 2));
        }
        for (int i = 0; i < points; i++) twiddles[i] = std::polar(1.0, -pi * (i + 0.125) / lines);
    }

    spectrum forward(const samples& x) {
        for (int i = 0; i < points; i++) {
            const fft::Complex pair(folded(x, lines - 1 - 2 * i), folded(x, 2 * i));
            work[i] = fft::Times(pair, twiddles[i]);
        }
        transform.Forward(work);
        spectrum out;
        for (int line = 0; line < std::ssize(out); line++) {
            const int i = (line % 2 == 0 ? line : lines - 1 - line) / 2;
            const auto pair = fft::Times(work[i], twiddles[i]);
            out[line] = static_cast<float>((line % 2 == 0 ? -pair.real() : pair.imag()) *
                                           upsampling / points);
        }
        return out;
    }

private:
    static constexpr int points = lines / 2;

    // Half of each overlap lies outside the frame, and is mirrored into it.
    double folded(const samples& x, int place) const {
        const int at = overlap / 2 + place;
        if (at < overlap)
            return window[at] * x[at] - window[overlap - 1 - at] * x[overlap - 1 - at];
        if (at < lines) return x[at];
        const int falling = at - lines;
        return window[overlap - 1 - falling] * x[at] + window[falling] * x[x.size() - 1 - falling];
    }

    std::array<double, overlap> window;
    std::array<fft::Complex, points> twiddles;
    fft::Transform transform{points};
    std::vector<fft::Complex> work = std::vector<fft::Complex>(points);
};

bool isSound(std::span<const float> frame) {
    double sum = 0;
    for (const double sample : frame) sum += sample * sample;
    return sum < 1e9;  // false for NaN
}

// Returns the bands' energies, and leaves their shapes.
perBand<float> normalize(spectrum& all) {
    perBand<float> energies;
    for (int band = 0; band < bands; band++) {
        const auto own = std::span(all).subspan(eBands[band] << frameLM, widthOf(band) << frameLM);
        double sum = 1e-27;
        for (const double line : own) sum += line * line;
        const auto amplitude = static_cast<float>(std::sqrt(sum));
        energies[band] = std::log2(amplitude) - eMeans[band];
        for (float& line : own) line /= amplitude;
    }
    return energies;
}

// Each flag is written only if the decoder sees room for it.
void declineTools(int budget, rangeEnc& out) {
    const int forResolution = out.tell() + 5 <= budget ? budget - 1 : budget;
    for (int band = 0; band < bands; band++) {
        const int logp = band == 0 ? 4 : 5;
        if (out.tell() + logp <= forResolution) out.bitLogp(false, logp);
    }
    if (out.tell() + 4 <= budget) out.icdf(normalSpread, spreadICDF, 32);
    const auto left = [&] { return budget * oneBit - out.tellFrac(); };
    for (int band = 0; band < bands; band++) {
        if (left() > 6 * oneBit) out.bitLogp(false, 6);  // no boost
    }
    if (left() >= 6 * oneBit) out.icdf(trim, trimICDF, 128);
}

}  // namespace

struct Encoder::state {
    void take(std::span<const float, FrameSize> frame) {
        std::copy(in.end() - overlap, in.end(), in.begin());
        std::fill(in.begin() + overlap, in.end(), 0.0F);
        if (!isSound(frame)) return;
        // The pre-emphasis subtracts most of each sample from the next one, which is one of the
        // zeros.
        for (size_t i = 0; i < frame.size(); i++) {
            const double sample = fullScale * std::clamp(frame[i], -2.0F, 2.0F);
            in[overlap + upsampling * i] = static_cast<float>(sample);
            in[overlap + upsampling * i + 1] = static_cast<float>(-preemphasis * sample);
        }
    }

    const int packetSize;
    samples in{};
    opus::mdct mdct;
    energyEncoder energy;
    bool started = false;
    uint32_t finalRange = 0;
};

Encoder::Encoder(int bitRate)
    : own(new state{std::clamp(bitRate / 8 / framesPerSecond, minPacketSize, maxPacketSize)}) {}

Encoder::~Encoder() = default;

Result<Bytes> Encoder::Encode(std::span<const float, FrameSize> frame) {
    own->take(frame);
    auto shapes = own->mdct.forward(own->in);
    const auto energies = normalize(shapes);

    const int budget = 8 * (own->packetSize - 1);
    rangeEnc out;
    out.bitLogp(false, 15);  // not silent
    out.bitLogp(false, 1);   // no post-filter
    out.bitLogp(false, 3);   // one long block
    own->energy.coarse(energies, !own->started, budget, out);
    declineTools(budget, out);
    const auto shares = allocate(budget * oneBit - out.tellFrac() - 1, out);
    own->energy.fine(shares, out);
    encodeShapes(shapes, shares, budget * oneBit, out);
    own->energy.finalise(shares, budget, out);

    Bytes packet(own->packetSize);
    packet[0] = widebandMono20ms;
    if (!out.done(std::span(packet).subspan(1))) return ErrOverflow;
    own->started = true;
    own->finalRange = out.range();
    return packet;
}

uint32_t Encoder::FinalRange() const { return own->finalRange; }

}  // namespace tarnwel::opus
