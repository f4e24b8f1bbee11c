#pragma once

#include <cstdint>
#include <span>

#include "base/bytes.h"
#include "media/opus/tables.h"

// The parts that write a frame: the range encoder, and on it the bands.
namespace tarnwel::opus {

// Writes one frame (RFC 6716, section 5.1). Each symbol narrows an interval by its probability, and
// the frame begins with a number inside the final interval. Raw bits fill the frame from its end.
class rangeEnc {
public:
    // Writes the symbol with the range [low, high) of `total`.
    void encode(uint32_t low, uint32_t high, uint32_t total);
    void bitLogp(bool bit, int logp);  // a one has the probability 1 / 2^logp
    void icdf(int symbol, std::span<const uint8_t> left, uint32_t total);
    void uniform(uint32_t value, uint32_t count);
    void bits(uint32_t value, int count);
    // `zero` of 32768 is the probability of 0; `decay` of 16384 is the step to each next magnitude.
    // Returns the value that it could code.
    int laplace(int value, uint32_t zero, uint32_t decay);

    // The used size, rounded up: in whole bits, and in eighths.
    int tell() const;
    int tellFrac() const;
    uint32_t range() const { return rng; }

    // Writes the frame, which must be all zeros. False when it is too small.
    bool done(std::span<uint8_t> frame);

private:
    void shiftOut();

    Bytes front;
    Bytes back;  // from the last octet of the frame to the first
    int rawBits = 0;
    uint32_t val = 0;  // the start of the interval, below the octets of `front`
    uint32_t rng = 1U << 31;
};

inline constexpr int trim = 5;  // a balanced tilt between low and high bands

// How the bands share a frame's bits.
struct alloc {
    perBand<int> pulses{};  // for the shapes, in eighths
    perBand<int> ebits{};   // whole bits of fine energy
    perBand<bool> late{};   // gets a leftover bit only after the others
    int coded = bands;      // those above have no shape
    int balance = 0;        // eighths that no band could use
};

// Shares `total` eighths. The decoder computes the same shares by itself, so only the end of the
// coded bands is written.
alloc allocate(int total, rangeEnc& out);

inline constexpr int normalSpread = 2;

// Writes the shapes of all bands. Each band of `lines` is scaled to length one; the call overwrites
// `lines`. `total` is the frame's size in eighths of a bit.
void encodeShapes(std::span<float> lines, const alloc& shares, int total, rangeEnc& out);

}  // namespace tarnwel::opus
