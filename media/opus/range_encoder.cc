/*
 * Keeps an interval as its start `val` and its size `rng`, and narrows it for each symbol. Once
 * `rng` falls to 2^23 or less, octets move to `front`, where a later carry can still change them;
 * raw bits collect in `back`. `done` comes last: it picks a short number in the interval and joins
 * both parts in the frame.
 */
#include <algorithm>
#include <bit>
#include <cstdlib>

#include "media/opus/frame.h"

namespace tarnwel::opus {
namespace {

constexpr int codeBits = 31;  // of `val`; the one above them is a carry
constexpr uint32_t codeMask = (1U << codeBits) - 1;
constexpr int octetShift = codeBits - 8;

constexpr uint32_t laplaceTotal = 32768;
constexpr uint32_t laplaceReserved = 2 * 16;  // so that sixteen magnitudes can always be coded

int bitsOf(uint32_t value) { return static_cast<int>(std::bit_width(value)); }

}  // namespace

void rangeEnc::encode(uint32_t low, uint32_t high, uint32_t total) {
    // With `rng` 10 and `total` 3, the unit is 3 and the symbols get [0, 4), [4, 7) and [7, 10).
    // `low` must be below `high`, because the loop below needs a range above zero to end.
    const uint32_t unit = rng / total;  // the first symbol gets the remainder
    if (low > 0) {
        val += rng - unit * (total - low);
        rng = unit * (high - low);
    } else {
        rng -= unit * (total - high);
    }
    for (; rng <= 1U << octetShift; rng <<= 8) shiftOut();
}

void rangeEnc::shiftOut() {
    if (val > codeMask) {
        // The carry runs back through octets of 255: 12, 255 becomes 13, 0.
        for (auto octet = front.rbegin(); octet != front.rend() && ++*octet == 0;) ++octet;
    }
    front.push_back(static_cast<uint8_t>(val >> octetShift));
    val = val << 8 & codeMask;
}

void rangeEnc::bitLogp(bool bit, int logp) {
    const uint32_t total = 1U << logp;
    encode(bit ? total - 1 : 0, bit ? total : total - 1, total);
}

void rangeEnc::icdf(int symbol, std::span<const uint8_t> left, uint32_t total) {
    encode(symbol > 0 ? total - left[symbol - 1] : 0, total - left[symbol], total);
}

void rangeEnc::uniform(uint32_t value, uint32_t count) {
    // Only the top 8 bits are range-coded. For 701 of 1000, `raw` is 2: 175 of 250 is coded, then
    // the raw bits 01.
    const int raw = std::max(bitsOf(count - 1) - 8, 0);
    encode(value >> raw, (value >> raw) + 1, ((count - 1) >> raw) + 1);
    bits(value, raw);
}

void rangeEnc::bits(uint32_t value, int count) {
    for (int i = 0; i < count; i++, rawBits++) {
        if (rawBits % 8 == 0) back.push_back(0);
        back.back() |= (value >> i & 1) << rawBits % 8;
    }
}

// The symbols are ordered 0, -1, 1, -2, 2 …, and each gets at least one of the total.
int rangeEnc::laplace(int value, uint32_t zero, uint32_t decay) {
    if (value == 0) {
        encode(0, zero, laplaceTotal);
        return 0;
    }
    const bool positive = value > 0;
    uint32_t low = zero;
    uint32_t share = (laplaceTotal - laplaceReserved - zero) * (16384 - decay) >> 15;
    int magnitude = 1;
    for (; magnitude < std::abs(value); magnitude++) {
        // Once `share` is 0, each symbol has a width of 1, and the loop stops before the wanted
        // one would pass the total. The caller must therefore go on with the returned value.
        const uint32_t next = low + 2 * (share + 1);
        if (share == 0 && next + (positive ? 1 : 0) >= laplaceTotal) break;
        low = next;
        share = 2 * share * decay >> 15;
    }
    if (positive) low += share + 1;
    encode(low, low + share + 1, laplaceTotal);
    return positive ? magnitude : -magnitude;
}

int rangeEnc::tell() const {
    // Starts at 1. An octet that moves to `front` adds 8 and makes `rng` 8 bits longer, so the sum
    // doesn't change.
    return 8 * static_cast<int>(front.size()) + rawBits + codeBits + 2 - bitsOf(rng);
}

int rangeEnc::tellFrac() const {
    // Three more binary places of the range's logarithm, by squaring.
    int places = 0;
    uint32_t mantissa = rng >> (bitsOf(rng) - 16);
    for (int i = 0; i < 3; i++) {
        mantissa = mantissa * mantissa >> 15;
        const uint32_t doubled = mantissa >> 16;
        places = places << 1 | static_cast<int>(doubled);
        mantissa >>= doubled;
    }
    return 8 * tell() - places;
}

bool rangeEnc::done(std::span<uint8_t> frame) {
    // The fewest bits that lie in the interval, whatever comes after them.
    int needed = codeBits + 1 - bitsOf(rng);
    const auto free = [&] { return codeMask >> needed; };
    // If rounding up would leave the interval, one more bit is kept; `free` follows `needed`.
    if (((val + free()) | free()) >= val + rng) needed++;
    val = (val + free()) & ~free();
    const size_t used = 8 * front.size() + needed + rawBits;
    for (; needed > 0; needed -= 8) shiftOut();
    if (used > 8 * frame.size()) return false;

    std::ranges::copy(front, frame.begin());
    // Both parts may share an octet, hence the |=: 13 coded bits and 3 raw bits fill just two
    // octets.
    for (size_t i = 0; i < back.size(); i++) frame[frame.size() - 1 - i] |= back[i];
    return true;
}

}  // namespace tarnwel::opus
