#include <algorithm>
#include <bit>
#include <cmath>
#include <numbers>

#include "media/opus/frame.h"

// RFC 6716, section 4.3.4. A band's shape is a direction. We take the nearest vector of whole
// numbers whose magnitudes add up to K, the "pulses", and write its rank among all such vectors.
// The band's bits decide K. If the rank would not fit into 32 bits, the band is halved: an angle
// tells how its energy is divided, and the halves share the bits by that angle.

namespace tarnwel::opus {
namespace {

using std::numbers::pi;

constexpr int maxLines = widthOf(bands - 1) << frameLM;
constexpr int maxPulses = 128;
constexpr int quarterTurn = 16384;
constexpr int spreadFactor = 10;  // of normalSpread

using pulseVector = std::array<int, maxLines>;

// U(n, k) + U(n, k + 1) vectors of n numbers have k pulses. Entries that overflow are never used.
constexpr auto pvqU = [] {
    std::array<std::array<uint32_t, maxPulses + 2>, maxLines + 1> u{};
    u[0][0] = 1;
    for (size_t n = 1; n < u.size(); n++) {
        for (size_t k = 1; k < u[n].size(); k++)
            u[n][k] = u[n - 1][k] + u[n][k - 1] + u[n - 1][k - 1];
    }
    return u;
}();

void rotate(std::span<float> x, int stride, float cosine, float sine) {
    const auto turn = [&](int i) {
        const float first = x[i];
        x[i] = cosine * first - sine * x[i + stride];
        x[i + stride] = cosine * x[i + stride] + sine * first;
    };
    const auto size = static_cast<int>(x.size());
    for (int i = 0; i < size - stride; i++) turn(i);
    for (int i = size - 2 * stride - 1; i >= 0; i--) turn(i);
}

// The decoder rotates back. This spreads a few pulses over the band; otherwise they would sound
// like tones.
void expRotation(std::span<float> x, int pulses) {
    const auto size = static_cast<int>(x.size());
    if (2 * pulses >= size) return;
    const double gain = static_cast<double>(size) / (size + spreadFactor * pulses);
    const auto cosine = static_cast<float>(std::cos(pi / 4 * gain * gain));
    const auto sine = static_cast<float>(std::sin(pi / 4 * gain * gain));
    rotate(x, 1, cosine, -sine);
    if (size < 8) return;
    int stride = 1;
    while (stride * stride + stride < size) stride++;
    rotate(x, stride, sine, -cosine);
}

// Places most pulses by scaling, and each of the rest where it comes closest to the direction.
pulseVector pvqSearch(std::span<const float> x, int pulses) {
    std::array<double, maxLines> magnitude{};
    double sum = 0;
    for (size_t j = 0; j < x.size(); j++) sum += magnitude[j] = std::fabs(x[j]);
    if (!(sum > 1e-15 && sum < 64)) {
        magnitude = {1};
        sum = 1;
    }
    pulseVector y{};
    double xy = 0;
    double yy = 0;
    const double scale = pulses > std::ssize(x) / 2 ? (pulses + 0.8) / sum : 0;
    for (size_t j = 0; j < x.size(); j++) {
        y[j] = static_cast<int>(scale * magnitude[j]);
        xy += magnitude[j] * y[j];
        yy += y[j] * y[j];
        pulses -= y[j];
    }
    for (; pulses > 0; pulses--) {
        size_t best = 0;
        double bestSquare = -1;
        double bestLength = 1;
        for (size_t j = 0; j < x.size(); j++) {
            const double square = (xy + magnitude[j]) * (xy + magnitude[j]);
            const double length = yy + 1 + 2 * y[j];
            if (square * bestLength <= bestSquare * length) continue;
            best = j;
            bestSquare = square;
            bestLength = length;
        }
        xy += magnitude[best];
        yy = bestLength;
        y[best]++;
    }
    for (size_t j = 0; j < x.size(); j++) y[j] = x[j] < 0 ? -y[j] : y[j];
    return y;
}

uint32_t icwrs(std::span<const int> y) {
    uint32_t rank = y.back() < 0 ? 1 : 0;
    int pulses = std::abs(y.back());
    for (size_t n = 2; n <= y.size(); n++) {
        const int next = y[y.size() - n];
        rank += pvqU[n][pulses];
        pulses += std::abs(next);
        if (next < 0) rank += pvqU[n][pulses + 1];
    }
    return rank;
}

void algQuant(std::span<float> x, int pulses, rangeEnc& out) {
    expRotation(x, pulses);
    const auto y = pvqSearch(x, pulses);
    out.uniform(icwrs(std::span(y).first(x.size())),
                pvqU[x.size()][pulses] + pvqU[x.size()][pulses + 1]);
}

// A vector can have only certain numbers of pulses, which are counted in steps.
class pulseCosts {
public:
    pulseCosts(int band, int lm) : cache(&cacheBits[cacheIndex[lm + 1][band]]) {}

    static int pulsesOf(int step) { return step < 8 ? step : (8 + step % 8) << (step / 8 - 1); }
    int maxStep() const { return cache[0]; }
    int costOf(int step) const { return step == 0 ? 0 : cache[step] + 1; }

    int stepNearest(int bits) const {
        int above = 0;
        while (above < maxStep() && costOf(above) < bits) above++;
        const int below = std::max(above - 1, 0);
        return bits - costOf(below) <= costOf(above) - bits ? below : above;
    }

private:
    const uint8_t* const cache;
};

// Fixed-point functions; the decoder must compute the same.
int times15(int a, int b) { return (16384 + a * b) >> 15; }

int bitexactCos(int angle) {
    const int square = (4096 + angle * angle) >> 13;
    return 32768 - square + times15(square, -7651 + times15(square, 8277 + times15(-626, square)));
}

int bitexactLog2(int value) {  // in 2048ths, without a constant
    const auto width = static_cast<int>(std::bit_width(static_cast<unsigned>(value)));
    const int mantissa = value << (15 - width);
    return width * 2048 + times15(mantissa, times15(mantissa, -2597) + 7932);
}

// How many more bits the second half needs than the first.
int bitsApart(int angle, int lines) {
    if (angle == 0) return -16384;
    if (angle == quarterTurn) return 16384;
    const int log2tan =
        bitexactLog2(bitexactCos(quarterTurn - angle)) - bitexactLog2(bitexactCos(angle));
    return times15((lines - 1) << 7, log2tan);
}

// The number of steps for the angle between two halves of so many lines.
int computeQn(int lines, int bits, int logLines) {
    const int degrees = 2 * lines - 1;
    const int resolution = std::min({(bits + degrees * ((logLines >> 1) - 4)) / degrees,
                                     bits - logLines - 4 * oneBit, 8 * oneBit});
    if (resolution < oneBit / 2) return 1;
    return ((exp2Table8[resolution % 8] >> (14 - resolution / 8)) + 1) / 2 * 2;
}

double lengthOf(std::span<const float> x) {
    double sum = 1e-15;
    for (const double line : x) sum += line * line;
    return std::sqrt(sum);
}

// An even division is the most likely. The probability falls in a straight line to both sides.
int encodeAngle(std::span<const float> first, std::span<const float> second, int steps,
                rangeEnc& out) {
    if (steps == 1) return 0;
    const auto exact = static_cast<int>(
        std::lround(2 * quarterTurn / pi * std::atan2(lengthOf(second), lengthOf(first))));
    const int step = (exact * steps + quarterTurn / 2) / quarterTurn;
    const int total = (steps / 2 + 1) * (steps / 2 + 1);
    const int share = std::min(step, steps - step) + 1;
    const int low = step <= steps / 2 ? step * share / 2 : total - share * (share + 1) / 2;
    out.encode(low, low + share, total);
    return step * quarterTurn / steps;
}

struct bandQuant {
    void partition(std::span<float> x, int bits, int lm) {
        const pulseCosts costs(band, lm);
        if (lm >= 0 && bits > costs.costOf(costs.maxStep()) + 11 && x.size() > 2) {
            return split(x, bits, lm - 1);
        }
        int step = costs.stepNearest(bits);
        while (step > 0 && costs.costOf(step) > remaining) step--;
        remaining -= costs.costOf(step);
        if (step > 0) algQuant(x, pulseCosts::pulsesOf(step), out);
    }

    void split(std::span<float> x, int bits, int lm) {
        const auto lines = static_cast<int>(x.size() / 2);
        auto first = x.first(lines);
        auto second = x.last(lines);
        const int before = out.tellFrac();
        const int angle =
            encodeAngle(first, second, computeQn(lines, bits, logN[band] + lm * oneBit), out);
        bits -= out.tellFrac() - before;
        remaining -= out.tellFrac() - before;

        int firstBits = std::max(0, std::min(bits, (bits - bitsApart(angle, lines)) / 2));
        int secondBits = bits - firstBits;
        if (firstBits < secondBits) {
            std::swap(first, second);
            std::swap(firstBits, secondBits);
        }
        // The half with more bits goes first, and passes on the bits that it didn't use, unless the
        // other is empty.
        const int had = remaining;
        partition(first, firstBits, lm);
        const int unused = firstBits - (had - remaining);
        if (angle != 0 && angle != quarterTurn) secondBits += std::max(0, unused - 3 * oneBit);
        partition(second, secondBits, lm);
    }

    rangeEnc& out;
    const int band;
    int remaining;  // bits left in the frame
};

}  // namespace

void encodeShapes(std::span<float> lines, const alloc& shares, int total, rangeEnc& out) {
    // The bits that earlier bands left; the next three bands share them.
    int balance = shares.balance;
    for (int band = 0; band < shares.coded; band++) {
        const int before = out.tellFrac();
        const int wanted = shares.pulses[band] + balance / std::min(3, shares.coded - band);
        const int bits = std::max(0, std::min({wanted, total - before, 16383}));
        bandQuant{out, band, total - before - 1}.partition(
            lines.subspan(eBands[band] << frameLM, widthOf(band) << frameLM), bits, frameLM);
        balance += shares.pulses[band] - (out.tellFrac() - before);
    }
}

}  // namespace tarnwel::opus
