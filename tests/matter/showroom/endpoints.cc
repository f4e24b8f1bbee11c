/*
 * Builds a bridge with made-up devices: endpoint 1 is the aggregator, and each row of a table
 * becomes an endpoint below it. Helper functions make the clusters peculiar to a kind of device
 * and give them plausible first values. The clusters that the devices have in common are added in
 * the loop. Callbacks stand in for hardware by reporting the wanted state straight back.
 */
#include "tests/matter/showroom/endpoints.h"

#include <memory>
#include <utility>

#include "matter/cluster/basic_information.h"
#include "matter/cluster/color_control.h"
#include "matter/cluster/door_lock.h"
#include "matter/cluster/identify.h"
#include "matter/cluster/level_control.h"
#include "matter/cluster/on_off.h"
#include "matter/cluster/sensors.h"
#include "matter/cluster/switch.h"
#include "matter/cluster/thermostat.h"
#include "matter/cluster/valve_control.h"

namespace tarnwel {

namespace {

using clusters = std::vector<std::shared_ptr<dm::Cluster>>;

constexpr uint16_t aggregator = 1;

// The clusters for level and colour get the same OnOff object that the endpoint lists, so that
// they work with one on/off state.
clusters light(Clock& clock, bool dimmed, bool colored) {
    const auto onOff = std::make_shared<cluster::OnOff>(false, clock);
    clusters own{onOff};
    if (dimmed) own.push_back(cluster::LevelControl::New(onOff, 254, clock));
    if (colored) {
        own.push_back(std::make_shared<cluster::ColorControl>(onOff, true, 153, 500,
                                                              cluster::Color(), clock));
    }
    return own;
}

clusters thermostat() {
    const auto own = std::make_shared<cluster::Thermostat>(cluster::ThermostatConfig{
        .Heat = true, .Modes = {cluster::SystemMode::Heat}, .Running = true});
    // In hundredths of a degree: 2150 is 21.5 °C.
    own->SetLocalTemperature(2150);
    return {own};
}

clusters valve(Clock& clock) {
    const auto own = std::make_shared<cluster::ValveControl>(clock);
    own->Report(cluster::ValveState::Closed);
    // The callbacks hold a plain pointer, since a shared one would make the cluster own itself and
    // it would never be freed. The pointer is valid as long as the cluster that holds the
    // callback. The clock is held by reference and must outlive the valve.
    own->OnOpen = [at = own.get(), &clock](cluster::ValveControl::Seconds time) {
        at->Report(cluster::ValveState::Open);
        // Without a time the valve stays open until it is told to close. With 60 it is set to
        // close 60 seconds from now on the monotonic clock, which changes of the wall time don't
        // move.
        if (time) at->CloseAt(clock.Now().Mono + std::chrono::seconds(*time), *time);
    };
    own->OnClose = [at = own.get()] { at->Report(cluster::ValveState::Closed); };
    return {own};
}

clusters lock(Clock& clock) {
    const auto own =
        std::make_shared<cluster::DoorLock>(uint8_t{0}, cluster::LockState::Locked, clock);
    own->OnLock = [at = own.get()](const auto&) { at->SetState(cluster::LockState::Locked); };
    own->OnUnlock = [at = own.get()](const auto&) { at->SetState(cluster::LockState::Unlocked); };
    return {own};
}

clusters climate(bool humid) {
    if (humid) {
        const auto own = std::make_shared<cluster::RelativeHumidityMeasurement>();
        own->SetPercent(48.5);
        return {own};
    }
    const auto own = std::make_shared<cluster::TemperatureMeasurement>();
    own->SetCelsius(21.5);
    return {own};
}

}  // namespace

std::vector<dm::Endpoint> ShowroomEndpoints(const device::Device& device, Clock& clock) {
    // The order of the rows decides the endpoint IDs. Controllers remember devices by these, so a
    // new row belongs at the end.
    const struct {
        const char* name;
        uint32_t type;
        clusters own;
    } devices[] = {
        {"Plug", 0x010A, light(clock, false, false)},
        {"Dimmer", 0x0101, light(clock, true, false)},
        {"Colour", 0x010D, light(clock, true, true)},
        {"Button", 0x000F, {std::make_shared<cluster::Switch>()}},
        {"Contact", 0x0015, {std::make_shared<cluster::BooleanState>(true)}},
        {"Motion", 0x0107, {std::make_shared<cluster::OccupancySensing>(false)}},
        {"Temperature", 0x0302, climate(false)},
        {"Humidity", 0x0307, climate(true)},
        {"Thermostat", 0x0301, thermostat()},
        {"Valve", 0x0042, valve(clock)},
        {"Lock", 0x000A, lock(clock)},
    };
    dm::Endpoint first;
    first.ID = aggregator;
    first.DeviceTypes = {{0x000E, 2}};
    std::vector<dm::Endpoint> all{first};
    for (const auto& one : devices) {
        dm::Endpoint next;
        // `all` already holds the aggregator, so the first row, Plug, gets 1 + 1 = 2 and the
        // eleventh, Lock, gets 12.
        next.ID = static_cast<uint16_t>(all.size() + 1);
        next.Parent = aggregator;
        // The second type marks the endpoint as a bridged device, in addition to what it is.
        next.DeviceTypes = {{one.type, 3}, {0x0013, 3}};
        const auto identify = std::make_shared<cluster::Identify>(clock);
        next.Clusters = one.own;
        next.Clusters.push_back(identify);
        // Groups has to know whether its own endpoint is identifying, because a controller can add
        // a group on that condition. The captured pointer keeps this Identify alive for the
        // callback.
        next.Clusters.push_back(device.Groups([identify] { return identify->Identifying() > 0; }));
        next.Clusters.push_back(std::make_shared<cluster::BridgedDeviceBasicInformation>(
            "Trial", one.name, one.name, one.name));
        all.push_back(std::move(next));
    }
    return all;
}

}  // namespace tarnwel
