#pragma once

#include <span>

#include "media/opus/allocation.h"

namespace tarnwel::opus {

inline constexpr int normalSpread = 2;

// Writes the shapes of all bands. Each band of `lines` is scaled to length one; the call overwrites
// `lines`. `total` is the frame's size in eighths of a bit.
void encodeShapes(std::span<float> lines, const alloc& shares, int total, rangeEnc& out);

}  // namespace tarnwel::opus
