#pragma once

#include <optional>

#include "matter/cluster/reporting.h"

namespace tarnwel::cluster {

// Sensors: their owner sets the value, controllers read it and subscribe to it. Any thread may call
// them. The first two may start without a known state; setting it for the first time is then no
// event.

// A contact, open or closed.
class BooleanState final : public Reporting {
public:
    // Matter can't say that the state is unknown. So it reads as the given one until it is set.
    explicit BooleanState(bool state, bool isKnown = true) : state(state), isKnown(isKnown) {}

    bool State() const;
    void Set(bool state);

    const dm::Info& Info() const override;
    Result<void> Read(const dm::Ctx&, uint32_t attribute, tlv::Writer& to, tlv::Tag tag) override;

private:
    bool state GUARDED_BY(mutex);
    bool isKnown GUARDED_BY(mutex);
};

class OccupancySensing final : public Reporting {
public:
    // Without a state it reads as false.
    explicit OccupancySensing(std::optional<bool> occupied) : occupied(occupied) {}

    bool Occupied() const;
    void Set(bool occupied);

    const dm::Info& Info() const override;
    Result<void> Read(const dm::Ctx&, uint32_t attribute, tlv::Writer& to, tlv::Tag tag) override;

private:
    std::optional<bool> occupied GUARDED_BY(mutex);
};

// A temperature as the clusters report it; nothing for NaN.
std::optional<int16_t> CelsiusHundredths(double celsius);

// Reported in hundredths of a degree Celsius; unknown until it is set.
class TemperatureMeasurement final : public Reporting {
public:
    // The range that the sensor can measure; both 0: unknown.
    explicit TemperatureMeasurement(int16_t min = 0, int16_t max = 0) : Min(min), Max(max) {}

    const int16_t Min;
    const int16_t Max;

    void SetCelsius(double celsius);  // NaN means unknown

    const dm::Info& Info() const override;
    Result<void> Read(const dm::Ctx&, uint32_t attribute, tlv::Writer& to, tlv::Tag tag) override;

private:
    std::optional<int16_t> value GUARDED_BY(mutex);
};

// Reported in hundredths of a percent; unknown until it is set.
class RelativeHumidityMeasurement final : public Reporting {
public:
    void SetPercent(double percent);  // NaN means unknown

    const dm::Info& Info() const override;
    Result<void> Read(const dm::Ctx&, uint32_t attribute, tlv::Writer& to, tlv::Tag tag) override;

private:
    std::optional<uint16_t> value GUARDED_BY(mutex);
};

}  // namespace tarnwel::cluster
