#include <algorithm>
#include <numeric>

#include "media/opus/frame.h"

// RFC 6716, section 4.3.3, for one channel and without boosts. A table gives each band's bits at
// eleven qualities. We find the two qualities around the budget, and then the point between them,
// in 64ths. Top bands that would get too little for a shape are skipped, the remaining bits are
// spread evenly, and each band's bits are divided between its energy and its shape.
//
// Every rounding here is part of the format: if a decoder got another number, it would read noise.

namespace tarnwel::opus {
namespace {

constexpr int qualities = std::size(bandAllocation);
constexpr int interpolationBits = 6;
constexpr int fineOffset = 21;

constexpr int linesOf(int band) { return widthOf(band) << frameLM; }
constexpr int capOf(int band) { return (cacheCaps[band] + 64) * linesOf(band) >> 2; }
// With fewer bits than this, a shape isn't worth them.
constexpr int thresholdOf(int band) { return std::max(oneBit, 3 * linesOf(band) * oneBit >> 4); }

// At one quality beyond the table's, every band has all the bits that it can use.
perBand<int> atQuality(int quality) {
    perBand<int> bits{};
    for (int b = 0; b < bands; b++) {
        bits[b] = quality == qualities ? capOf(b) : linesOf(b) * bandAllocation[quality][b] >> 2;
        const int tilt = linesOf(b) * oneBit * (trim - 5 - frameLM) * (bands - b - 1) >> 6;
        if (bits[b] > 0) bits[b] = std::max(0, bits[b] + tilt);
    }
    return bits;
}

// The bits that the bands would really get. Bands above the highest one with a shape keep at most a
// bit of energy.
perBand<int> granted(perBand<int> bits) {
    bool shaped = false;
    for (int b = bands - 1; b >= 0; b--) {
        shaped = shaped || bits[b] >= thresholdOf(b);
        bits[b] = shaped ? std::min(bits[b], capOf(b)) : bits[b] >= oneBit ? oneBit : 0;
    }
    return bits;
}

int sumOf(const perBand<int>& bits) { return std::accumulate(bits.begin(), bits.end(), 0); }

perBand<int> bestWithin(int total) {
    int low = 1;
    for (int high = qualities - 1; low <= high;) {
        const int middle = (low + high) / 2;
        if (sumOf(granted(atQuality(middle))) > total) {
            high = middle - 1;
        } else {
            low = middle + 1;
        }
    }
    const auto below = atQuality(low - 1);
    const auto above = atQuality(low);
    const auto between = [&](int point) {
        auto bits = below;
        for (int b = 0; b < bands; b++) {
            bits[b] += point * std::max(0, above[b] - below[b]) >> interpolationBits;
        }
        return granted(bits);
    };
    int point = 0;
    for (int step = 1 << (interpolationBits - 1); step > 0; step /= 2) {
        if (sumOf(between(point + step)) <= total) point += step;
    }
    return between(point);
}

// A band's part of `left`. The coded bands share it by their widths; the lowest get the remainder.
int shareOf(int band, int left, int coded) {
    const int remainder = left % eBands[coded] - eBands[band];
    return left / eBands[coded] * widthOf(band) + std::clamp(remainder, 0, widthOf(band));
}

// Returns the number of coded bands. It never skips a band that could have a shape.
int skipBands(perBand<int>& bits, int total, rangeEnc& out) {
    for (int b = bands - 1; b > 0; b--) {
        const int possible = bits[b] + shareOf(b, total - sumOf(bits), b + 1);
        if (possible >= std::max(thresholdOf(b), 2 * oneBit)) {
            out.bitLogp(true, 1);
            return b + 1;
        }
        bits[b] = possible >= oneBit ? oneBit : 0;
    }
    return 1;
}

// Divides a band's bits between energy and shape. `balance` passes unused bits on to the next band.
void divide(int band, int offered, alloc& to) {
    const int bits = std::min(offered + to.balance, capOf(band));
    const int excess = offered + to.balance - bits;
    const int lines = linesOf(band);
    const int linesLogN = lines * (logN[band] + frameLM * oneBit);

    int offset = (linesLogN >> 1) - lines * fineOffset;
    if (bits + offset < 2 * oneBit * lines) {
        offset += linesLogN >> 2;
    } else if (bits + offset < 3 * oneBit * lines) {
        offset += linesLogN >> 3;
    }
    const int rounded = std::max(0, bits + offset + lines * oneBit / 2) / lines / oneBit;
    const int fine = std::min({rounded, bits / oneBit, maxFineBits});
    const int extra = std::min(excess / oneBit, maxFineBits - fine);

    to.pulses[band] = bits - fine * oneBit;
    to.ebits[band] = fine + extra;
    to.late[band] =
        excess > 0 ? extra * oneBit >= excess - to.balance : fine * lines * oneBit >= bits + offset;
    to.balance = excess - extra * oneBit;
}

}  // namespace

alloc allocate(int total, rangeEnc& out) {
    total = std::max(total, 0);
    const int reserved = total >= oneBit ? oneBit : 0;  // for the end of the skipping
    auto bits = bestWithin(total - reserved);

    alloc result{.coded = skipBands(bits, total - reserved, out)};
    const int left = total - (result.coded > 1 ? reserved : 0) - sumOf(bits);
    for (int b = 0; b < result.coded; b++)
        divide(b, bits[b] + shareOf(b, left, result.coded), result);
    for (int b = result.coded; b < bands; b++) {
        result.ebits[b] = bits[b] / oneBit;
        result.late[b] = result.ebits[b] == 0;
    }
    return result;
}

}  // namespace tarnwel::opus
