/*
 * Builds the constant tables for AAC decoding when `tables::get` is first called: Huffman books
 * and band offsets are parsed from embedded text, while powers, gains and windows are computed. A
 * codebook keeps only its values, in code order, and the count of codewords for each length; from
 * these `decode` finds the row of a codeword bit by bit.
 */
#include "media/aac/tables.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>

#include "base/text.h"

namespace tarnwel::aac {
namespace {

using std::numbers::pi;

constexpr int spectralBooks = 11;
constexpr int maxQuantized = 8191 + 4 * 15;  // the largest escape with four pulses added
constexpr int scaleFactorCount = 256;
// This factor has gain 1, and every 4 above it double the gain: 104 gives 2.
constexpr int unityScaleFactor = 100;

std::vector<numbers> rowsOf(const std::string& name) {
    const auto file = std::ranges::find(tableFiles(), name + ".txt", &EmbeddedFile::Name);
    std::vector<numbers> rows;
    for (const auto line : Split(Trim(file->Content), '\n')) {
        auto& row = rows.emplace_back();
        for (const auto word : Words(line)) row.push_back(std::stoi(std::string(word)));
    }
    return rows;
}

template <class Function>
std::vector<double> tabulate(int count, Function valueAt) {
    std::vector<double> values(count);
    for (int i = 0; i < count; i++) values[i] = valueAt(i);
    return values;
}

std::vector<double> sineWindow(int half) {
    return tabulate(half, [&](int i) { return std::sin(pi / (2 * half) * (i + 0.5)); });
}

// Each value is the root of a running sum over a symmetric kernel of half + 1 points, divided by
// the total. By that symmetry the squares of values i and half - 1 - i add up to 1, as overlapping
// blocks need.
std::vector<double> kbdWindow(int half, double alpha) {
    auto sums = tabulate(half + 1, [&](int i) {
        const double offCentre = 2.0 * i / half - 1;
        return std::cyl_bessel_i(0.0, pi * alpha * std::sqrt(1 - offCentre * offCentre));
    });
    std::partial_sum(sums.begin(), sums.end(), sums.begin());
    return tabulate(half, [&](int i) { return std::sqrt(sums[i] / sums.back()); });
}

std::vector<codebook> readSpectralBooks() {
    std::vector<codebook> books;
    for (int book = 1; book <= spectralBooks; book++) {
        books.emplace_back(rowsOf(Format("codebook-{}", book)));
    }
    return books;
}

}  // namespace

// A row holds the codeword's length, a column skipped here, and then the values. Rows must be
// sorted by length and then by codeword, since the last one gives the greatest length and `decode`
// uses the row's index.
codebook::codebook(const std::vector<numbers>& rows)
    : dim(rows.front().size() - 2), countOfLength(rows.back().front() + 1) {
    for (const auto& row : rows) {
        countOfLength[row.front()]++;
        values.insert(values.end(), row.begin() + 2, row.end());
    }
    isSigned = std::ranges::min(values) < 0;
}

std::span<const int> codebook::decode(bitReader& bits) const {
    size_t row = 0;
    int place = 0;  // index among the codewords of this length and the prefixes of longer ones
    for (size_t length = 1;; length++) {
        place = 2 * place + (bits.flag() ? 1 : 0);
        // With the codewords 0, 10 and 11, the bits 11 first give place 1, not below the count of
        // 1, so place becomes 0 and row 1. The second bit makes place 1, below the count of 2: row
        // 1 + 1 is the result.
        const int count = countOfLength[length];
        if (place < count) return std::span(values).subspan((row + place) * dim, dim);
        place -= count;
        row += count;
    }
}

const tables& tables::get() {
    static const tables made{
        .spectral = readSpectralBooks(),
        .scaleFactors = codebook(rowsOf("codebook-scalefactor")),
        .longOffsets = rowsOf("swb-offsets-long"),
        .shortOffsets = rowsOf("swb-offsets-short"),
        .magnitudes = tabulate(maxQuantized + 1, [](int q) { return q * std::cbrt(q); }),
        .gains = tabulate(scaleFactorCount,
                          [](int factor) { return std::exp2((factor - unityScaleFactor) / 4.0); }),
        .longWindow = {sineWindow(longLines), kbdWindow(longLines, 4)},
        .shortWindow = {sineWindow(shortLines), kbdWindow(shortLines, 6)},
    };
    return made;
}

}  // namespace tarnwel::aac
