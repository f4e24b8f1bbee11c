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
//
// The clusters count the time of a light that was turned on for a while, and fade. They forget both
// after a restart, and the time also after an off that the device refused. So the ends are saved.
class switched final : public device {
public:
    switched(const hap::Service& service, Clock& clock);

    dm::DeviceType type() const override;
    bool joinsGroups() const override { return true; }
    clusterList connect(const wishSink& want) override;
    void copy(hap::Presence now) override;
    void wrote(const write& what) override;

private:
    enum rank : uint8_t { powerRank, levelRank, colorRank, timeRank = colorRank + 3, fadeRank };

    void connectLevel(const wishSink& want);
    // With `onlyNew` it writes nothing that HomeKit shows already: a small step of a fade, or what
    // Matter has shown all along.
    std::optional<write> levelWrite(uint8_t wanted, bool onlyNew);
    void copyLevel(bool lit);
    void keepLimits();

    bool isOn() const { return on->Wanted().TruthOr(); }
    bool isOnInBoth() const { return isOn() && onOff->On(); }
    int percent() const {
        return static_cast<int>(std::clamp<int64_t>(brightness->Wanted().WholeOr(), 0, 100));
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
    color = lightColor::of(service, onOff, clock);
}

dm::DeviceType switched::type() const {
    if (color) return color->hasHue() ? extendedColorLight : colorTemperatureLight;
    if (level) return dimmableLight;
    return isLight ? onOffLight : onOffPlugInUnit;
}

clusterList switched::connect(const wishSink& want) {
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
            if (!wanted && !on->IsAway()) {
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
        want(levelRank, [this, wanted, isStep] { return levelWrite(wanted, isStep); });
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

std::optional<write> switched::levelWrite(uint8_t wanted, bool onlyNew) {
    if (!isOnInBoth()) {
        if (!onlyNew) levelWaits = true;
        return {};
    }
    levelWaits = false;
    if (!level->Moving()) limits->set(fadeKey(), {});
    const int target = percentOf(wanted);
    if (onlyNew && target == percent()) return {};
    const auto endTransition = [this](bool refused) {
        if (!refused) return;
        limits->set(fadeKey(), {});
        level->Set(levelOf(percent()));
    };
    return write{brightness, target, Format("dimming to {}%", target), endTransition};
}

void switched::copy(hap::Presence now) {
    const bool lit = isOn();
    // First, since switching may change the level.
    if (lit != onOff->On()) onOff->Set(lit);
    if (level && !level->Moving()) copyLevel(lit);
    if (color && !color->control()->Moving()) color->copy(lit);
    if (now == hap::Presence::There) keepLimits();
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
    // What changes when it turns on comes from the device itself.
    if (color && what.to != on) color->wrote();
}

}  // namespace

std::unique_ptr<device> newSwitched(const hap::Service& service, Clock& clock) {
    if (!service.Char(characteristic::On)) return nullptr;
    return std::make_unique<switched>(service, clock);
}

}  // namespace tarnwel::matterbridge
