#pragma once

#include <memory>
#include <optional>

#include "internal/matterbridge/device.h"
#include "matter/cluster/color_control.h"

namespace tarnwel::matterbridge {

// The colour of a light: hue with saturation, a colour temperature, or both.
//
// Matter knows which of the two a light shows. HomeKit doesn't: there, the one that changed last
// counts. So this remembers HomeKit's colour at the last copy.
class lightColor {
public:
    enum part : uint8_t { huePart, saturationPart, temperaturePart };
    static constexpr part Parts[] = {huePart, saturationPart, temperaturePart};

    // Null for a light without colour.
    static std::unique_ptr<lightColor> of(const hap::Service& service,
                                          const std::shared_ptr<cluster::OnOff>& onOff,
                                          Clock& clock);

    lightColor(const hap::Service& service, std::shared_ptr<cluster::OnOff> onOff, Clock& clock);

    bool hasHue() const { return hue != nullptr; }
    const std::shared_ptr<cluster::ColorControl>& control() const { return colorControl; }

    // The write that gives HomeKit this part of the colour. Empty if the colour is told without it,
    // and with `onlyNew` if HomeKit shows it already.
    std::optional<write> partWrite(part which, const cluster::Color& wanted, bool onlyNew) const;

    // Whether HomeKit's colour has changed since the last copy.
    bool isStale() const { return snap() != seen; }
    void copy(bool lit);
    void wrote() { seen = snap(); }  // our own change doesn't decide the mode

private:
    struct values {
        double hue = 0;
        double saturation = 0;
        int64_t mireds = 0;

        bool operator==(const values&) const = default;
    };

    values snap() const;
    bool goesByHue(bool temperatureMode) const;
    uint16_t bounded(int64_t mireds) const;
    cluster::Color fromHK(bool temperatureMode) const;

    hap::CharacteristicPtr hue;  // both or neither
    hap::CharacteristicPtr saturation;
    hap::CharacteristicPtr temperature;  // may be missing
    uint16_t minMireds = 140;
    uint16_t maxMireds = 500;
    std::shared_ptr<cluster::ColorControl> colorControl;
    values seen;
};

}  // namespace tarnwel::matterbridge
