// Devices that are switched on and off: plugs, switches and lights.

#include <algorithm>

#include "base/text.h"
#include "internal/matterbridge/color.h"
#include "internal/matterbridge/device.h"
#include "matter/cluster/level_control.h"

namespace tarnwel::matterbridge {

namespace {

namespace characteristic = hap::characteristic;

constexpr dm::DeviceType onOffPlugInUnit{0x010A, 3};
constexpr dm::DeviceType onOffLight{0x0100, 3};
constexpr dm::DeviceType dimmableLight{0x0101, 3};
constexpr dm::DeviceType colorTemperatureLight{0x010C, 4};
constexpr dm::DeviceType extendedColorLight{0x010D, 4};

constexpr int maxLevel = 254;

uint8_t levelOf(int percent) {
    return static_cast<uint8_t>(std::max((percent * maxLevel + 50) / 100, 1));
}

// At least 1 %, since a light that is on would be dark at 0 %.
int percentOf(uint8_t level) { return std::max((level * 100 + maxLevel / 2) / maxLevel, 1); }

// HomeKit gets level and colour only while the light is on. If a controller sets them before, they
// stay in the clusters until the light is on, unless HomeKit's values change first.
class switched final : public device {
public:
    switched(const hap::Service& service, bool isLight, Clock& clock);

    dm::DeviceType type() const override;
    bool joinsGroups() const override { return true; }
    clusterList connect(const wishSink& want) override;
    void copy(hap::Presence now) override;
    bool moving() const override;
    void wrote(const write& what) override;

private:
    enum rank : uint8_t { powerRank, brightnessRank, hueRank, saturationRank, temperatureRank };

    // Without `wanted`, uses the cluster's level when the wish's turn comes, unless the device has
    // turned on with another level.
    static void wantLevel(const wishSink& want, switched* self, std::optional<uint8_t> wanted);
    static void wantPower(const wishSink& want, switched* self, bool wanted);
    static void wantColor(const wishSink& want, switched* self,
                          std::optional<cluster::Color> wanted);
    write brightnessWrite(uint8_t wanted) const;
    void copyLevel(bool lit);

    bool isOn() const { return on->Wanted().TruthOr(); }
    bool isOnInBoth() const { return isOn() && onOff->On(); }
    int percent() const {
        return static_cast<int>(std::clamp<int64_t>(brightness->Wanted().WholeOr(), 0, 100));
    }

    const bool isLight;
    const hap::CharacteristicPtr on;
    const hap::CharacteristicPtr brightness;  // may be null
    const std::shared_ptr<cluster::OnOff> onOff;
    std::shared_ptr<cluster::LevelControl> level;  // only with `brightness`
    std::unique_ptr<lightColor> color;             // may be null
    int seenPercent = 0;                           // HomeKit's percentage at the last copy
};

switched::switched(const hap::Service& service, bool isLight, Clock& clock)
    : isLight(isLight),
      on(service.Char(characteristic::On)),
      brightness(isLight ? service.Char(characteristic::Brightness) : nullptr),
      onOff(std::make_shared<cluster::OnOff>(isOn(), clock)) {
    if (!brightness) return;
    seenPercent = percent();
    level = cluster::LevelControl::New(onOff, levelOf(percent()), clock);
    color = lightColor::of(service, onOff, clock);
}

dm::DeviceType switched::type() const {
    if (color) return color->hasHue() ? extendedColorLight : colorTemperatureLight;
    if (level) return dimmableLight;
    return isLight ? onOffLight : onOffPlugInUnit;
}

clusterList switched::connect(const wishSink& want) {
    onOff->OnRepeat = [want, this](bool wanted) { wantPower(want, this, wanted); };
    onOff->OnChange = [want, this](bool wanted) {
        wantPower(want, this, wanted);
        if (!wanted) return;
        // It turns on with the values that Matter shows.
        wantLevel(want, this, {});
        wantColor(want, this, {});
    };
    clusterList clusters = {onOff};
    if (level) {
        level->OnChange = [want, this](uint8_t wanted) { wantLevel(want, this, wanted); };
        level->OnRepeat = [want, this](uint8_t wanted) {
            want(brightnessRank, [this, wanted]() -> std::optional<write> {
                if (!isOnInBoth()) return {};
                return brightnessWrite(wanted);
            });
        };
        clusters.push_back(level);
    }
    if (color) {
        color->control()->OnChange = [want, this](const cluster::Color& wanted) {
            wantColor(want, this, wanted);
        };
        clusters.push_back(color->control());
    }
    return clusters;
}

void switched::wantLevel(const wishSink& want, switched* self, std::optional<uint8_t> wanted) {
    want(brightnessRank, [self, wanted]() -> std::optional<write> {
        if (!self->level || !self->isOnInBoth()) return {};
        if (!wanted && self->percent() != self->seenPercent) return {};
        const auto next = wanted.value_or(self->level->Level());
        if (percentOf(next) == self->percent()) return {};  // a small step of a fade
        return self->brightnessWrite(next);
    });
}

void switched::wantColor(const wishSink& want, switched* self,
                         std::optional<cluster::Color> wanted) {
    const auto wantPart = [&](rank place, auto part) {
        want(place, [self, wanted, part]() -> std::optional<write> {
            if (!self->color || !self->isOnInBoth()) return {};
            if (!wanted && self->color->isStale()) return {};
            return std::invoke(part, *self->color,
                               wanted.value_or(self->color->control()->Color()));
        });
    };
    wantPart(hueRank, &lightColor::hueWrite);
    wantPart(saturationRank, &lightColor::saturationWrite);
    wantPart(temperatureRank, &lightColor::temperatureWrite);
}

void switched::wantPower(const wishSink& want, switched* self, bool wanted) {
    want(powerRank, [self, wanted] {
        return write{self->on, wanted, wanted ? "turning on" : "turning off"};
    });
}

write switched::brightnessWrite(uint8_t wanted) const {
    const int target = percentOf(wanted);
    const auto endTransition = [this] { level->Set(levelOf(percent())); };
    return {brightness, target, Format("dimming to {}%", target), endTransition};
}

void switched::copy(hap::Presence) {
    const bool lit = isOn();
    // First, since switching may change the level.
    if (lit != onOff->On()) onOff->Set(lit);
    if (level && !level->Moving()) copyLevel(lit);
    if (color && !color->control()->Moving()) color->copy(lit);
}

void switched::copyLevel(bool lit) {
    const int now = percent();
    const bool changed = std::exchange(seenPercent, now) != now;
    // Compares percentages, the coarser scale, so that a controller's exact level stays.
    if ((lit || changed) && percentOf(level->Level()) != now) level->Set(levelOf(now));
}

bool switched::moving() const {
    return (level && level->Moving()) || (color && color->control()->Moving());
}

void switched::wrote(const write& what) {
    if (what.to == on) return;  // other changes come from the device itself
    if (what.to == brightness) seenPercent = percent();
    if (color) color->wrote();
}

}  // namespace

std::unique_ptr<device> newPlug(const hap::Service& service, Clock& clock) {
    if (!service.Char(characteristic::On)) return nullptr;
    return std::make_unique<switched>(service, false, clock);
}

std::unique_ptr<device> newLight(const hap::Service& service, Clock& clock) {
    if (!service.Char(characteristic::On)) return nullptr;
    return std::make_unique<switched>(service, true, clock);
}

}  // namespace tarnwel::matterbridge
