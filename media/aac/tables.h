#pragma once

#include <array>
#include <span>
#include <vector>

#include "base/embedded.h"
#include "media/aac/bit_reader.h"

namespace tarnwel::aac {

inline constexpr int longLines = 1024;
inline constexpr int shortLines = 128;
inline constexpr int shortWindows = longLines / shortLines;

// Indexed by the sampling frequency index.
inline constexpr std::array sampleRates = {96000, 88200, 64000, 48000, 44100, 32000,
                                           24000, 22050, 16000, 12000, 11025, 8000};
inline constexpr std::array maxLongTNSBands = {31, 31, 34, 40, 42, 51, 46, 46, 42, 42, 42, 39};
inline constexpr std::array maxShortTNSBands = {9, 9, 10, 14, 14, 14, 14, 14, 14, 14, 14, 14};

using numbers = std::vector<int>;

// A canonical Huffman code: the codewords of one length are consecutive numbers, so decoding needs
// only their count for each length.
class codebook {
public:
    explicit codebook(const std::vector<numbers>& rows);  // in the form of tables/README.md

    // Returns the values of the next codeword. Every book is complete, so there always is one.
    std::span<const int> decode(bitReader& bits) const;
    // Otherwise a sign bit for each value follows the codeword.
    bool hasSigns() const { return isSigned; }

private:
    const size_t dim;
    numbers values;
    numbers countOfLength;
    bool isSigned = false;
};

// Made when first used, and never changed.
struct tables {
    static const tables& get();

    std::vector<codebook> spectral;  // book 1 first
    codebook scaleFactors;
    std::vector<numbers> longOffsets;  // where the bands begin, by the sampling frequency index
    std::vector<numbers> shortOffsets;
    std::vector<double> magnitudes;  // q^(4/3)
    std::vector<double> gains;       // by scale factor
    // The rising halves of the windows, by shape: sine, and Kaiser-Bessel derived.
    std::array<std::vector<double>, 2> longWindow;
    std::array<std::vector<double>, 2> shortWindow;
};

std::span<const EmbeddedFile> tableFiles();

}  // namespace tarnwel::aac
