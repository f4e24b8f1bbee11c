#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "homekit/hap/builder.h"
#include "internal/drivers/simplisafe/account.h"

namespace tarnwel::simplisafe {

// Both are empty for a type that Home is not shown.
std::string_view KindName(SensorType type);   // the product's: "Entry Sensor"
std::string_view KindLabel(SensorType type);  // for the page: "Door or window sensor"

bool IsPolled(SensorType type);  // its state is in the list of sensors, and no event tells it

// Values of a lock's current state; the first two also of its target.
namespace lock {
inline constexpr int Unsecured = 0;
inline constexpr int Secured = 1;
inline constexpr int Jammed = 2;
inline constexpr int Unknown = 3;
}  // namespace lock

// A sensor or a lock of a type that has a KindName. Any thread may call it.
class Sensor {
public:
    // Adds its services. `clock` must outlive it.
    Sensor(hap::Builder& builder, const SavedSensor& saved, Clock& clock);

    void Show(const SensorInfo& info, bool systemFaulted) const;
    void SetFault(bool fault) const;

    // Of events. Each is false, or does nothing, for another kind of sensor.
    bool ShowMotion();
    void ShowLock(int state) const;

    hap::CharacteristicPtr LockCurrent() const;  // null unless it is a lock
    hap::CharacteristicPtr LockTarget() const;

private:
    void setOnAll(hap::TypeCode flag, bool value) const;
    void endMotion();

    const SensorType type;
    Clock& clock;
    hap::CharacteristicPtr reading;    // the main one
    hap::CharacteristicPtr coReading;  // of a combined detector
    std::vector<hap::ServicePtr> services;

    Mutex mutex;
    MonoTime motionUntil GUARDED_BY(mutex);
    Timer motionEnd{clock, [this] { endMotion(); }};
};

}  // namespace tarnwel::simplisafe
