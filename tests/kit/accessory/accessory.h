#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "base/mutex.h"
#include "homekit/hap/accessory.h"
#include "internal/bridge/bridge.h"

// Replaces the bridge and the controller in tests of drivers.
namespace tarnwel::kit {

// Gives ids as a new bridge does: accessories from 2, each device's blocks from 1.
class MemoryIDs : public bridge::IDs {
public:
    uint64_t AID(const std::string& device) override;
    uint64_t Block(const std::string& device, const std::string& part) override;
    Result<void> SetSetting(const std::string& name, int64_t value) override;
    int64_t Setting(const std::string& name, int64_t otherwise) override;

private:
    Mutex mutex;
    std::map<std::string, uint64_t> aids GUARDED_BY(mutex);
    std::map<std::string, std::map<std::string, uint64_t>> blocks GUARDED_BY(mutex);
    std::map<std::string, int64_t> settings GUARDED_BY(mutex);
};

std::string ValueText(const hap::Value& value);  // true, 21.5, "Lamp" with its quotes, null

// Everything that a controller learns about an accessory: its id with name, manufacturer, model,
// serial number and firmware, then the other services and their characteristics by instance id and
// type.
//
//     2: Lamp, MQTT, MQTT Lightbulb, 9f8e, 1.0.0
//     16 43 primary
//       17 25 bool pr,pw,ev = false
//       18 8 int pr,pw,ev percentage 0..100 step 1 = 100
std::string AccessoryText(const hap::Accessory& accessory);

// The stored values by instance id, without names and the information service: "17=false 18=100".
// Begins with "unreachable " if the accessory is.
std::string ValuesText(const hap::Accessory& accessory);

// Read and write like a controller. A read gives the value, a write "ok", and a failure of either
// its status: "-70402".
std::string ReadCharacteristic(const hap::Accessory& accessory, uint64_t iid);
std::string WriteCharacteristic(const hap::Accessory& accessory, uint64_t iid,
                                const hap::Value& value);

// Collects the events for a controller that has subscribed to everything. Any thread may call it.
class Events {
public:
    explicit Events(const hap::Accessory& accessory);

    std::string Take();  // those since the last call: "17=true 18=50"
    // Waits until this is the latest event. A value can be read before its event is sent. Gives
    // false after kit::Patience.
    [[nodiscard]] bool Await(std::string_view event) const;

private:
    struct recorder;
    const std::shared_ptr<recorder> recorded;
};

}  // namespace tarnwel::kit
