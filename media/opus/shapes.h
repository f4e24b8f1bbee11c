#pragma once

#include <span>

#include "media/opus/allocation.h"

namespace tarnwel::opus {

inline constexpr int normalSpread = 2;

// Writes the shapes of all bands. `lines` has each band scaled to the length one, and is spoilt.
// `total` is the frame's size in eighths of a bit.
void encodeShapes(std::span<float> lines, const alloc& shares, int total, rangeEnc& out);

}  // namespace tarnwel::opus
