#pragma once

#include <optional>
#include <vector>

#include "base/bytes.h"
#include "base/clock.h"
#include "base/result.h"

namespace tarnwel::adaptive {

inline constexpr ErrorKind ErrMalformed{"adaptive: malformed transition control"};

// One point of the curve. On the wire the hold time of a point is sent with the next one.
struct Entry {
    double Mired = 0;
    double Factor = 0;  // added to the temperature for each percent of brightness
    // The way from the point before, or from the beginning for the first point.
    Duration Transition{};
    Duration Hold{};  // how long this point stays
};

// The curve of colour temperatures over the day that Home sends to a bulb.
struct Schedule {
    uint64_t IID = 0;  // the characteristic that it drives
    Bytes ID;
    Bytes Start;               // 8 octets; kept as received, with ID and ID3
    Bytes ID3;                 // may be empty
    std::vector<Entry> Curve;  // two entries at least
    uint64_t AdjustIID = 0;    // the characteristic that shifts the curve
    uint32_t MinBrightness = 0;
    uint32_t MaxBrightness = 0;
    Duration UpdateInterval = std::chrono::seconds(60);
    Duration NotifyInterval = std::chrono::seconds(600);

    // The colour temperature in mireds at `offset` after the schedule arrived; none outside the
    // curve.
    std::optional<double> At(Duration offset, double brightness) const;

    Bytes ReadAnswer() const;
    Bytes UpdateAnswer() const;
    Bytes Status(Duration elapsed) const;  // what Home reads while the schedule runs
    Bytes Update() const;  // reads back as a request; used to keep a schedule over restarts
};

// The supported transitions of a bulb with these two characteristics.
Bytes Supported(uint64_t brightness, uint64_t colorTemperature);

// The answer to a request that switches adaptive lighting off.
Bytes OffAnswer();

// Home's request: it may ask for the schedule, bring a new one, or both.
struct Control {
    std::optional<uint64_t> Read;    // the characteristic whose schedule Home asks for
    std::optional<uint64_t> Update;  // the characteristic whose schedule is replaced
    std::optional<Schedule> Next;    // none switches adaptive lighting off
};
Result<Control> ParseControl(ByteView octets);

}  // namespace tarnwel::adaptive
