#pragma once

#include <complex>
#include <vector>

namespace tarnwel::fft {

using Complex = std::complex<double>;

// Multiplies without the standard operator's slow checks for infinities.
inline Complex Times(Complex a, Complex b) {
    return {a.real() * b.real() - a.imag() * b.imag(), a.real() * b.imag() + a.imag() * b.real()};
}

// The discrete Fourier transform of one size. It is fast if the size has only small prime factors.
// Not thread-safe.
class Transform {
public:
    explicit Transform(size_t size);

    // X[k] = Σ x[n] e^(-2πikn/size), in place and unscaled. `values` must have that size.
    void Forward(std::vector<Complex>& values);

private:
    void pass(const std::vector<Complex>& from, size_t radix, size_t stride);

    std::vector<Complex> twiddles;  // e^(-2πik/size)
    std::vector<Complex> scratch;
};

}  // namespace tarnwel::fft
