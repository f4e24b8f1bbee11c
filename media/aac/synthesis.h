#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "base/result.h"
#include "media/aac/tables.h"
#include "media/fft/fft.h"

namespace tarnwel::aac {

enum class windowSequence : uint8_t { onlyLong, longStart, eightShort, longStop };

// Special books, in place of one of the spectral books 1 to 11.
inline constexpr int zeroBook = 0;
inline constexpr int noiseBook = 13;

inline constexpr int maxTNSOrder = 12;

struct tnsFilter {
    int length = 0;  // in bands, below the filter before it
    int order = 0;
    bool down = false;
    std::array<double, maxTNSOrder + 1> lpc{};
};

// An individual channel stream: the content of one block for the one channel.
struct ics {
    struct band {
        int book = zeroBook;
        int sf = 0;  // the scale factor, or the noise's energy
    };
    // Consecutive windows with the same books and scale factors.
    struct windowGroup {
        int windows = 0;
        std::array<band, 64> bands{};
    };

    bool isShort() const { return seq == windowSequence::eightShort; }
    int bandCount() const { return static_cast<int>(swb.size()) - 1; }

    // Calls `each` with a band and the begin and end of its lines, for each window of the band, in
    // the order of the bit stream. Stops and returns false when `each` returns false.
    template <class Each>
    bool forEachBand(Each each) const {
        int firstWindow = 0;
        for (const auto& one : std::span(group).first(groups)) {
            for (int b = 0; b < maxSfb; b++) {
                for (int w = firstWindow; w < firstWindow + one.windows; w++) {
                    const int base = w * shortLines;
                    if (!each(one.bands[b], base + swb[b], base + swb[b + 1])) return false;
                }
            }
            firstWindow += one.windows;
        }
        return true;
    }

    windowSequence seq{};
    int shape = 0;             // of the window's falling half
    int maxSfb = 0;            // bands above are empty
    std::span<const int> swb;  // where the bands begin in a window
    size_t groups = 0;
    std::array<windowGroup, shortWindows> group{};
    std::array<std::array<tnsFilter, 3>, shortWindows> tns{};  // by window
    std::array<int, longLines> q{};                            // the quantised lines
};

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
