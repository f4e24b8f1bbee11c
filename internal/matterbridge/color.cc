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

bool hasHueAndSaturation(const hap::Service& service) {
    return service.Char(characteristic::Hue) && service.Char(characteristic::Saturation);
}

}  // namespace

std::unique_ptr<lightColor> lightColor::of(const hap::Service& service,
                                           const std::shared_ptr<cluster::OnOff>& onOff,
                                           Clock& clock) {
    if (!hasHueAndSaturation(service) && !service.Char(characteristic::ColorTemperature))
        return nullptr;
    return std::make_unique<lightColor>(service, onOff, clock);
}

lightColor::lightColor(const hap::Service& service, std::shared_ptr<cluster::OnOff> onOff,
                       Clock& clock)
    : temperature(service.Char(characteristic::ColorTemperature)) {
    if (hasHueAndSaturation(service)) {
        hue = service.Char(characteristic::Hue);
        saturation = service.Char(characteristic::Saturation);
    }
    if (temperature && temperature->Min >= 1 && temperature->Max >= temperature->Min) {
        minMireds = static_cast<uint16_t>(std::min<double>(*temperature->Min, cluster::maxMireds));
        maxMireds = static_cast<uint16_t>(std::min<double>(*temperature->Max, cluster::maxMireds));
    }
    seen = snap();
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

uint16_t lightColor::bounded(int64_t mireds) const {
    return static_cast<uint16_t>(std::clamp<int64_t>(mireds, minMireds, maxMireds));
}

cluster::Color lightColor::fromHK(bool temperatureMode) const {
    const values now = snap();
    if (goesByHue(temperatureMode)) return cluster::HueSatColor(now.hue, now.saturation);
    return {.Mode = cluster::ColorMode::Temperature, .Mireds = bounded(now.mireds)};
}

// Also ends a transition, which a copy would not do.
std::function<void()> lightColor::putBack(bool temperatureMode) const {
    return [this, temperatureMode] { colorControl->Set(fromHK(temperatureMode)); };
}

std::optional<write> lightColor::hueWrite(const cluster::Color& wanted) const {
    if (!goesByHue(isTemperature(wanted))) return {};
    const double degrees = std::fmod(std::round(wanted.HueSat().Hue), fullTurn);
    const double apart = std::fabs(degrees - real(*hue));
    if (std::min(apart, fullTurn - apart) < tolerance) return {};
    return write{hue, degrees, Format("hue {}°", ShortestNumber(degrees)), putBack(false)};
}

std::optional<write> lightColor::saturationWrite(const cluster::Color& wanted) const {
    if (!goesByHue(isTemperature(wanted))) return {};
    const double percent = std::round(wanted.HueSat().Sat);
    if (std::fabs(percent - real(*saturation)) < tolerance) return {};
    return write{saturation, percent, Format("saturation {}%", ShortestNumber(percent)),
                 putBack(false)};
}

std::optional<write> lightColor::temperatureWrite(const cluster::Color& wanted) const {
    if (goesByHue(isTemperature(wanted))) return {};
    const uint16_t mireds = bounded(std::llround(wanted.Temperature()));
    if (mireds == snap().mireds) return {};
    return write{temperature, mireds, Format("colour temperature {} mireds", mireds),
                 putBack(true)};
}

void lightColor::copy(bool lit) {
    const values before = std::exchange(seen, snap());
    if (seen != before) return colorControl->Set(fromHK(seen.mireds != before.mireds));
    if (!lit) return;
    const cluster::Color shown = colorControl->Color();
    if (hueWrite(shown) || saturationWrite(shown) || temperatureWrite(shown)) {
        colorControl->Set(fromHK(isTemperature(shown)));
    }
}

}  // namespace tarnwel::matterbridge
