/*
 * Serves a thermostat whose abilities are fixed when it is built: the completed configuration
 * yields the description, the limits and the first setpoints. After that, values change from two
 * sides. The setters store what the device reports and call no callback, while Write and Invoke
 * store what a controller wants and pass it on through OnMode or OnSetpoint. Both sides work on
 * the same members under the mutex.
 */
#include "matter/cluster/thermostat.h"

#include <algorithm>
#include <utility>

#include "matter/cluster/toolkit.h"

namespace tarnwel::cluster {

namespace {

enum Attribute : uint32_t {
    LocalTemperature = 0x0000,
    AbsMinHeatSetpointLimit = 0x0003,
    AbsMaxHeatSetpointLimit = 0x0004,
    AbsMinCoolSetpointLimit = 0x0005,
    AbsMaxCoolSetpointLimit = 0x0006,
    OccupiedCoolingSetpoint = 0x0011,
    OccupiedHeatingSetpoint = 0x0012,
    ControlSequenceOfOperation = 0x001B,
    SystemModeNow = 0x001C,
    ThermostatRunningState = 0x0029,
};
constexpr uint32_t setpointRaiseLower = 0x00;

uint32_t setpointAttribute(bool heating) {
    return heating ? OccupiedHeatingSetpoint : OccupiedCoolingSetpoint;
}

// Fills in the limits left at 0 and drops the modes that the device can't run. A limit of exactly
// 0 degrees can't be configured, as 0 is replaced. Limits are filled in for an absent side too, so
// Limits has an answer for either.
ThermostatConfig complete(ThermostatConfig config) {
    const auto usual = [](int16_t& limit, int16_t value) {
        if (limit == 0) limit = value;
    };
    usual(config.MinHeat, 700);
    usual(config.MaxHeat, 3000);
    usual(config.MinCool, 1600);
    usual(config.MaxCool, 3200);
    // Modes without their feature go, and so does each value not named here, Auto included.
    // Because of this, writeMode only has to search the list.
    std::erase_if(config.Modes, [&](SystemMode mode) {
        switch (mode) {
            case SystemMode::Off:
            case SystemMode::FanOnly:
            case SystemMode::Dry:
            case SystemMode::Sleep: return false;
            case SystemMode::Cool:
            case SystemMode::Precooling: return !config.Cool;
            case SystemMode::Heat:
            case SystemMode::EmergencyHeat: return !config.Heat;
            default: return true;
        }
    });
    return config;
}

// Describes just what this configuration supports. Read looks attributes up in the result, so one
// left out here can't be read even though Read has a case for it.
dm::Info describe(const ThermostatConfig& config) {
    using dm::Privilege;
    dm::Info info{.ID = 0x0201,
                  .Revision = 8,
                  .FeatureMap = (config.Heat ? 1U : 0U) | (config.Cool ? 2U : 0U)};
    const auto add = [&](bool there, std::initializer_list<dm::Attr> attributes) {
        if (there) info.Attributes.insert(info.Attributes.end(), attributes);
    };
    add(true, {{LocalTemperature}});
    add(config.Heat, {{AbsMinHeatSetpointLimit}, {AbsMaxHeatSetpointLimit}});
    add(config.Cool, {{AbsMinCoolSetpointLimit},
                      {AbsMaxCoolSetpointLimit},
                      {OccupiedCoolingSetpoint, Privilege::View, Privilege::Operate}});
    add(config.Heat, {{OccupiedHeatingSetpoint, Privilege::View, Privilege::Operate}});
    add(true, {{ControlSequenceOfOperation, Privilege::View, Privilege::Manage},
               {SystemModeNow, Privilege::View, Privilege::Manage}});
    add(config.Running, {{ThermostatRunningState}});
    info.Commands = {{setpointRaiseLower}};
    return info;
}

// A temperature that a controller writes, as a signed or unsigned number.
Result<int16_t> temperature(const dm::WriteValue& value) {
    if (value.Append) return im::Status::InvalidDataType;
    if (value.Data->Type == tlv::Type::Uint) {
        // Tested before the cast, since 40000 would otherwise turn into -25536.
        if (value.Data->Uint > INT16_MAX) return im::Status::ConstraintError;
        return static_cast<int16_t>(value.Data->Uint);
    }
    if (value.Data->Type != tlv::Type::Int) return im::Status::InvalidDataType;
    const int64_t number = value.Data->Int;
    if (number < INT16_MIN || number > INT16_MAX) return im::Status::ConstraintError;
    return static_cast<int16_t>(number);
}

// Works even when the limits cross.
int16_t limited(int64_t value, const Thermostat::Range& range) {
    // std::clamp must not be called with crossed limits. Here the upper one wins: with a minimum
    // of 2500 and a maximum of 2000, 2200 becomes 2500 and then 2000.
    return static_cast<int16_t>(std::min<int64_t>(std::max<int64_t>(value, range.Min), range.Max));
}

}  // namespace

// The initialisers depend on the order in which the class declares its members: config must be
// complete before describe and Limits use it. The starting setpoints are limited as well, so with
// a MaxHeat of 1800 heating starts at 1800 and not at 2000.
Thermostat::Thermostat(ThermostatConfig wanted)
    : config(complete(std::move(wanted))),
      info(describe(config)),
      heat(limited(2000, Limits(true))),
      cool(limited(2600, Limits(false))) {}

std::shared_ptr<Thermostat> NewThermostat(ThermostatConfig config) {
    return std::make_shared<Thermostat>(std::move(config));
}

Thermostat::Pair Thermostat::Setpoints() const {
    const MutexLock lock(mutex);
    return {heat, cool};
}

// Needs no lock because config is const. Invoke calls it while holding the mutex.
Thermostat::Range Thermostat::Limits(bool heating) const {
    return heating ? Range{config.MinHeat, config.MaxHeat} : Range{config.MinCool, config.MaxCool};
}

void Thermostat::SetLocalTemperature(std::optional<int16_t> value) {
    Store(LocalTemperature, &Thermostat::local, value);
}

void Thermostat::SetMode(SystemMode next) { Store(SystemModeNow, &Thermostat::mode, next); }

// Doesn't call OnSetpoint, so a value reported by the device isn't sent back to it; writeSetpoint
// makes that call itself.
void Thermostat::SetSetpoint(bool heating, int16_t value) {
    if (!has(heating)) return;
    Store(setpointAttribute(heating), heating ? &Thermostat::heat : &Thermostat::cool,
          limited(value, Limits(heating)));
}

void Thermostat::SetRunning(uint16_t bits) {
    if (config.Running) Store(ThermostatRunningState, &Thermostat::running, bits);
}

Result<void> Thermostat::Read(const dm::Ctx&, uint32_t attribute, tlv::Writer& to, tlv::Tag tag) {
    // Refuses what the switch below knows but this device lacks, such as the heating setpoint of a
    // device that only cools.
    if (!info.Attr(attribute)) return im::Status::UnsupportedAttribute;
    const MutexLock lock(mutex);
    switch (attribute) {
        case LocalTemperature: WriteNullableInt(to, tag, local); return {};
        case AbsMinHeatSetpointLimit: to.Int(tag, config.MinHeat); return {};
        case AbsMaxHeatSetpointLimit: to.Int(tag, config.MaxHeat); return {};
        case AbsMinCoolSetpointLimit: to.Int(tag, config.MinCool); return {};
        case AbsMaxCoolSetpointLimit: to.Int(tag, config.MaxCool); return {};
        case OccupiedHeatingSetpoint: to.Int(tag, heat); return {};
        case OccupiedCoolingSetpoint: to.Int(tag, cool); return {};
        case ControlSequenceOfOperation:
            to.Uint(tag, config.Heat && config.Cool ? 4 : config.Heat ? 2 : 0);
            return {};
        case SystemModeNow: to.Uint(tag, static_cast<uint8_t>(mode)); return {};
        case ThermostatRunningState: to.Uint(tag, running); return {};
        default: return im::Status::UnsupportedAttribute;
    }
}

Result<void> Thermostat::Write(const dm::Ctx&, uint32_t attribute, const dm::WriteValue& value) {
    // The setpoint of an absent side fails these tests and ends as UnsupportedWrite.
    if (attribute == OccupiedHeatingSetpoint && config.Heat) return writeSetpoint(true, value);
    if (attribute == OccupiedCoolingSetpoint && config.Cool) return writeSetpoint(false, value);
    if (attribute == SystemModeNow) return writeMode(value);
    if (attribute != ControlSequenceOfOperation) return im::Status::UnsupportedWrite;
    TRY(WrittenUint(value, 5));  // fixed by the device: any valid sequence is accepted and ignored
    return {};
}

Result<void> Thermostat::writeSetpoint(bool heating, const dm::WriteValue& value) {
    TRY(const auto wanted, temperature(value));
    const auto range = Limits(heating);
    // A written value outside the limits is refused, not clamped: with the default limits, 3100
    // for heating is a ConstraintError, while SetSetpoint would store 3000.
    if (wanted < range.Min || wanted > range.Max) return im::Status::ConstraintError;
    SetSetpoint(heating, wanted);
    if (OnSetpoint) OnSetpoint(heating, wanted);
    return {};
}

Result<void> Thermostat::writeMode(const dm::WriteValue& value) {
    // The maximum keeps the number within the enum's uint8_t. Without it, 259 would be cast to 3
    // and pass as Cool.
    TRY(const auto number, WrittenUint(value, 255));
    const auto wanted = static_cast<SystemMode>(number);
    const auto& modes = config.Modes;
    // Off is accepted even when Modes doesn't list it.
    if (wanted != SystemMode::Off && std::ranges::find(modes, wanted) == modes.end()) {
        return im::Status::ConstraintError;
    }
    SetMode(wanted);
    if (OnMode) OnMode(wanted);
    return {};
}

// Shifts one setpoint or both, and clamps at the limits where a write would be refused. A request
// for both sides moves the one that exists; a request for just the absent side is an
// InvalidCommand.
Result<dm::Response> Thermostat::Invoke(const dm::Ctx&, uint32_t command, const tlv::Node& fields) {
    if (command != setpointRaiseLower) return im::Status::UnsupportedCommand;
    Args args(fields);
    const auto side = args.Uint<uint8_t>(0, 2);  // heat, cool or both
    const int64_t tenths = args.Int(1, -128, 127);
    TRY(args.Err());
    const bool heating = side != 1 && config.Heat;
    const bool cooling = side != 0 && config.Cool;
    if (!heating && !cooling) return im::Status::InvalidCommand;

    // Filled under the lock and worked off after it, so that OnSetpoint may call methods that take
    // the mutex, such as Setpoints.
    std::vector<std::pair<bool, int16_t>> changes;
    {
        const MutexLock lock(mutex);
        for (const bool which : {true, false}) {
            if (which ? !heating : !cooling) continue;
            int16_t& now = setpoint(which);
            // The field counts tenths of a degree and the setpoint hundredths: 2000 with -15 gives
            // 1850. The sum is formed in 64 bits and limited before it is narrowed to int16_t.
            const int16_t next = limited(now + tenths * 10, Limits(which));
            // A setpoint already at its limit stays as it is and gets no entry, so nobody is told.
            if (std::exchange(now, next) != next) changes.emplace_back(which, next);
        }
    }
    for (const auto& [which, value] : changes) {
        Subscribers().Changed({setpointAttribute(which)});
        if (OnSetpoint) OnSetpoint(which, value);
    }
    return dm::Response();
}

}  // namespace tarnwel::cluster
