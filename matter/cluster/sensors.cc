/*
 * Holds the last value of four kinds of sensor and tells subscribers when it changes. Each setter
 * compares and stores under the mutex and reports after releasing it, because `Subscribers` locks
 * the same mutex. The contact and the occupancy sensor also emit an event, except for their first
 * known state. Temperature and humidity are converted to hundredths first and go through `Store`,
 * so changes too small to show aren't reported.
 */
#include "matter/cluster/sensors.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "matter/cluster/toolkit.h"

namespace tarnwel::cluster {

namespace {

enum Attribute : uint32_t {
    Value = 0x0000,  // the first of each sensor here
    Minimum = 0x0001,
    Maximum = 0x0002,
};
constexpr uint32_t sensorType = 0x0001;
constexpr uint32_t sensorTypeBitmap = 0x0002;
constexpr uint32_t changedEvent = 0x00;

// Hundredths, clamped and then rounded to the nearest, halves away from zero.
template <class Number>
std::optional<Number> hundredths(double value, double min, double max) {
    // NaN would pass through the clamp, and `lround` has no defined result for it. The empty value
    // is read as null.
    if (std::isnan(value)) return {};
    // Clamping comes before the cast so that the number fits its type: 400 degrees is 40000, too
    // much for int16_t, and becomes 32766.
    return static_cast<Number>(std::lround(std::clamp(value * 100, min, max)));
}

}  // namespace

const dm::Info& BooleanState::Info() const {
    static const dm::Info info{.ID = 0x0045, .Attributes = {{Value}}, .Events = {{changedEvent}}};
    return info;
}

bool BooleanState::State() const {
    const MutexLock lock(mutex);
    return state;
}

void BooleanState::Set(bool next) {
    bool wasKnown = false;
    {
        const MutexLock lock(mutex);
        // Set before the early return, so that a first value equal to the assumed one also makes
        // the state known. After an unknown false, Set(false) reports nothing, and a later
        // Set(true) does emit the event.
        wasKnown = std::exchange(isKnown, true);
        if (std::exchange(state, next) == next) return;
    }
    Subscribers().Changed({Value});
    if (!wasKnown) return;
    Subscribers().Emit(changedEvent, dm::Priority::Info,
                       Struct([next](tlv::Writer& data) { data.Bool(0, next); }));
}

Result<void> BooleanState::Read(const dm::Ctx&, uint32_t attribute, tlv::Writer& to, tlv::Tag tag) {
    if (attribute != Value) return im::Status::UnsupportedAttribute;
    to.Bool(tag, State());
    return {};
}

const dm::Info& OccupancySensing::Info() const {
    static const dm::Info info{.ID = 0x0406,
                               .Revision = 5,
                               .FeatureMap = 0x2,  // passive infrared
                               .Attributes = {{Value}, {sensorType}, {sensorTypeBitmap}},
                               .Events = {{changedEvent}}};
    return info;
}

bool OccupancySensing::Occupied() const {
    const MutexLock lock(mutex);
    return occupied.value_or(false);
}

void OccupancySensing::Set(bool next) {
    std::optional<bool> before;
    {
        const MutexLock lock(mutex);
        before = std::exchange(occupied, next);
    }
    // An empty `before` equals neither true nor false. So the first value is always reported, even
    // a false that already read as false.
    if (before == next) return;
    Subscribers().Changed({Value});
    if (!before) return;
    Subscribers().Emit(changedEvent, dm::Priority::Info, StructOf(next ? 1 : 0));
}

Result<void> OccupancySensing::Read(const dm::Ctx&, uint32_t attribute, tlv::Writer& to,
                                    tlv::Tag tag) {
    switch (attribute) {
        case Value: to.Uint(tag, Occupied() ? 1 : 0); return {};
        case sensorType: to.Uint(tag, 0); return {};
        case sensorTypeBitmap: to.Uint(tag, 1); return {};
        default: return im::Status::UnsupportedAttribute;
    }
}

const dm::Info& TemperatureMeasurement::Info() const {
    static const dm::Info info{
        .ID = 0x0402, .Revision = 4, .Attributes = {{Value}, {Minimum}, {Maximum}}};
    return info;
}

std::optional<int16_t> CelsiusHundredths(double celsius) {
    return hundredths<int16_t>(celsius, -27315, 32766);
}

void TemperatureMeasurement::SetCelsius(double celsius) {
    // `Store` compares the rounded values: 20 and 20.001 are both 2000, so the second isn't
    // reported. NaN after a number is a change, to null.
    Store(Value, &TemperatureMeasurement::value, CelsiusHundredths(celsius));
}

Result<void> TemperatureMeasurement::Read(const dm::Ctx&, uint32_t attribute, tlv::Writer& to,
                                          tlv::Tag tag) {
    const MutexLock lock(mutex);
    const auto limit = [&](int16_t which) {
        // One limit other than 0 makes both valid: a range from 0 to 5000 reports its minimum as
        // 0, not as null.
        return Min != 0 || Max != 0 ? std::optional(which) : std::nullopt;
    };
    switch (attribute) {
        case Value: WriteNullableInt(to, tag, value); return {};
        case Minimum: WriteNullableInt(to, tag, limit(Min)); return {};
        case Maximum: WriteNullableInt(to, tag, limit(Max)); return {};
        default: return im::Status::UnsupportedAttribute;
    }
}

const dm::Info& RelativeHumidityMeasurement::Info() const {
    static const dm::Info info{
        .ID = 0x0405, .Revision = 3, .Attributes = {{Value}, {Minimum}, {Maximum}}};
    return info;
}

void RelativeHumidityMeasurement::SetPercent(double percent) {
    Store(Value, &RelativeHumidityMeasurement::value, hundredths<uint16_t>(percent, 0, 10000));
}

Result<void> RelativeHumidityMeasurement::Read(const dm::Ctx&, uint32_t attribute, tlv::Writer& to,
                                               tlv::Tag tag) {
    // The three attributes are numbered 0 to 2 without a gap, so one comparison finds the
    // unsupported ones.
    if (attribute > Maximum) return im::Status::UnsupportedAttribute;
    const MutexLock lock(mutex);
    // Both limits read as null here, whatever the value is.
    WriteNullable(to, tag, attribute == Value ? value : std::nullopt);
    return {};
}

}  // namespace tarnwel::cluster
