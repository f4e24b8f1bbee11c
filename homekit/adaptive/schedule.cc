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
using tlv8::Find;
using tlv8::Item;
using items = std::vector<Item>;

// Numbers in items: little-endian, of 1, 2, 4 or 8 octets; real ones are singles. Anything else
// counts as missing.

std::optional<uint64_t> number(const items& in, uint8_t type) {
    const auto* value = Find(in, type);
    if (value == nullptr) return {};
    switch (value->size()) {
        case 1: return (*value)[0];
        case 2: return ReadLittle<uint16_t>(*value);
        case 4: return ReadLittle<uint32_t>(*value);
        case 8: return ReadLittle<uint64_t>(*value);
        default: return {};
    }
}

std::optional<double> real(const items& in, uint8_t type) {
    const auto* value = Find(in, type);
    if (value == nullptr || value->size() != 4) return {};
    const auto single = std::bit_cast<float>(ReadLittle<uint32_t>(*value));
    return std::isfinite(single) ? std::optional<double>(single) : std::nullopt;
}

// Half of what a duration can hold, so that two of them can be added.
constexpr uint64_t mostMilliseconds = std::numeric_limits<int64_t>::max() / 1'000'000 / 2;

// A time that no duration can hold is malformed, not wrapped around.
std::optional<Duration> time(const items& in, uint8_t type) {
    const auto value = number(in, type);
    if (!value || *value > mostMilliseconds) return {};
    return milliseconds(*value);
}

Result<items> inside(const items& in, uint8_t type) {
    const auto* value = Find(in, type);
    return value != nullptr ? tlv8::Decode(*value) : items();
}

Bytes numberOctets(uint64_t value) {
    Bytes octets;
    if (value <= 0xFF) {
        AppendLittle(octets, static_cast<uint8_t>(value));
    } else if (value <= 0xFFFF) {
        AppendLittle(octets, static_cast<uint16_t>(value));
    } else if (value <= 0xFFFFFFFF) {
        AppendLittle(octets, static_cast<uint32_t>(value));
    } else {
        AppendLittle(octets, value);
    }
    return octets;
}

Bytes timeOctets(Duration time) {
    const auto whole = std::chrono::duration_cast<milliseconds>(time).count();
    return numberOctets(whole > 0 ? static_cast<uint64_t>(whole) : 0);
}

Bytes realOctets(double value) {
    Bytes octets;
    AppendLittle(octets, std::bit_cast<uint32_t>(static_cast<float>(value)));
    return octets;
}

Bytes fourOctets(uint32_t value) {
    Bytes octets;
    AppendLittle(octets, value);
    return octets;
}

Bytes wrapped(uint8_t type, const Bytes& value) { return tlv8::Writer().Add(type, value).Octets(); }

Result<void> readCurve(const items& curve, Schedule& schedule) {
    for (const auto& item : curve) {
        if (item.Type != 1) continue;
        TRY(const auto entry, tlv8::Decode(item.Value));
        const auto factor = real(entry, 1);
        const auto mired = real(entry, 2);
        const auto transition = time(entry, 3);
        if (!factor || !mired || !transition) return ErrMalformed;
        if (!schedule.Curve.empty())
            schedule.Curve.back().Hold = time(entry, 4).value_or(Duration());
        schedule.Curve.push_back({*mired, *factor, *transition, {}});
    }
    if (schedule.Curve.size() < 2) return ErrMalformed;
    schedule.AdjustIID = number(curve, 2).value_or(0);
    TRY(const auto range, inside(curve, 3));
    const auto least = number(range, 1);
    const auto most = number(range, 2);
    if (!least || !most || *most < *least) return ErrMalformed;
    schedule.MinBrightness = static_cast<uint32_t>(*least);
    schedule.MaxBrightness = static_cast<uint32_t>(*most);
    return {};
}

Result<void> readConfiguration(const items& in, Control& control) {
    control.Update = number(in, 1);
    if (!control.Update) return ErrMalformed;
    if (number(in, 3).value_or(0) == 0) return {};  // off: the rest doesn't count

    Schedule schedule;
    schedule.IID = *control.Update;
    TRY(const auto parameters, inside(in, 2));
    const auto octets = [&](uint8_t type) {
        const auto* value = Find(parameters, type);
        return value != nullptr ? *value : Bytes();
    };
    schedule.ID = octets(1);
    schedule.Start = octets(2);
    schedule.ID3 = octets(3);
    if (schedule.Start.size() != 8) return ErrMalformed;
    const auto update = time(in, 6);
    if (update && *update > Duration()) schedule.UpdateInterval = *update;
    schedule.NotifyInterval = time(in, 8).value_or(schedule.NotifyInterval);
    TRY(const auto curve, inside(in, 5));
    TRY(readCurve(curve, schedule));
    control.Next = std::move(schedule);
    return {};
}

Bytes parameters(const Schedule& schedule) {
    tlv8::Writer writer;
    writer.Add(1, schedule.ID).Add(2, schedule.Start);
    if (!schedule.ID3.empty()) writer.Add(3, schedule.ID3);
    return writer.Octets();
}

Bytes curve(const Schedule& schedule) {
    tlv8::Writer writer;
    Duration hold{};
    for (const auto& entry : schedule.Curve) {
        if (!writer.Octets().empty()) writer.Add(0, ByteView());  // keeps the entries apart
        writer.Add(1, tlv8::Writer()
                          .Add(1, realOctets(entry.Factor))
                          .Add(2, realOctets(entry.Mired))
                          .Add(3, timeOctets(entry.Transition))
                          .Add(4, timeOctets(hold))
                          .Octets());
        hold = entry.Hold;
    }
    writer.Add(2, numberOctets(schedule.AdjustIID));
    writer.Add(3, tlv8::Writer()
                      .Add(1, fourOctets(schedule.MinBrightness))
                      .Add(2, fourOctets(schedule.MaxBrightness))
                      .Octets());
    return writer.Octets();
}

Bytes configuration(const Schedule& schedule) {
    return tlv8::Writer()
        .Add(1, numberOctets(schedule.IID))
        .Add(2, parameters(schedule))
        .Add(3, uint8_t{1})
        .Add(5, curve(schedule))
        .Add(6, timeOctets(schedule.UpdateInterval))
        .Add(8, timeOctets(schedule.NotifyInterval))
        .Octets();
}

}  // namespace

Bytes Supported(uint64_t brightness, uint64_t colorTemperature) {
    const auto transition = [](uint64_t iid, uint8_t type) {
        return tlv8::Writer().Add(1, numberOctets(iid)).Add(2, type).Octets();
    };
    return tlv8::Writer()
        .Add(1, transition(brightness, 1))
        .Add(0, ByteView())
        .Add(1, transition(colorTemperature, 2))
        .Octets();
}

Bytes OffAnswer() { return wrapped(2, {}); }

Result<Control> ParseControl(ByteView octets) {
    Control control;
    TRY(const auto request, tlv8::Decode(octets));
    if (Find(request, 1) != nullptr) {
        TRY(const auto read, inside(request, 1));
        control.Read = number(read, 1);
        if (!control.Read) return ErrMalformed;
    }
    if (Find(request, 2) != nullptr) {
        TRY(const auto update, inside(request, 2));
        if (Find(update, 1) == nullptr) return ErrMalformed;
        TRY(const auto next, inside(update, 1));
        TRY(readConfiguration(next, control));
    }
    if (!control.Read && !control.Update) return ErrMalformed;
    return control;
}

std::optional<double> Schedule::At(Duration offset, double brightness) const {
    // `offset` counts from where the way to the entry begins: so nothing is added up that a hostile
    // schedule could make overflow.
    for (size_t i = 0; i + 1 < Curve.size(); i++) {
        const auto& entry = Curve[i];
        const auto& next = Curve[i + 1];
        if (offset < entry.Transition) return {};
        offset -= entry.Transition;
        if (offset > entry.Hold + next.Transition) {
            offset -= entry.Hold;
            continue;
        }
        double mired = entry.Mired;
        double factor = entry.Factor;
        if (offset > entry.Hold || entry.Hold == Duration()) {
            const auto way = static_cast<double>(next.Transition.count());
            const auto gone = static_cast<double>((offset - entry.Hold).count());
            const double ratio = way > 0 ? gone / way : 1;
            mired += ratio * (next.Mired - mired);
            factor += ratio * (next.Factor - factor);
        }
        const double counted = std::min(std::max(brightness, static_cast<double>(MinBrightness)),
                                        static_cast<double>(MaxBrightness));
        return mired + counted * factor;
    }
    return {};
}

Bytes Schedule::ReadAnswer() const { return wrapped(1, configuration(*this)); }
Bytes Schedule::UpdateAnswer() const { return wrapped(2, Status({})); }
Bytes Schedule::Update() const { return wrapped(2, wrapped(1, configuration(*this))); }

Bytes Schedule::Status(Duration elapsed) const {
    return wrapped(1, tlv8::Writer()
                          .Add(1, numberOctets(IID))
                          .Add(2, parameters(*this))
                          .Add(3, timeOctets(elapsed))
                          .Octets());
}

}  // namespace tarnwel::adaptive
