#pragma once

#include "media/opus/range_encoder.h"
#include "media/opus/tables.h"

namespace tarnwel::opus {

inline constexpr int trim = 5;  // tilts the bits towards neither low nor high bands

// How a frame's bits are shared among its bands.
struct alloc {
    perBand<int> pulses{};  // for the shapes, in eighths
    perBand<int> ebits{};   // whole bits of fine energy
    perBand<bool> late{};   // gets a bit that is left over only after the others
    int coded = bands;      // those above have no shape
    int balance = 0;        // eighths that no band could take
};

// Shares `total` eighths. The decoder works the same out by itself; all that is written is where
// the coded bands end.
alloc allocate(int total, rangeEnc& out);

}  // namespace tarnwel::opus
