/*
 * Translates between Home's nested type-length-value messages and a Schedule, and computes the
 * curve's value at a given time. ParseControl refuses what At couldn't work with, so a parsed
 * schedule has at least two entries, finite numbers, times that aren't negative and an ordered
 * brightness range. Update writes a schedule in the form that ParseControl reads, which is how one
 * survives a restart; the answers to Home are built from the same parts.
 */
#include "homekit/adaptive/schedule.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>
#include <utility>

#include "homekit/tlv8/tlv8.h"

namespace tarnwel::adaptive {

namespace {

using std::chrono::milliseconds;
using tlv8::Items;

// Stands between two items of the same type, which a reader would otherwise join into one value.
constexpr uint8_t separator = 0;

// Real numbers are 32-bit floats, little-endian. Anything else counts as missing.
std::optional<double> real(const Items& in, uint8_t type) {
    const auto value = in.GetOrEmpty(type);
    if (value.size() != 4) return {};
    const auto single = std::bit_cast<float>(ReadLittle<uint32_t>(value));
    return std::isfinite(single) ? std::optional<double>(single) : std::nullopt;
}

// Half of the longest duration, so that two of them can be added.
constexpr uint64_t maxMilliseconds = std::numeric_limits<int64_t>::max() / 1'000'000 / 2;

// A time that doesn't fit into a duration counts as missing too.
std::optional<Duration> time(const Items& in, uint8_t type) {
    const auto value = in.Uint(type);
    // The limit is 4,611,686,018,427 ms, about 146 years, so the conversion below can't overflow.
    if (!value || *value > maxMilliseconds) return {};
    return milliseconds(*value);
}

// A missing item reads as one without content, so the checks on what should be in it refuse the
// message: without a curve, for example, there are fewer than two entries.
Result<Items> inside(const Items& in, uint8_t type) { return tlv8::Decode(in.GetOrEmpty(type)); }

// Parts of a millisecond are dropped, and a negative time is written as 0.
tlv8::Item timeItem(uint8_t type, Duration time) {
    const auto whole = std::chrono::duration_cast<milliseconds>(time).count();
    return tlv8::Uint(type, whole > 0 ? static_cast<uint64_t>(whole) : 0);
}

Bytes fourOctets(uint32_t value) {
    Bytes octets;
    AppendLittle(octets, value);
    return octets;
}

Bytes realOctets(double value) {
    return fourOctets(std::bit_cast<uint32_t>(static_cast<float>(value)));
}

Bytes wrapped(uint8_t type, const Bytes& value) { return tlv8::Encode({{type, value}}); }

// Types of the items, and how they are nested:
//
//     configuration  1 instance id, 2 parameters, 3 on, 5 curve, 6 update and 8 notify interval
//     parameters     1 ID, 2 Start, 3 ID3
//     curve          1 entry (many), 2 instance id of the brightness, 3 its range (1 min, 2 max)
//     entry          1 factor, 2 mireds, 3 transition, 4 hold of the entry before

Result<void> readCurve(const Items& curve, Schedule& schedule) {
    for (const auto octets : curve.All(1)) {
        TRY(const auto entry, tlv8::Decode(octets));
        const auto factor = real(entry, 1);
        const auto mired = real(entry, 2);
        const auto transition = time(entry, 3);
        if (!factor || !mired || !transition) return ErrMalformed;
        // Item 4 tells how long the entry before keeps its value, so it is stored there: an hour
        // in the second entry becomes the first one's Hold. In the first entry it is ignored, and
        // the last entry's Hold stays zero.
        if (!schedule.Curve.empty()) {
            schedule.Curve.back().Hold = time(entry, 4).value_or(Duration());
        }
        schedule.Curve.push_back({*mired, *factor, *transition, {}});
    }
    // At moves between an entry and the one after it, so a single entry would never give a value.
    if (schedule.Curve.size() < 2) return ErrMalformed;
    schedule.AdjustIID = curve.Uint(2).value_or(0);
    TRY(const auto range, inside(curve, 3));
    const auto min = range.Uint(1);
    const auto max = range.Uint(2);
    if (!min || !max || *max < *min) return ErrMalformed;
    schedule.MinBrightness = static_cast<uint32_t>(*min);
    schedule.MaxBrightness = static_cast<uint32_t>(*max);
    return {};
}

// Update without Next is how the caller learns that adaptive lighting is to be switched off.
Result<void> readConfiguration(const Items& in, Control& control) {
    control.Update = in.Uint(1);
    if (!control.Update) return ErrMalformed;
    if (in.Uint(3).value_or(0) == 0) return {};  // off: the other items don't matter

    Schedule schedule;
    schedule.IID = *control.Update;
    TRY(const auto parameters, inside(in, 2));
    schedule.ID = Copy(parameters.GetOrEmpty(1));
    schedule.Start = Copy(parameters.GetOrEmpty(2));
    schedule.ID3 = Copy(parameters.GetOrEmpty(3));
    // Only the length is checked; the octets go back to Home unchanged.
    if (schedule.Start.size() != 8) return ErrMalformed;
    const auto update = time(in, 6);
    // With an interval of zero Run wouldn't pause between steps, so the default stays. A notify
    // interval of zero is allowed and lets each changed value be sent.
    if (update && *update > Duration()) schedule.UpdateInterval = *update;
    schedule.NotifyInterval = time(in, 8).value_or(schedule.NotifyInterval);
    TRY(const auto curve, inside(in, 5));
    TRY(readCurve(curve, schedule));
    control.Next = std::move(schedule);
    return {};
}

Bytes parameters(const Schedule& schedule) {
    Items items = {{1, schedule.ID}, {2, schedule.Start}};
    if (!schedule.ID3.empty()) items.push_back({3, schedule.ID3});
    return tlv8::Encode(items);
}

// The reverse of readCurve: each entry's Hold is written into the entry after it, and the first
// one gets 0.
Bytes curve(const Schedule& schedule) {
    Items items;
    Duration hold{};
    for (const auto& entry : schedule.Curve) {
        if (!items.empty()) items.push_back({separator, {}});
        items.push_back({1, tlv8::Encode({{1, realOctets(entry.Factor)},
                                          {2, realOctets(entry.Mired)},
                                          timeItem(3, entry.Transition),
                                          timeItem(4, hold)})});
        hold = entry.Hold;
    }
    items.push_back(tlv8::Uint(2, schedule.AdjustIID));
    items.push_back({3, tlv8::Encode({{1, fourOctets(schedule.MinBrightness)},
                                      {2, fourOctets(schedule.MaxBrightness)}})});
    return tlv8::Encode(items);
}

Bytes configuration(const Schedule& schedule) {
    return tlv8::Encode({tlv8::Uint(1, schedule.IID),
                         {2, parameters(schedule)},
                         tlv8::Byte(3, 1),
                         {5, curve(schedule)},
                         timeItem(6, schedule.UpdateInterval),
                         timeItem(8, schedule.NotifyInterval)});
}

}  // namespace

Bytes Supported(uint64_t brightness, uint64_t colorTemperature) {
    const auto transition = [](uint64_t iid, uint8_t type) {
        return tlv8::Encode({tlv8::Uint(1, iid), tlv8::Byte(2, type)});
    };
    return tlv8::Encode(
        {{1, transition(brightness, 1)}, {separator, {}}, {1, transition(colorTemperature, 2)}});
}

// The two octets 02 00: an update answer without a status.
Bytes OffAnswer() { return wrapped(2, {}); }

// A message may hold a read, an update or both, but not neither. An error in one part refuses the
// whole message.
Result<Control> ParseControl(ByteView octets) {
    Control control;
    TRY(const auto request, tlv8::Decode(octets));
    if (request.Get(1)) {
        TRY(const auto read, inside(request, 1));
        control.Read = read.Uint(1);
        if (!control.Read) return ErrMalformed;
    }
    if (request.Get(2)) {
        TRY(const auto update, inside(request, 2));
        if (!update.Get(1)) return ErrMalformed;
        TRY(const auto next, inside(update, 1));
        TRY(readConfiguration(next, control));
    }
    if (!control.Read && !control.Update) return ErrMalformed;
    return control;
}

std::optional<double> Schedule::At(Duration offset, double brightness) const {
    // `offset` is relative to the start of each entry's transition. We subtract durations and never
    // add them up, so a hostile schedule can't make them overflow.
    for (size_t i = 0; i + 1 < Curve.size(); i++) {
        const auto& entry = Curve[i];
        const auto& next = Curve[i + 1];
        // Can only be true for the first entry, since later rounds begin with an offset beyond the
        // next transition. It also catches negative offsets before anything is subtracted from
        // them.
        if (offset < entry.Transition) return {};
        offset -= entry.Transition;
        // The exact end still belongs to this entry, so the last value of the curve is given once
        // the full time has passed, and nothing after it.
        if (offset > entry.Hold + next.Transition) {
            // What remains counts from the start of the next entry's transition, as the next round
            // expects.
            offset -= entry.Hold;
            continue;
        }
        double mired = entry.Mired;
        double factor = entry.Factor;
        // During the hold the entry's own value stands. Afterwards it moves evenly to the next:
        // from 400 to 200 in an hour, 15 minutes give a ratio of 0.25 and 350 mireds.
        if (offset > entry.Hold || entry.Hold == Duration()) {
            const auto way = static_cast<double>(next.Transition.count());
            const auto gone = static_cast<double>((offset - entry.Hold).count());
            // A transition of no length jumps to the next value at once, where a division by zero
            // would give no number.
            const double ratio = way > 0 ? gone / way : 1;
            mired += ratio * (next.Mired - mired);
            factor += ratio * (next.Factor - factor);
        }
        // The brightness counts only within the schedule's range. At factor 0.25, brightness 2
        // adds 0.5 mireds if the range includes it.
        const double counted = std::min(std::max(brightness, static_cast<double>(MinBrightness)),
                                        static_cast<double>(MaxBrightness));
        return mired + counted * factor;
    }
    return {};
}

Bytes Schedule::ReadAnswer() const { return wrapped(1, configuration(*this)); }
// The elapsed time is zero, since the schedule has only just arrived.
Bytes Schedule::UpdateAnswer() const { return wrapped(2, Status({})); }
// The two layers are the ones ParseControl opens: item 2 for the update, and item 1 in it for the
// configuration.
Bytes Schedule::Update() const { return wrapped(2, wrapped(1, configuration(*this))); }

Bytes Schedule::Status(Duration elapsed) const {
    return wrapped(
        1, tlv8::Encode({tlv8::Uint(1, IID), {2, parameters(*this)}, timeItem(3, elapsed)}));
}

}  // namespace tarnwel::adaptive
