#pragma once

#include "base/bytes.h"

namespace tarnwel::picture {

// A picture of 8-bit greys, row by row from the top left: 0 is black, 255 white.
struct Grey {
    Grey(size_t width, size_t height, uint8_t fill = 255)
        : Width(width), Height(height), Pixels(width * height, fill) {}

    uint8_t& At(size_t x, size_t y) { return Pixels[y * Width + x]; }
    uint8_t At(size_t x, size_t y) const { return Pixels[y * Width + x]; }

    size_t Width;
    size_t Height;
    Bytes Pixels;
};

Bytes EncodePng(const Grey& picture);

}  // namespace tarnwel::picture
