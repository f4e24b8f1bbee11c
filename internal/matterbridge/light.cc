// Devices that are switched on and off: plugs, switches and lights.

#include <algorithm>
#include <cmath>

#include "base/text.h"
#include "internal/matterbridge/device.h"
#include "matter/cluster/color_control.h"
#include "matter/cluster/level_control.h"

namespace tarnwel::matterbridge {
namespace {

namespace characteristic = hap::characteristic;

constexpr dm::DeviceType onOffPlugInUnit{0x010A, 3};
constexpr dm::DeviceType onOffLight{0x0100, 3};
constexpr dm::DeviceType dimmableLight{0x0101, 3};
constexpr dm::DeviceType colorTemperatureLight{0x010C, 4};
constexpr dm::DeviceType extendedColorLight{0x010D, 4};

constexpr double fullTurn = 360;
// Matter and HomeKit have different steps: values within half a degree or percent are equal.
constexpr double tolerance = 0.5;

bool isTemperature(const cluster::Color& color) {
    return color.Mode == cluster::ColorMode::Temperature;
}

// The colour of a light: hue with saturation, a colour temperature, or both.
//
// Matter knows which of the two a light shows. HomeKit doesn't: there, the one that changed last
// counts. So this remembers HomeKit's colour at the last copy.
class lightColor {
public:
    enum part : uint8_t { huePart, saturationPart, temperaturePart };
    static constexpr part Parts[] = {huePart, saturationPart, temperaturePart};

    lightColor(const hap::Service& service, std::shared_ptr<cluster::OnOff> onOff, Clock& clock);

    bool hasHue() const { return hue != nullptr; }
    bool isMissing() const { return !hue && !temperature; }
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

lightColor::lightColor(const hap::Service& service, std::shared_ptr<cluster::OnOff> onOff,
                       Clock& clock)
    : hue(service.Char(characteristic::Hue)),
      saturation(service.Char(characteristic::Saturation)),
      temperature(service.Char(characteristic::ColorTemperature)) {
    if (!hue || !saturation) hue = saturation = nullptr;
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
    if (temperature) now.mireds = temperature->Value().WholeOr();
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

std::optional<write> lightColor::partWrite(part which, const cluster::Color& wanted,
                                           bool onlyNew) const {
    const bool byHue = goesByHue(isTemperature(wanted));
    if (byHue == (which == temperaturePart)) return {};
    const auto needed = [&](const hap::CharacteristicPtr& to, double value, const char* what,
                            const char* unit) -> std::optional<write> {
        const double apart = std::fabs(value - real(*to));
        const double way = which == huePart ? std::min(apart, fullTurn - apart) : apart;
        if (onlyNew && way < tolerance) return {};
        const auto endTransition = [this, byHue](bool refused) {
            if (refused) colorControl->Set(fromHK(!byHue));
        };
        return write{to, value, Format("{} {}{}", what, ShortestNumber(value), unit),
                     endTransition};
    };
    switch (which) {
        case huePart:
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
    if (seen != before) return colorControl->Set(fromHK(seen.mireds != before.mireds));
    if (!lit) return;
    const cluster::Color shown = colorControl->Color();
    for (const part one : Parts) {
        if (partWrite(one, shown, true)) return colorControl->Set(fromHK(isTemperature(shown)));
    }
}

constexpr int maxLevel = 254;

uint8_t levelOf(int percent) {
    return static_cast<uint8_t>(std::max((percent * maxLevel + 50) / 100, 1));
}

// At least 1 %, since a light that is on would be dark at 0 %.
int percentOf(uint8_t level) { return std::max((level * 100 + maxLevel / 2) / maxLevel, 1); }

// HomeKit gets level and colour only while the light is on. If a controller sets them before, they
// stay in the clusters until the light is on, unless HomeKit's values change first.
//
// The clusters count the time of a light that was turned on for a while, and fade. They forget both
// after a restart, the time also after an off that the device refused, and the fade when the device
// is away. So the ends are saved.
class switched final : public device {
public:
    switched(const hap::Service& service, Clock& clock);

    dm::DeviceType type() const override;
    bool joinsGroups() const override { return true; }
    clusterList connect(const wishSink& want) override;
    void copy() override;
    void wrote(const write& what) override;

private:
    enum rank : uint8_t { powerRank, levelRank, colorRank, timeRank = colorRank + 3, fadeRank };

    void connectLevel(const wishSink& want);
    // With `onlyNew` it writes nothing that HomeKit shows already: a small step of a fade, or what
    // Matter has shown all along. `endsOff`: it is the last step on the way to off.
    std::optional<write> levelWrite(uint8_t wanted, bool onlyNew, bool endsOff = false);
    bool endsFade(int percent) const;  // whether the saved fade ends with this brightness
    void copyLevel(bool lit);
    void keepLimits();

    bool isOn() const { return on->Value().TruthOr(); }
    // A phone's "off" counts as soon as it is on its way: a brightness after it may turn it on.
    bool isOnInBoth() const { return on->Wanted().TruthOr() && onOff->On(); }
    int percent() const {
        return static_cast<int>(std::clamp<int64_t>(brightness->Value().WholeOr(), 0, 100));
    }
    std::string fadeKey() const { return key + "/fade"; }

    const bool isLight;
    const hap::CharacteristicPtr on;
    const hap::CharacteristicPtr brightness;  // may be null
    const std::shared_ptr<cluster::OnOff> onOff;
    std::shared_ptr<cluster::LevelControl> level;  // only with `brightness`
    std::unique_ptr<lightColor> color;             // may be null
    int seenPercent = 0;                           // HomeKit's percentage at the last copy
    bool levelWaits = false;  // a controller chose Matter's level while the light was off
};

switched::switched(const hap::Service& service, Clock& clock)
    : isLight(service.Type == hap::service::Lightbulb),
      on(service.Char(characteristic::On)),
      brightness(isLight ? service.Char(characteristic::Brightness) : nullptr),
      onOff(std::make_shared<cluster::OnOff>(isOn(), clock)) {
    if (!brightness) return;
    seenPercent = percent();
    level = cluster::LevelControl::New(onOff, levelOf(percent()), clock);
    color = std::make_unique<lightColor>(service, onOff, clock);
    if (color->isMissing()) color = nullptr;
}

dm::DeviceType switched::type() const {
    if (color) return color->hasHue() ? extendedColorLight : colorTemperatureLight;
    if (level) return dimmableLight;
    return isLight ? onOffLight : onOffPlugInUnit;
}

clusterList switched::connect(const wishSink& want) {
    // A power cut may have come before HomeKit's last value was saved.
    if (limits->get(key) || limits->get(fadeKey())) on->Restore(true);
    const auto wantColor = [want, this](std::optional<cluster::Color> wanted, bool onlyNew) {
        for (const auto part : lightColor::Parts) {
            want(int{colorRank} + int{part}, [=, this]() -> std::optional<write> {
                if (!color || !isOnInBoth() || (!wanted && color->isStale())) return {};
                return color->partWrite(part, wanted.value_or(color->control()->Color()), onlyNew);
            });
        }
    };
    onOff->OnRepeat = [want, this](bool wanted) {
        want(powerRank, [this, wanted] {
            if (!wanted && on->Presence() != hap::Presence::Away) {
                limits->tryAgain(key);
                limits->tryAgain(fadeKey());
            }
            return write{on, wanted, wanted ? "turning on" : "turning off"};
        });
    };
    onOff->OnTimer = [want, this] {
        want(timeRank, [this]() -> std::optional<write> {
            if (!isOnInBoth()) return {};
            limits->set(key, onOff->SecondsLeft());
            if (level && !level->Moving()) limits->set(fadeKey(), {});
            return {};
        });
    };
    onOff->OnChange = [want, wantColor, power = onOff->OnRepeat, timer = onOff->OnTimer,
                       this](bool wanted) {
        power(wanted);
        if (!wanted) return;
        timer();  // the times from before it was off are over
        // It turns on with the values that Matter shows, unless the device knows better.
        want(levelRank, [this]() -> std::optional<write> {
            if (!level || percent() != seenPercent) return {};
            return levelWrite(level->Level(), true);
        });
        wantColor({}, true);
    };
    clusterList clusters = {onOff};
    if (level) {
        connectLevel(want);
        clusters.push_back(level);
    }
    if (color) {
        auto& control = *color->control();
        control.OnChange = [wantColor, &control](const cluster::Color& wanted) {
            wantColor(wanted, control.Moving());
        };
        clusters.push_back(color->control());
    }
    return clusters;
}

void switched::connectLevel(const wishSink& want) {
    level->OnChange = [want, this, &control = *level](uint8_t wanted) {
        const bool isStep = control.Moving();
        const bool endsOff = control.EndedOff();
        want(levelRank, [=, this] { return levelWrite(wanted, isStep, endsOff); });
    };
    level->OnRepeat = level->OnChange;
    level->OnMove = [want, this](uint8_t to, Duration time) {
        const auto seconds = static_cast<uint32_t>(time / std::chrono::seconds(1));
        if (seconds == 0) return;  // it is over before it would be saved
        want(fadeRank, [this, to, seconds]() -> std::optional<write> {
            if (isOnInBoth() && level->Moving()) limits->set(fadeKey(), seconds, to);
            return {};
        });
    };
}

std::optional<write> switched::levelWrite(uint8_t wanted, bool onlyNew, bool endsOff) {
    if (!isOnInBoth()) {
        if (!onlyNew) levelWaits = true;
        return {};
    }
    levelWaits = false;
    const int target = percentOf(wanted);
    if (!level->Moving()) {
        // The last step of a fade to off may come after the off that the device has missed.
        const auto fade = limits->get(fadeKey());
        if (fade && fade->level == 0 && endsOff) return {};
        if (!endsFade(target)) limits->set(fadeKey(), {});
    }
    if (onlyNew && target == percent()) return {};
    const auto endTransition = [this](bool refused) {
        if (!refused) return;
        // A device that is away fades on when it is back.
        if (brightness->Presence() == hap::Presence::There) limits->set(fadeKey(), {});
        level->Set(levelOf(percent()));
    };
    return write{brightness, target, Format("dimming to {}%", target), endTransition};
}

bool switched::endsFade(int percent) const {
    const auto fade = limits->get(fadeKey());
    return fade && fade->level > 0 && percentOf(fade->level) == percent;
}

void switched::copy() {
    const bool lit = isOn();
    // First, since switching may change the level.
    if (lit != onOff->On()) onOff->Set(lit);
    if (level && !level->Moving()) copyLevel(lit);
    if (color && !color->control()->Moving()) color->copy(lit);
    if (on->Presence() == hap::Presence::There) keepLimits();
}

void switched::copyLevel(bool lit) {
    const int now = percent();
    const bool changed = std::exchange(seenPercent, now) != now;
    if (lit || changed) levelWaits = false;
    // Compares percentages, the coarser scale, so that a controller's exact level stays.
    if (!levelWaits && percentOf(level->Level()) != now) level->Set(levelOf(now));
}

void switched::keepLimits() {
    if (!isOn()) {
        limits->set(key, {});
        limits->set(fadeKey(), {});
        return;
    }
    if (const auto time = limits->get(key)) {
        onOff->Resume(time->end);
    } else {
        limits->set(key, onOff->SecondsLeft());
    }
    if (!level || level->Moving()) return;
    if (const auto fade = limits->get(fadeKey())) level->Resume(fade->level, fade->end);
}

void switched::wrote(const write& what) {
    // At once, since somebody may turn it on again before the next copy.
    if (what.to == on && !what.value.TruthOr() && on->Presence() == hap::Presence::There) {
        limits->set(key, {});
        limits->set(fadeKey(), {});
    }
    if (what.to == brightness) {
        seenPercent = percent();
        if (!level->Moving() && endsFade(what.value.WholeOr())) limits->set(fadeKey(), {});
    }
    // What changes when it turns on comes from the device itself.
    if (color && what.to != on) color->wrote();
}

}  // namespace

std::unique_ptr<device> newSwitched(const hap::Service& service, Clock& clock) {
    if (!service.Char(characteristic::On)) return nullptr;
    return std::make_unique<switched>(service, clock);
}

}  // namespace tarnwel::matterbridge
