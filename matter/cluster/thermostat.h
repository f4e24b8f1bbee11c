#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "matter/cluster/reporting.h"

namespace tarnwel::cluster {

enum class SystemMode : uint8_t {
    Off = 0,
    Auto = 1,
    Cool = 3,
    Heat = 4,
    EmergencyHeat = 5,
    Precooling = 6,
    FanOnly = 7,
    Dry = 8,
    Sleep = 9,
};

// Temperatures are in hundredths of a degree Celsius; a limit of 0 means the default.
struct ThermostatConfig {
    bool Heat = false;
    bool Cool = false;
    std::vector<SystemMode> Modes;  // the modes that a controller may choose besides Off
    int16_t MinHeat = 0;
    int16_t MaxHeat = 0;
    int16_t MinCool = 0;
    int16_t MaxCool = 0;
    bool Running = false;  // the device reports which stages run
};

// A device that heats, cools or both. The setters take what the device reports; the callbacks pass
// on what a controller wants.
class Thermostat final : public Reporting {
public:
    explicit Thermostat(ThermostatConfig config);

    // Called after a controller wrote it, even if that changes nothing here: the device may be in
    // another state. No lock is held. Set them before the cluster is in use.
    std::function<void(SystemMode mode)> OnMode;
    std::function<void(bool heating, int16_t value)> OnSetpoint;

    struct Pair {
        int16_t Heat;
        int16_t Cool;
    };
    struct Range {
        int16_t Min;
        int16_t Max;
    };
    Pair Setpoints() const;
    Range Limits(bool heating) const;
    const ThermostatConfig& Features() const { return config; }

    void SetLocalTemperature(std::optional<int16_t> value);
    void SetMode(SystemMode mode);
    void SetSetpoint(bool heating, int16_t value);  // clamped; ignored if the device can't do that
    void SetRunning(uint16_t bits);

    const dm::Info& Info() const override { return info; }
    Result<dm::Response> Invoke(const dm::Ctx&, uint32_t command, const tlv::Node& fields) override;
    Result<void> Read(const dm::Ctx&, uint32_t attribute, tlv::Writer& to, tlv::Tag tag) override;
    Result<void> Write(const dm::Ctx&, uint32_t attribute, const dm::WriteValue& value) override;

private:
    bool has(bool heating) const { return heating ? config.Heat : config.Cool; }
    int16_t& setpoint(bool heating) REQUIRES(mutex) { return heating ? heat : cool; }
    Result<void> writeSetpoint(bool heating, const dm::WriteValue& value);
    Result<void> writeMode(const dm::WriteValue& value);

    const ThermostatConfig config;
    const dm::Info info;

    std::optional<int16_t> local GUARDED_BY(mutex);
    int16_t heat GUARDED_BY(mutex);
    int16_t cool GUARDED_BY(mutex);
    SystemMode mode GUARDED_BY(mutex) = SystemMode::Off;
    uint16_t running GUARDED_BY(mutex) = 0;
};

std::shared_ptr<Thermostat> NewThermostat(ThermostatConfig config);

}  // namespace tarnwel::cluster
