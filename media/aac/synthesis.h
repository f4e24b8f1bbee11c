#pragma once

#include <array>
#include <span>
#include <vector>

#include "media/aac/block.h"
#include "media/fft/fft.h"

namespace tarnwel::aac {

// The inverse modified discrete cosine transform, from lines to twice as many samples.
class imdct {
public:
    explicit imdct(int lines);
    void run(const double* lines, double* samples);

private:
    const int size;
    fft::Transform transform;
    std::vector<fft::Complex> twiddles;
    std::vector<fft::Complex> work;
};

// Turns the blocks of one stream into samples.
class synthesis {
public:
    void synth(const ics& channel, int sfi, std::vector<float>& samples);  // appends 1024
    void reset();  // the next block follows silence

private:
    void dequant(const ics& channel);
    void noise(std::span<double> lines, int energy);
    void applyTNS(const ics& channel, int sfi);
    void filterLong(const ics& channel);
    void filterShort(const ics& channel);

    imdct longTransform{longLines};
    imdct shortTransform{shortLines};
    std::array<double, longLines> spec{};
    std::array<double, 2 * size_t{longLines}> buf{};

    // State between blocks.
    std::array<double, longLines> overlap{};
    int prevShape = 0;
    uint32_t seed = 1;
};

}  // namespace tarnwel::aac
