#pragma once

#include "media/opus/range_encoder.h"
#include "media/opus/tables.h"

namespace tarnwel::opus {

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

}  // namespace tarnwel::opus
