/*
 * Turns band energies into range-coded steps and tracks the values that the decoder will hold.
 * `coarse` must run first: it writes whole steps against a prediction and leaves the rest in
 * `error`, which `fine` and then `finalise` reduce, both with the same shares. `oldE` carries the
 * result into the next frame's prediction.
 */
#include "media/opus/energy.h"

#include <algorithm>
#include <cmath>

namespace tarnwel::opus {
namespace {

constexpr float minPredicted = -9;
constexpr float minEnergy = -28;
constexpr float maxDecay = 16;

// Writes as much of a step as the remaining bits allow, and returns that part.
int encodeStep(int step, const energyModel& model, int band, int left, rangeEnc& out) {
    // With 40 bits left at band 10, this is 40 - 3 * 7 = 19, so a rise is held to 1 but a fall is
    // still free.
    const int spare = left - 3 * (bands - band);  // beyond a minimum for each band to come
    if (band > 0 && spare < 24) step = std::min(step, 1);
    if (band > 0 && spare < 16) step = std::max(step, -1);
    if (left >= 15) return out.laplace(step, model.zero[band] << 7, model.decay[band] << 6);
    // Nothing is written; -1 is the step that the decoder assumes when no bit is left.
    if (left < 1) return -1;
    step = std::clamp(step, -1, left >= 2 ? 1 : 0);
    if (left >= 2) {
        out.icdf(step < 0 ? 1 : 2 * step, smallEnergyICDF, 4);
    } else {
        out.bitLogp(step < 0, 1);
    }
    return step;
}

}  // namespace

void energyEncoder::coarse(const perBand<float>& energies, bool intra, int budget, rangeEnc& out) {
    out.bitLogp(intra, 3);
    const auto& model = intra ? intraModel : interModel;
    const float decay = std::min(maxDecay, static_cast<float>(budget) / 64);
    float fromBelow = 0;
    for (int band = 0; band < bands; band++) {
        const float predicted = model.alpha * std::max(minPredicted, oldE[band]) + fromBelow;
        const float missing = energies[band] - predicted;
        auto step = static_cast<int>(std::floor(missing + 0.5F));
        // A sudden silence isn't worth many bits: it may take some frames.
        const float bound = std::max(minEnergy, oldE[band]) - decay;
        // With `oldE` at 2, a budget of 480 gives a bound of 2 - 7.5 = -5.5. In the lowest band
        // without intra, an energy of -20 then turns a step of -21 into -7.
        if (step < 0 && energies[band] < bound) {
            step = std::min(step + static_cast<int>(bound - energies[band]), 0);
        }
        const auto coded =
            static_cast<float>(encodeStep(step, model, band, budget - out.tell(), out));
        error[band] = missing - coded;
        oldE[band] = predicted + coded;
        fromBelow += coded - model.beta * coded;
    }
}

void energyEncoder::fine(const alloc& shares, rangeEnc& out) {
    for (int band = 0; band < bands; band++) {
        const auto levels = static_cast<float>(1 << shares.ebits[band]);
        // With 2 bits, an error of 0.3 falls in level 3 of 4, whose centre is 0.375, and leaves
        // -0.075. The clamp matters when `coarse` wrote less than the full step.
        const float level = std::clamp(std::floor((error[band] + 0.5F) * levels), 0.0F, levels - 1);
        out.bits(static_cast<uint32_t>(level), shares.ebits[band]);
        correct(band, (level + 0.5F) / levels - 0.5F);
    }
}

void energyEncoder::finalise(const alloc& shares, int budget, rangeEnc& out) {
    for (const bool late : {false, true}) {
        for (int band = 0; band < bands && out.tell() < budget; band++) {
            if (shares.ebits[band] >= maxFineBits || shares.late[band] != late) continue;
            const bool up = error[band] >= 0;
            out.bits(up ? 1 : 0, 1);
            correct(band, std::ldexp(up ? 0.25F : -0.25F, -shares.ebits[band]));
        }
    }
}

// Moves both by the same amount, so that their sum stays the band's true energy.
void energyEncoder::correct(int band, float by) {
    oldE[band] += by;
    error[band] -= by;
}

}  // namespace tarnwel::opus
