#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "base/bytes.h"
#include "base/embedded.h"

namespace tarnwel::aac {

// Reads bits, the most significant first. Past the end it gives zeros, and overrun() becomes true.
class bitReader {
public:
    explicit bitReader(ByteView octets) : octets(octets) {}

    bool flag() {
        const size_t at = position++;
        return at / 8 < octets.size() && (octets[at / 8] >> (7 - at % 8) & 1) != 0;
    }

    int u(int count) {  // up to 31 bits
        int value = 0;
        for (; count > 0; count--) value = value << 1 | (flag() ? 1 : 0);
        return value;
    }

    void skip(int count) { position += static_cast<size_t>(count); }
    void align() { position = (position + 7) / 8 * 8; }
    bool overrun() const { return position > octets.size() * 8; }

private:
    const ByteView octets;
    size_t position = 0;
};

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
