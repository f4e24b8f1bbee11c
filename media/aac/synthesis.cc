#include "media/aac/synthesis.h"

#include <algorithm>
#include <cmath>
#include <numbers>

// A block holds 1024 frequency lines, or eight times 128 where the sound changes quickly. Their
// transform gives 2048 samples, but each half is mixed with its own mirror image. We apply the
// window and add the halves of the blocks before and after; then the mirror images cancel (ISO/IEC
// 14496-3, section 4.6.11). The windows "long start" and "long stop" lead from long blocks to short
// ones and back.

namespace tarnwel::aac {
namespace {

constexpr int firstShort = (longLines - shortLines) / 2;  // offset of the short windows in a half
constexpr int maxNoiseEnergy = 300;
constexpr double fullScale = 32768;

void rise(double* samples, const std::vector<double>& window) {
    for (const double weight : window) *samples++ *= weight;
}

void fall(double* samples, const std::vector<double>& window) {
    for (auto weight = window.rbegin(); weight != window.rend(); ++weight) *samples++ *= *weight;
}

// Undoes a prediction from line to line that has shaped the noise in time.
void runFilter(const tnsFilter& filter, std::span<double> lines) {
    const auto at = [&](size_t n) -> double& {
        return lines[filter.down ? lines.size() - 1 - n : n];
    };
    for (size_t n = 0; n < lines.size(); n++) {
        const size_t order = std::min<size_t>(filter.order, n);
        for (size_t back = 1; back <= order; back++) at(n) -= filter.lpc[back] * at(n - back);
    }
}

}  // namespace

imdct::imdct(int lines) : size(lines), transform(lines / 2), work(lines / 2) {
    for (int j = 0; j < lines / 2; j++) {
        twiddles.push_back(std::polar(1.0, -std::numbers::pi * (j + 0.125) / lines));
    }
}

// A cosine transform of type IV. It uses an FFT of half its size, and then its symmetries.
void imdct::run(const double* lines, double* samples) {
    const int half = size / 2;
    for (int j = 0; j < half; j++) {
        const int even = 2 * j;
        work[j] = fft::Times({lines[even], lines[size - 1 - even]}, twiddles[j]);
    }
    transform.Forward(work);
    const auto unfold = [&](int place, double value) {
        samples[3 * half - 1 - place] = -value;
        if (place >= half) {
            samples[place - half] = value;
        } else {
            samples[place + 3 * half] = -value;
        }
    };
    for (int j = 0; j < half; j++) {
        const auto pair = fft::Times(work[j], twiddles[j]) / static_cast<double>(size);
        unfold(2 * j, pair.real());
        unfold(size - 1 - 2 * j, -pair.imag());
    }
}

void synthesis::reset() {
    overlap = {};
    prevShape = 0;
}

void synthesis::synth(const ics& channel, int sfi, std::vector<float>& samples) {
    dequant(channel);
    applyTNS(channel, sfi);
    if (channel.isShort()) {
        filterShort(channel);
    } else {
        filterLong(channel);
    }
    for (int i = 0; i < longLines; i++) {
        samples.push_back(static_cast<float>((buf[i] + overlap[i]) / fullScale));
        overlap[i] = buf[longLines + i];
    }
    prevShape = channel.shape;
}

void synthesis::dequant(const ics& channel) {
    const auto& table = tables::get();
    spec = {};
    channel.forEachBand([&](const ics::band& band, int begin, int end) {
        if (band.book == noiseBook) {
            noise(std::span(spec).first(end).subspan(begin), band.sf);
        } else if (band.book != zeroBook) {
            for (int line = begin; line < end; line++) {
                const int q = channel.q[line];
                spec[line] = std::copysign(table.magnitudes[std::abs(q)] * table.gains[band.sf], q);
            }
        }
        return true;
    });
}

void synthesis::noise(std::span<double> lines, int energy) {
    double sum = 0;
    for (double& line : lines) {
        seed = seed * 1664525 + 1013904223;
        line = static_cast<int32_t>(seed);
        sum += line * line;
    }
    const double amplitude = std::exp2(std::clamp(energy, -maxNoiseEnergy, maxNoiseEnergy) / 4.0);
    for (double& line : lines) line *= amplitude / std::sqrt(sum);  // four draws are never all zero
}

void synthesis::applyTNS(const ics& channel, int sfi) {
    const int limit =
        std::min(channel.maxSfb, (channel.isShort() ? maxShortTNSBands : maxLongTNSBands)[sfi]);
    const auto lineOf = [&](int band) { return channel.swb[std::min(band, limit)]; };
    for (size_t window = 0; window < channel.tns.size(); window++) {
        const auto lines = std::span(spec).subspan(window * shortLines);
        int top = channel.bandCount();
        for (const auto& filter : channel.tns[window]) {
            const int bottom = std::max(top - filter.length, 0);
            if (filter.order > 0)
                runFilter(filter, lines.first(lineOf(top)).subspan(lineOf(bottom)));
            top = bottom;
        }
    }
}

void synthesis::filterLong(const ics& channel) {
    const auto& table = tables::get();
    double* const first = buf.data();
    double* const second = first + longLines;
    longTransform.run(spec.data(), first);
    if (channel.seq == windowSequence::longStop) {
        std::fill_n(first, firstShort, 0.0);
        rise(first + firstShort, table.shortWindow[prevShape]);
    } else {
        rise(first, table.longWindow[prevShape]);
    }
    if (channel.seq == windowSequence::longStart) {
        fall(second + firstShort, table.shortWindow[channel.shape]);
        std::fill_n(second + firstShort + shortLines, firstShort, 0.0);
    } else {
        fall(second, table.longWindow[channel.shape]);
    }
}

void synthesis::filterShort(const ics& channel) {
    const auto& windows = tables::get().shortWindow;
    buf = {};
    for (size_t start = 0; start < spec.size(); start += shortLines) {
        std::array<double, 2 * size_t{shortLines}> one;
        shortTransform.run(&spec[start], one.data());
        rise(one.data(), windows[start == 0 ? prevShape : channel.shape]);
        fall(one.data() + shortLines, windows[channel.shape]);
        for (size_t i = 0; i < one.size(); i++) buf[firstShort + start + i] += one[i];
    }
}

}  // namespace tarnwel::aac
