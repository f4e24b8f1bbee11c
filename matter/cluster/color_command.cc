// The commands of Color Control: their fields, their checks and the ways that they start.

#include "matter/cluster/color_command.h"

#include <algorithm>
#include <cstdlib>

#include "matter/cluster/toolkit.h"

namespace tarnwel::cluster {

namespace {

constexpr int64_t up = 1;
constexpr int64_t down = 3;
constexpr int64_t hueCircle = 65536;
constexpr int64_t noTime = 65535;

bool isMove(int64_t mode) { return mode == 0 || mode == up || mode == down; }
bool isStep(int64_t mode) { return mode == up || mode == down; }

}  // namespace

Result<ColorControl::command> ColorControl::parse(uint32_t id, const tlv::Node& fields) {
    Args args(fields);
    uint8_t next = 0;
    const auto octet = [&] { return args.Uint<uint8_t>(next++); };
    const auto word = [&] { return args.Uint<uint16_t>(next++); };
    const auto rate = [&] { return args.Int(next++, -32768, 32767); };
    command wanted;
    wanted.id = id;
    switch (id) {
        case MoveToHue:
            wanted.first = octet();
            wanted.direction = octet();
            wanted.time = word();
            break;
        case MoveHue:
        case MoveSaturation:
            wanted.mode = octet();
            wanted.first = octet();
            break;
        case StepHue:
        case StepSaturation:
            wanted.mode = octet();
            wanted.first = octet();
            wanted.time = octet();
            break;
        case MoveToSaturation:
            wanted.first = octet();
            wanted.time = word();
            break;
        case MoveToHueAndSaturation:
            wanted.first = octet();
            wanted.second = octet();
            wanted.time = word();
            break;
        case MoveToColor:
            wanted.first = word();
            wanted.second = word();
            wanted.time = word();
            break;
        case MoveColor:
            wanted.first = rate();
            wanted.second = rate();
            break;
        case StepColor:
            wanted.first = rate();
            wanted.second = rate();
            wanted.time = word();
            break;
        case MoveToColorTemperature:
            wanted.first = word();
            wanted.time = word();
            break;
        case MoveColorTemperature:
        case StepColorTemperature:
            wanted.mode = octet();
            wanted.first = word();
            if (id == StepColorTemperature) wanted.time = word();
            wanted.least = word();
            wanted.most = word();
            break;
        default: break;
    }
    wanted.optionsMask = octet();
    wanted.optionsOverride = octet();
    TRY(args.Err());
    return wanted;
}

Result<void> ColorControl::check(const command& wanted) {
    const auto [id, mode, direction, first, second, time, least, most, mask, override] = wanted;
    const bool mired = id == MoveColorTemperature || id == StepColorTemperature;
    bool bounds = id != StepHue && id != StepSaturation && time == noTime;
    bool command = false;
    switch (id) {
        case MoveToHue:
            bounds = bounds || first > mostSat;
            command = direction > 3;
            break;
        case MoveToSaturation: bounds = bounds || first > mostSat; break;
        case MoveToHueAndSaturation: bounds = bounds || std::max(first, second) > mostSat; break;
        case MoveToColor: bounds = bounds || std::max(first, second) > mostXY; break;
        case MoveToColorTemperature: bounds = bounds || first > mostXY; break;
        case MoveHue:
        case MoveSaturation:
        case MoveColorTemperature: command = !isMove(mode) || (first == 0 && mode != 0); break;
        case StepHue:
        case StepSaturation:
        case StepColorTemperature: command = !isStep(mode) || first == 0; break;
        case StepColor: command = first == 0 && second == 0; break;
        default: break;
    }
    if (mired) {
        const bool crossed = least != 0 && most != 0 && most < least;
        bounds = bounds || std::max(least, most) > mostXY || crossed;
    }
    if (bounds) return im::Status::ConstraintError;
    if (command) return im::Status::InvalidCommand;
    return {};
}

Result<dm::Response> ColorControl::Invoke(const dm::Ctx&, uint32_t id, const tlv::Node& fields) {
    if (!info.Cmd(id)) return im::Status::UnsupportedCommand;
    TRY(const auto wanted, parse(id, fields));
    TRY(check(wanted));
    report out;
    {
        const MutexLock lock(mutex);
        if (allowed(wanted)) run(wanted, out);
    }
    apply(out);
    return dm::Response();
}

// A light that is off only changes its colour when the command or the options say so.
bool ColorControl::allowed(const command& wanted) const {
    if (!onOff || onOff->On()) return true;
    return (((wanted.optionsMask & 1) != 0 ? wanted.optionsOverride : options) & 1) != 0;
}

void ColorControl::run(const command& wanted, report& out) {
    const MonoTime at = clock.Now().Mono;
    // First of all the colour of this moment, from where new ways begin.
    for (const axis which : {hue, sat, x, y, mireds}) {
        if (axes[which].on) setAxis(which, axes[which].at(at).value);
    }
    switch (wanted.id) {
        case MoveToHue:
        case MoveHue:
        case StepHue:
        case MoveToHueAndSaturation: runHue(wanted, at); break;
        case MoveToSaturation:
        case MoveSaturation:
        case StepSaturation: runSat(wanted, at); break;
        case MoveToColor:
        case MoveColor:
        case StepColor: runXY(wanted, at); break;
        case StopMoveStep: stopAll(); break;
        default: runTemperature(wanted, at); break;
    }
    tick(at, true, out);
}

void ColorControl::runHue(const command& wanted, MonoTime at) {
    if (wanted.id == MoveHue && wanted.mode == 0) {
        axes[hue].on = axes[sat].on = false;
        return;
    }
    switchMode(ColorMode::HueSat);
    const int64_t sign = wanted.mode == up ? 1 : -1;
    if (wanted.id == MoveHue) {
        axes[hue] = {true, true, now.Hue, sign * wanted.first * 256, at, {}};
        return;
    }
    if (wanted.id == StepHue) {
        go(hue, sign * wanted.first * 256, wanted.Time(), at);
        return;
    }
    // The way up, from 0 to a whole turn; the way down is what is missing to it.
    const int64_t way = (wanted.first * 256 - now.Hue + hueCircle) % hueCircle;
    const int64_t half = hueCircle / 2;
    const bool upward = (wanted.direction == 0 && way <= half) ||
                        (wanted.direction == 1 && way >= half) || wanted.direction == 2 || way == 0;
    go(hue, upward ? way : way - hueCircle, wanted.Time(), at);
    if (wanted.id == MoveToHueAndSaturation) go(sat, wanted.second - now.Sat, wanted.Time(), at);
}

void ColorControl::runSat(const command& wanted, MonoTime at) {
    if (wanted.id == MoveSaturation && wanted.mode == 0) {
        axes[hue].on = axes[sat].on = false;
        return;
    }
    switchMode(ColorMode::HueSat);
    if (wanted.id == MoveSaturation) {
        goAtRate(sat, wanted.mode == up ? mostSat : 0, wanted.first, at);
        return;
    }
    int64_t target = wanted.first;
    if (wanted.id == StepSaturation) {
        target = now.Sat + (wanted.mode == up ? wanted.first : -wanted.first);
    }
    go(sat, std::clamp<int64_t>(target, 0, mostSat) - now.Sat, wanted.Time(), at);
}

void ColorControl::runXY(const command& wanted, MonoTime at) {
    if (wanted.id == MoveColor && wanted.first == 0 && wanted.second == 0) {
        stopAll();
        return;
    }
    switchMode(ColorMode::XY);
    for (const axis which : {x, y}) {
        const int64_t value = which == x ? wanted.first : wanted.second;
        if (wanted.id == MoveColor) {
            axes[which].on = false;
            if (value != 0) goAtRate(which, value > 0 ? mostXY : 0, std::abs(value), at);
            continue;
        }
        const int64_t from = valueOf(which);
        const int64_t target = wanted.id == StepColor ? from + value : value;
        go(which, std::clamp<int64_t>(target, 0, mostXY) - from, wanted.Time(), at);
    }
}

void ColorControl::runTemperature(const command& wanted, MonoTime at) {
    if (wanted.id == MoveColorTemperature && wanted.mode == 0) {
        axes[mireds].on = false;
        return;
    }
    // The command's own limits count within those of the light.
    const int64_t lower = std::clamp<int64_t>(wanted.least, lo, hi);
    const int64_t upper = wanted.most != 0 ? std::clamp<int64_t>(wanted.most, lo, hi) : hi;
    switchMode(ColorMode::Temperature);
    if (wanted.id == MoveColorTemperature) {
        goAtRate(mireds, wanted.mode == up ? upper : lower, wanted.first, at);
        return;
    }
    int64_t target = std::clamp<int64_t>(wanted.first, lo, hi);
    if (wanted.id == StepColorTemperature) {
        target = wanted.mode == up ? std::min(now.Mireds + wanted.first, upper)
                                   : std::max(now.Mireds - wanted.first, lower);
    }
    go(mireds, target - now.Mireds, wanted.Time(), at);
}

}  // namespace tarnwel::cluster
