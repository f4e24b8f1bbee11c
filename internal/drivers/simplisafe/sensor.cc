#include "internal/drivers/simplisafe/sensor.h"

#include <algorithm>
#include <cmath>

namespace tarnwel::simplisafe {
namespace {

namespace service = hap::service;
using Status = const SensorStatus&;

constexpr Duration motionHold = std::chrono::seconds(10);

hap::Value celsius(Status status) {
    if (!status.Fahrenheit) return {};
    return std::round((*status.Fahrenheit - 32) * 50 / 9) / 10;
}

int lockState(Status status) {
    if (status.LockJamState != 0) return lock::Jammed;
    const int reported = status.LockState.value_or(-1);
    if (reported == 1) return lock::Secured;
    if (reported == 0 || reported == 2) return lock::Unsecured;
    return lock::Unknown;
}

// A reading that the answer lacks says nothing.
hap::Value either(std::optional<bool> one, std::optional<bool> other = {}) {
    if (!one && !other) return {};
    return int{one.value_or(false) || other.value_or(false)};
}

template <const auto& Maker>
hap::CharacteristicPtr make() {
    return Maker();
}

struct kind {
    SensorType type;
    std::string_view name;
    std::string_view label;
    hap::TypeCode service;
    hap::CharacteristicPtr (*reading)();
    // Returns the main reading, or nothing to keep the last value. Null if only events report it.
    hap::Value (*value)(Status);
};

constexpr kind kinds[] = {
    {SensorType::Motion, "Motion Sensor", "Motion sensor", service::MotionSensor,
     make<hap::MotionDetected>, nullptr},
    {SensorType::NewerMotion, "Motion Sensor", "Motion sensor", service::MotionSensor,
     make<hap::MotionDetected>, nullptr},
    {SensorType::Entry, "Entry Sensor", "Door or window sensor", service::ContactSensor,
     make<hap::ContactState>, [](Status s) { return either(s.Triggered); }},
    {SensorType::GlassBreak, "Glass Break Sensor", "Glass-break sensor", service::MotionSensor,
     make<hap::MotionDetected>, [](Status s) { return either(s.Triggered); }},
    {SensorType::CO, "CO Detector", "Carbon monoxide alarm", service::CarbonMonoxideSensor,
     make<hap::CODetected>, [](Status s) { return either(s.Triggered, s.COTriggered); }},
    {SensorType::Smoke, "Smoke Detector", "Smoke alarm", service::SmokeSensor,
     make<hap::SmokeDetected>, [](Status s) { return either(s.Triggered, s.SmokeTriggered); }},
    {SensorType::SmokeAndCO, "Smoke and CO Detector", "Smoke and carbon monoxide alarm",
     service::SmokeSensor, make<hap::SmokeDetected>,
     [](Status s) { return either(s.SmokeTriggered); }},
    {SensorType::Water, "Water Sensor", "Leak sensor", service::LeakSensor, make<hap::LeakDetected>,
     [](Status s) { return either(s.Triggered); }},
    {SensorType::Temperature, "Temperature Sensor", "Temperature sensor",
     service::TemperatureSensor, make<hap::CurrentTemperature>, celsius},
    {SensorType::Lock, "Smart Lock", "Lock", service::LockMechanism, make<hap::LockCurrentState>,
     [](Status s) { return hap::Value(lockState(s)); }},
};

kind kindOf(SensorType type) {
    const auto* found = std::ranges::find(kinds, type, &kind::type);
    return found == std::end(kinds) ? kind{} : *found;
}

}  // namespace

std::string_view KindName(SensorType type) { return kindOf(type).name; }
std::string_view KindLabel(SensorType type) { return kindOf(type).label; }
bool IsPolled(SensorType type) { return kindOf(type).value != nullptr; }

Sensor::Sensor(hap::Builder& builder, const SavedSensor& saved, Clock& clock)
    : type(saved.Type), clock(clock), reading(clock, kindOf(type).reading(), {}, AnswersLag) {
    const auto name = saved.Label();
    std::vector all{hap::Name(name), reading.Char};
    if (type == SensorType::Lock) {
        lockTarget.emplace(clock, hap::LockTargetState(), driver::Hold::CloudPatience, AnswersLag);
        all.push_back(lockTarget->Char);
    } else {
        all.push_back(hap::StatusFault());
        all.push_back(hap::StatusLowBattery());
    }
    services.push_back(builder.AddPrimary("main", kindOf(type).service, std::move(all)));
    if (type != SensorType::SmokeAndCO) return;

    coReading = hap::CODetected();
    services.push_back(builder.Add(
        "co", service::CarbonMonoxideSensor,
        {hap::Name(name + " CO"), coReading, hap::StatusFault(), hap::StatusLowBattery()}));
}

void Sensor::Join(hap::AccessoryPtr built) {
    accessory = std::move(built);
    accessory->Await();
    if (!IsPolled(type)) motionEnd.Set(motionHold);  // of the last run's motion
}

void Sensor::Ask() {
    reading.Ask();
    if (lockTarget) lockTarget->Ask();
}

void Sensor::Show(const SensorInfo& info) {
    const auto& status = info.Status;
    setOnAll(hap::characteristic::StatusLowBattery, info.Flags.LowBattery || status.LockLowBattery);
    if (IsPolled(type)) {
        const auto value = kindOf(type).value(status);
        if (lockTarget) {
            showLock(static_cast<int>(value.WholeOr()), &driver::Hold::Answer);
        } else if (!value.IsNothing()) {
            reading.Answer(value);
        }
        if (coReading && status.COTriggered) coReading->SetValue(int{*status.COTriggered});
    }
    setOnAll(hap::characteristic::StatusFault, status.Malfunction);
    info.Flags.Offline ? accessory->Lost() : accessory->Answered();
}

void Sensor::setOnAll(hap::TypeCode flag, bool value) const {
    for (const auto& part : services) {
        if (const auto characteristic = part->Char(flag)) characteristic->SetValue(int{value});
    }
}

bool Sensor::ShowMotion() {
    if (IsPolled(type)) return false;
    const MutexLock lock(mutex);
    motionUntil = clock.Now().Mono + motionHold;
    motionEnd.SetAt(motionUntil);
    reading.Report(true);
    return true;
}

void Sensor::endMotion() {
    const MutexLock lock(mutex);
    if (clock.Now().Mono >= motionUntil) reading.Report(false);
}

void Sensor::ReportLock(int state) { showLock(state, &driver::Hold::Report); }

void Sensor::showLock(int state, void (driver::Hold::*tell)(const hap::Value&)) {
    if (!lockTarget) return;
    (reading.*tell)(state);
    if (state == lock::Secured || state == lock::Unsecured) ((*lockTarget).*tell)(state);
}

driver::Hold* Sensor::LockTarget() { return lockTarget ? &*lockTarget : nullptr; }

}  // namespace tarnwel::simplisafe
