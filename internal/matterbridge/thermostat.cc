/*
 * Shows a HomeKit thermostat service as a Matter thermostat. newThermostat checks that the service
 * has what is needed, and configOf then settles modes and limits once. After that, values flow two
 * ways: copy brings HomeKit's state into the cluster, and the callbacks set by connect turn a
 * controller's wishes into writes to HomeKit. The modes table translates in both directions.
 */
#include "matter/cluster/thermostat.h"

#include <algorithm>
#include <cmath>

#include "base/text.h"
#include "internal/matterbridge/device.h"
#include "matter/cluster/sensors.h"

namespace tarnwel::matterbridge {
namespace {

namespace characteristic = hap::characteristic;
using cluster::CelsiusHundredths;
using cluster::SystemMode;

constexpr dm::DeviceType thermostatType{0x0301, 4};

// HomeKit's states, both wanted and current. Its "auto" is not shown.
constexpr int off = 0;
constexpr int heat = 1;
constexpr int cool = 2;

// modeWrite searches the rows by mode, copy by state. A value without a row, such as HomeKit's
// auto, is passed over in both.
constexpr struct {
    int state;
    SystemMode mode;
    const char* word;
    uint16_t running;  // Matter's bit for the stage
} modes[] = {
    {off, SystemMode::Off, "off", 0x00},
    {heat, SystemMode::Heat, "heat", 0x01},
    {cool, SystemMode::Cool, "cool", 0x02},
};

// HomeKit's standard limits for a target temperature, in °C.
struct range {
    double min = 10;
    double max = 38;
};

range rangeOf(const hap::Characteristic& setpoint) {
    // An empty Max compares as less than any number, so it leads to the defaults too: 7 without a
    // Max gives 10 to 38. The result has min below max, as std::clamp in setpointWrite needs.
    if (!setpoint.Min || !(setpoint.Max > setpoint.Min)) return {};
    return {*setpoint.Min, *setpoint.Max};
}

// Both target characteristics are used unchecked, so newThermostat has to look for them first.
cluster::ThermostatConfig configOf(const hap::Service& service) {
    cluster::ThermostatConfig config;
    auto states = service.Char(characteristic::TargetHeatingCooling)->ValidValues;
    // No listed values means no restriction, so both modes are offered.
    if (states.empty()) states = {heat, cool};
    for (const int64_t state : states) {
        // Valid values 0, 1 and 3 give Heat alone: off and auto are not added here.
        if (state != heat && state != cool) continue;
        (state == heat ? config.Heat : config.Cool) = true;
        config.Modes.push_back(state == heat ? SystemMode::Heat : SystemMode::Cool);
    }
    const range limits = rangeOf(*service.Char(characteristic::TargetTemperature));
    // One set point serves both, so they share the limits. 10 to 38 °C becomes 1000 to 3800.
    config.MinHeat = config.MinCool = CelsiusHundredths(limits.min).value_or(0);
    config.MaxHeat = config.MaxCool = CelsiusHundredths(limits.max).value_or(0);
    config.Running = service.Char(characteristic::CurrentHeatingCooling) != nullptr;
    return config;
}

// HomeKit has one set point. Matter shows it for both heating and cooling.
class thermostat final : public device {
public:
    thermostat(const hap::Service& service, const cluster::ThermostatConfig& config)
        : mode(service.Char(characteristic::TargetHeatingCooling)),
          temperature(service.Char(characteristic::CurrentTemperature)),
          setpoint(service.Char(characteristic::TargetTemperature)),
          running(service.Char(characteristic::CurrentHeatingCooling)),
          control(cluster::NewThermostat(config)) {}

    dm::DeviceType type() const override { return thermostatType; }
    clusterList connect(const wishSink& want) override;
    void copy() override;

private:
    enum rank : uint8_t { modeRank, setpointRank };

    std::optional<write> modeWrite(SystemMode wanted) const;
    write setpointWrite(int16_t wanted) const;

    const hap::CharacteristicPtr mode;
    const hap::CharacteristicPtr temperature;
    const hap::CharacteristicPtr setpoint;
    const hap::CharacteristicPtr running;  // may be null
    const std::shared_ptr<cluster::Thermostat> control;
};

// The callbacks hold this, and the caller shares control, so the thermostat must outlive their
// use. They pass on functions, not finished writes: the write is built when the function is
// called.
clusterList thermostat::connect(const wishSink& want) {
    control->OnMode = [want, this](SystemMode wanted) {
        want(modeRank, [this, wanted] { return modeWrite(wanted); });
    };
    // The unused flag tells heating from cooling. Either one writes the same HomeKit value, and
    // copy then shows it for both.
    control->OnSetpoint = [want, this](bool, int16_t wanted) {
        want(setpointRank, [this, wanted] { return setpointWrite(wanted); });
    };
    return {control};
}

// Gives nothing for a mode without a row, so that no write is made for it.
std::optional<write> thermostat::modeWrite(SystemMode wanted) const {
    for (const auto& row : modes) {
        if (row.mode == wanted) return write{mode, row.state, Format("mode {}", row.word)};
    }
    return {};
}

write thermostat::setpointWrite(int16_t wanted) const {
    const range limits = rangeOf(*setpoint);
    // Rounds hundredths to HomeKit's step of a tenth: 2147 becomes 214.7, then 215, then 21.5 °C.
    // With the default limits, 850 becomes 8.5 and is raised to 10.
    const double celsius = std::clamp(std::round(wanted / 10.0) / 10, limits.min, limits.max);
    return {setpoint, celsius, Format("set point {} °C", ShortestNumber(celsius))};
}

void thermostat::copy() {
    if (temperature->IsKnown()) control->SetLocalTemperature(CelsiusHundredths(real(*temperature)));
    uint16_t stages = 0;
    // Mode and stage are looked up separately: a wanted heat with a current off gives Heat with no
    // stage running. If no row matches the wanted state, the mode stays as it was.
    for (const auto& row : modes) {
        if (row.state == whole(*mode)) control->SetMode(row.mode);
        if (running && row.state == whole(*running)) stages = row.running;
    }
    // A value that can't be expressed in hundredths leaves both set points as they were.
    if (const auto wanted = CelsiusHundredths(real(*setpoint))) {
        for (const bool heating : {true, false}) control->SetSetpoint(heating, *wanted);
    }
    control->SetRunning(stages);
}

}  // namespace

std::unique_ptr<device> newThermostat(const hap::Service& service, Clock&) {
    for (const auto needed :
         {characteristic::TargetHeatingCooling, characteristic::CurrentTemperature,
          characteristic::TargetTemperature}) {
        if (!service.Char(needed)) return nullptr;
    }
    const auto config = configOf(service);
    // A service that allows neither heating nor cooling has nothing to control, so it isn't shown
    // as a thermostat.
    if (!config.Heat && !config.Cool) return nullptr;
    return std::make_unique<thermostat>(service, config);
}

}  // namespace tarnwel::matterbridge
