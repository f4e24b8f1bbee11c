#pragma once

#include "media/opus/allocation.h"

namespace tarnwel::opus {

// Writes the energies of the bands in three ever finer steps (RFC 6716, section 4.3.2). It keeps
// the values that the decoder gets, because they predict the next frame. Energies are binary
// logarithms of amplitudes, less the band's mean; `budget` is the frame's size in whole bits.
class energyEncoder {
public:
    void coarse(const perBand<float>& energies, bool intra, int budget, rangeEnc& out);
    void fine(const alloc& shares, rangeEnc& out);
    void finalise(const alloc& shares, int budget, rangeEnc& out);  // uses the remaining bits

private:
    void correct(int band, float by);

    perBand<float> oldE{};
    perBand<float> error{};
};

}  // namespace tarnwel::opus
