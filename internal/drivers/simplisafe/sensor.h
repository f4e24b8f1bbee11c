#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "homekit/hap/builder.h"
#include "internal/driver/kit/hold.h"
#include "internal/drivers/simplisafe/account.h"

namespace tarnwel::simplisafe {

// Both are empty for a type that isn't shown in Home.
std::string_view KindName(SensorType type);   // the product: "Entry Sensor"
std::string_view KindLabel(SensorType type);  // for the page: "Door or window sensor"

bool IsPolled(SensorType type);  // its state comes with polls, not with events

// Values of a lock's current state. Its target has only the first two.
namespace lock {
inline constexpr int Unsecured = 0;
inline constexpr int Secured = 1;
inline constexpr int Jammed = 2;
inline constexpr int Unknown = 3;
}  // namespace lock

// For this long, the cloud's answers to polls may be older than its events. The second poll after a
// write comes later than that.
inline constexpr Duration AnswersLag = std::chrono::seconds(12);

// A sensor or a lock of a type that has a KindName. Any thread may call it.
class Sensor {
public:
    // Adds its services. `clock` must outlive it.
    Sensor(hap::Builder& builder, const SavedSensor& saved, Clock& clock);

    void Join(hap::AccessoryPtr built);  // call it when the accessory is built

    void Ask();  // call before the request that Show answers
    void Show(const SensorInfo& info);

    // For events. Other kinds of sensors ignore them; ShowMotion then returns false.
    bool ShowMotion();
    void ReportLock(int state);

    driver::Hold* LockTarget();  // null unless it is a lock

private:
    void setOnAll(hap::TypeCode flag, bool value) const;
    void showLock(int state, void (driver::Hold::*tell)(const hap::Value&));
    void endMotion();

    const SensorType type;
    Clock& clock;
    driver::Hold reading;              // the main reading
    hap::CharacteristicPtr coReading;  // only in a combined detector
    std::optional<driver::Hold> lockTarget;
    std::vector<hap::ServicePtr> services;
    hap::AccessoryPtr accessory;

    Mutex mutex;
    MonoTime motionUntil GUARDED_BY(mutex);
    Timer motionEnd{clock, [this] { endMotion(); }};
};

}  // namespace tarnwel::simplisafe
