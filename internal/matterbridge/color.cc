/*
 * Converts a light's colour between HomeKit's characteristics and a Matter colour cluster. `copy`
 * takes HomeKit's values to the cluster, and `partWrite` turns a wanted Matter colour into a write
 * for one characteristic at a time. Both directions share `seen`, HomeKit's values at the last
 * copy or at the last call of `wrote`. Call `wrote` after a write of our own, or the next `copy`
 * takes it for a change from HomeKit's side and may switch the mode.
 */
#include "internal/matterbridge/color.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/text.h"

namespace tarnwel::matterbridge {

namespace {

namespace characteristic = hap::characteristic;

constexpr double fullTurn = 360;
// Matter and HomeKit have different steps: values within half a degree or percent are equal.
constexpr double tolerance = 0.5;

bool isTemperature(const cluster::Color& color) {
    return color.Mode == cluster::ColorMode::Temperature;
}

}  // namespace

std::unique_ptr<lightColor> lightColor::of(const hap::Service& service,
                                           const std::shared_ptr<cluster::OnOff>& onOff,
                                           Clock& clock) {
    auto made = std::make_unique<lightColor>(service, onOff, clock);
    return made->hue || made->temperature ? std::move(made) : nullptr;
}

lightColor::lightColor(const hap::Service& service, std::shared_ptr<cluster::OnOff> onOff,
                       Clock& clock)
    : hue(service.Char(characteristic::Hue)),
      saturation(service.Char(characteristic::Saturation)),
      temperature(service.Char(characteristic::ColorTemperature)) {
    // Half a pair counts as no hue at all, because later code tests only `hue` before it reads
    // both.
    if (!hue || !saturation) hue = saturation = nullptr;
    // Without a usable range the limits stay at 140 and 500. Both ends are capped before they are
    // narrowed to 16 bits, which also keeps the order that `bounded` needs for its clamp.
    if (temperature && temperature->Min >= 1 && temperature->Max >= temperature->Min) {
        minMireds = static_cast<uint16_t>(std::min<double>(*temperature->Min, cluster::maxMireds));
        maxMireds = static_cast<uint16_t>(std::min<double>(*temperature->Max, cluster::maxMireds));
    }
    seen = snap();
    // There is no earlier copy to compare with yet, so a colour without saturation starts as a
    // temperature, if the light has one.
    const bool isWhite = seen.saturation == 0;
    colorControl = cluster::NewColorControl(std::move(onOff), hasHue(), minMireds, maxMireds,
                                            fromHK(isWhite), clock);
}

lightColor::values lightColor::snap() const {
    values now;
    if (hue) {
        now.hue = real(*hue);
        now.saturation = real(*saturation);
    }
    if (temperature) now.mireds = temperature->Wanted().WholeOr();
    return now;
}

// A light with only one of the two forms uses that one for everything.
bool lightColor::goesByHue(bool temperatureMode) const {
    return hue && !(temperatureMode && temperature);
}

// A missing temperature, read as 0, becomes `minMireds`.
uint16_t lightColor::bounded(int64_t mireds) const {
    return static_cast<uint16_t>(std::clamp<int64_t>(mireds, minMireds, maxMireds));
}

cluster::Color lightColor::fromHK(bool temperatureMode) const {
    const values now = snap();
    if (goesByHue(temperatureMode)) return cluster::HueSatColor(now.hue, now.saturation);
    return {.Mode = cluster::ColorMode::Temperature, .Mireds = bounded(now.mireds)};
}

std::optional<write> lightColor::partWrite(part which, const cluster::Color& wanted,
                                           bool onlyNew) const {
    const bool byHue = goesByHue(isTemperature(wanted));
    // Hue and saturation are skipped in temperature mode, and the temperature in hue mode, so one
    // colour never writes both forms.
    if (byHue == (which == temperaturePart)) return {};
    const auto needed = [&](const hap::CharacteristicPtr& to, double value, const char* what,
                            const char* unit) -> std::optional<write> {
        const double apart = std::fabs(value - real(*to));
        // Hue is a circle: 359 and 1 are 358 apart one way but 2 the other, and the shorter way
        // counts.
        const double way = which == huePart ? std::min(apart, fullTurn - apart) : apart;
        if (onlyNew && way < tolerance) return {};
        // After a refusal the cluster goes back to HomeKit's colour in the mode just tried. This
        // holds `this`, so it must not be called once the light is gone.
        const auto endTransition = [this, byHue](bool refused) {
            if (refused) colorControl->Set(fromHK(!byHue));
        };
        return write{to, value, Format("{} {}{}", what, ShortestNumber(value), unit),
                     endTransition};
    };
    switch (which) {
        case huePart:
            // 359.7 rounds to 360, which the remainder turns into 0.
            return needed(hue, std::fmod(std::round(wanted.HueSat().Hue), fullTurn), "hue", "°");
        case saturationPart:
            return needed(saturation, std::round(wanted.HueSat().Sat), "saturation", "%");
        default:
            return needed(temperature, bounded(std::llround(wanted.Temperature())),
                          "colour temperature", " mireds");
    }
}

void lightColor::copy(bool lit) {
    const values before = std::exchange(seen, snap());
    // A change in HomeKit wins even if the light is off. If the mireds changed, the mode is
    // temperature, even when the hue changed too.
    if (seen != before) return colorControl->Set(fromHK(seen.mireds != before.mireds));
    if (!lit) return;
    const cluster::Color shown = colorControl->Color();
    for (const part one : Parts) {
        // HomeKit stood still but the cluster differs, so the cluster is reset in its own mode.
        // Rounding comes first: with 120 in HomeKit, 120.3 is left alone and 120.6 is reset.
        if (partWrite(one, shown, true)) return colorControl->Set(fromHK(isTemperature(shown)));
    }
}

}  // namespace tarnwel::matterbridge
