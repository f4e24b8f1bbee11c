#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "homekit/hap/builder.h"
#include "internal/driver/kit/hold.h"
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

// How long the cloud's answers to polls may be older than its events. The second poll after a write
// comes later.
inline constexpr Duration AnswersLag = std::chrono::seconds(12);

// A sensor or a lock of a type that has a KindName. Any thread may call it.
class Sensor {
public:
    // Adds its services. `clock` must outlive it.
    Sensor(hap::Builder& builder, const SavedSensor& saved, Clock& clock);

    // To be called when it is built. HomeKit gives locks no fault, so until one was heard it is
    // unreachable.
    void Join(hap::AccessoryPtr built);

    void Ask();  // before the question that Show answers
    void Show(const SensorInfo& info, bool systemFaulted);
    void SetFault(bool fault) const;

    // Of events. Each is false, or does nothing, for another kind of sensor.
    bool ShowMotion();
    void ReportLock(int state);

    driver::Hold* LockTarget();  // null unless it is a lock

private:
    void setOnAll(hap::TypeCode flag, bool value) const;
    void showLock(int state, void (driver::Hold::*tell)(const hap::Value&));
    void endMotion();

    const SensorType type;
    Clock& clock;
    driver::Hold reading;              // the main one
    hap::CharacteristicPtr coReading;  // of a combined detector
    std::optional<driver::Hold> lockTarget;
    std::vector<hap::ServicePtr> services;
    hap::AccessoryPtr accessory;

    Mutex mutex;
    MonoTime motionUntil GUARDED_BY(mutex);
    Timer motionEnd{clock, [this] { endMotion(); }};
};

}  // namespace tarnwel::simplisafe
