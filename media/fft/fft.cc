#include "media/fft/fft.h"

#include <numbers>

// Stockham's form of the Cooley-Tukey algorithm. A pass splits each of `stride` interleaved
// transforms into `radix` shorter ones, and writes them interleaved into the other buffer. When
// their length is one, the results are in their natural order, so no bits have to be reversed.

namespace tarnwel::fft {

Transform::Transform(size_t size) : twiddles(size), scratch(size) {
    const double step = -2 * std::numbers::pi / static_cast<double>(size);
    for (size_t k = 0; k < size; k++) twiddles[k] = std::polar(1.0, step * static_cast<double>(k));
}

void Transform::Forward(std::vector<Complex>& values) {
    const size_t size = twiddles.size();
    for (size_t stride = 1, radix = 2; stride < size; stride *= radix) {
        while (size / stride % radix != 0) radix++;
        pass(values, radix, stride);
        values.swap(scratch);
    }
}

void Transform::pass(const std::vector<Complex>& from, size_t radix, size_t stride) {
    const size_t part = twiddles.size() / radix;
    for (size_t first = 0; first < part; first += stride) {
        for (size_t lane = 0; lane < stride; lane++) {
            const Complex* in = &from[first + lane];
            Complex* out = &scratch[first * radix + lane];
            if (radix == 2) {
                out[0] = in[0] + in[part];
                out[stride] = Times(in[0] - in[part], twiddles[first]);
                continue;
            }
            for (size_t k = 0; k < radix; k++) {
                Complex sum = in[0];
                for (size_t n = 1; n < radix; n++) {
                    sum += Times(in[n * part], twiddles[n * k % radix * part]);
                }
                out[k * stride] = Times(sum, twiddles[first * k]);
            }
        }
    }
}

}  // namespace tarnwel::fft
