// The commands of Color Control: their fields, their checks and the changes that they start.

#include "matter/cluster/color_command.h"

#include <algorithm>
#include <cstdlib>

#include "matter/cluster/toolkit.h"

namespace tarnwel::cluster {

namespace {

// Mode values as a controller sends them. 2 is none of them, so makesSense refuses it.
enum moveMode : int64_t { stop = 0, up = 1, down = 3 };
enum hueDirection : int64_t { shorterWay, longerWay, upward, downward };

constexpr int64_t hueCircle = 65536;
constexpr int64_t noTime = 65535;

// The hue's distance from one place to another; negative is downward.
int64_t turn(int64_t from, int64_t to, int64_t direction) {
    // Adding the circle keeps the remainder from going negative, since `to - from` can be as low
    // as -65535. From 65000 to 1000 gives 1536, up through zero.
    const int64_t wayUp = (to - from + hueCircle) % hueCircle;
    // At exactly half the circle, 32768, the shorter and the longer way both go up.
    const bool goesUp = direction == upward ||
                        (direction == shorterWay && wayUp <= hueCircle / 2) ||
                        (direction == longerWay && wayUp >= hueCircle / 2);
    // From 65000 to 1000 the longer way is 1536 - 65536 = -64000. Equal hues give 0 whatever the
    // direction, not a full turn.
    return goesUp || wayUp == 0 ? wayUp : wayUp - hueCircle;
}

}  // namespace

// Each helper takes the next field number, so the order of the calls decides which field is read.
// StepColorTemperature has its time at 2 and its limits at 3 and 4; without the time,
// MoveColorTemperature has its limits at 2 and 3.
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
            wanted.hue = octet();
            wanted.direction = octet();
            wanted.time = word();
            break;
        case MoveHue:
        case MoveSaturation:
            wanted.mode = octet();
            wanted.amount = octet();
            break;
        case StepHue:
        case StepSaturation:
            wanted.mode = octet();
            wanted.amount = octet();
            wanted.time = octet();
            break;
        case MoveToSaturation:
            wanted.sat = octet();
            wanted.time = word();
            break;
        case MoveToHueAndSaturation:
            wanted.hue = octet();
            wanted.sat = octet();
            wanted.time = word();
            break;
        case MoveToColor:
            wanted.x = word();
            wanted.y = word();
            wanted.time = word();
            break;
        case MoveColor:
            wanted.x = rate();
            wanted.y = rate();
            break;
        case StepColor:
            wanted.x = rate();
            wanted.y = rate();
            wanted.time = word();
            break;
        case MoveToColorTemperature:
            wanted.mireds = word();
            wanted.time = word();
            break;
        case MoveColorTemperature:
        case StepColorTemperature:
            wanted.mode = octet();
            wanted.amount = word();
            if (id == StepColorTemperature) wanted.time = word();
            wanted.min = word();
            wanted.max = word();
            break;
        default: break;
    }
    // The options follow a command's own fields. StopMoveStep has none, so they are its fields 0
    // and 1.
    wanted.optionsMask = octet();
    wanted.optionsOverride = octet();
    TRY(args.Err());
    return wanted;
}

// Fields that a command doesn't have are 0 and pass. An octet can hold 255, one above the greatest
// hue and saturation, so those need the check.
bool ColorControl::command::inRange() const {
    if (time == noTime) return false;
    switch (id) {
        case MoveToHue: return hue <= maxHue;
        case MoveToSaturation: return sat <= maxSat;
        case MoveToHueAndSaturation: return hue <= maxHue && sat <= maxSat;
        case MoveToColor: return x <= maxXY && y <= maxXY;
        case MoveToColorTemperature: return mireds <= maxMireds;
        case MoveColorTemperature:
        case StepColorTemperature:
            // A max of 0 means no upper limit: min 300 passes with max 0 but not with max 200.
            return min <= maxMireds && max <= maxMireds && (max == 0 || min <= max);
        default: return true;
    }
}

// Also keeps a zero rate away from the division in goAtRate. A stop may carry any amount.
// MoveColor isn't listed because runXY takes two zero rates as a stop.
bool ColorControl::command::makesSense() const {
    const bool moves = (mode == up || mode == down) && amount != 0;
    switch (id) {
        case MoveToHue: return direction <= downward;
        case MoveHue:
        case MoveSaturation:
        case MoveColorTemperature: return moves || mode == stop;
        case StepHue:
        case StepSaturation:
        case StepColorTemperature: return moves;
        case StepColor: return x != 0 || y != 0;
        default: return true;
    }
}

// The checks run before the lock and touch no state, so a refused command leaves running changes
// alone. A command that Executes turns down still gets the empty response, not an error.
Result<dm::Response> ColorControl::Invoke(const dm::Ctx&, uint32_t id, const tlv::Node& fields) {
    if (!info.Cmd(id)) return im::Status::UnsupportedCommand;
    TRY(const auto wanted, parse(id, fields));
    if (!wanted.inRange()) return im::Status::ConstraintError;
    if (!wanted.makesSense()) return im::Status::InvalidCommand;
    report out;
    {
        const MutexLock lock(mutex);
        if (Executes(onOff.get(), options, wanted.optionsMask, wanted.optionsOverride)) {
            run(wanted, out);
        }
    }
    apply(out);
    return dm::Response();
}

// Needs the mutex. One reading of the clock serves the whole command, so axes that it starts
// together stay in step.
void ColorControl::run(const command& wanted, report& out) {
    const MonoTime at = clock.Now().Mono;
    // Update the colour first, since new changes start from it.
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
    // Forced, so that the result of the command, a stop included, is reported at once. It also
    // starts or stops the timer to match the axes.
    tick(at, true, out);
}

// A stop ends the saturation's change too and leaves the mode as it is.
void ColorControl::runHue(const command& wanted, MonoTime at) {
    if (wanted.id == MoveHue && wanted.mode == stop) {
        axes[hue].on = axes[sat].on = false;
        return;
    }
    switchMode(ColorMode::HueSat);
    const int64_t sign = wanted.mode == up ? 1 : -1;
    if (wanted.id == MoveHue) {
        // The amount counts 256ths of the circle in a second, the axis 65536ths: 10 becomes 2560,
        // a full turn in 25.6 seconds.
        axes[hue] = {.on = true,
                     .rate = true,
                     .from = now.Hue,
                     .delta = sign * wanted.amount * 256,
                     .start = at};
        return;
    }
    if (wanted.id == StepHue) {
        go(hue, sign * wanted.amount * 256, wanted.Time(), at);
        return;
    }
    // MoveToHueAndSaturation has no direction field, so it stays 0 and the hue goes the shorter
    // way.
    go(hue, turn(now.Hue, wanted.hue * 256, wanted.direction), wanted.Time(), at);
    if (wanted.id == MoveToHueAndSaturation) go(sat, wanted.sat - now.Sat, wanted.Time(), at);
}

void ColorControl::runSat(const command& wanted, MonoTime at) {
    if (wanted.id == MoveSaturation && wanted.mode == stop) {
        axes[hue].on = axes[sat].on = false;
        return;
    }
    switchMode(ColorMode::HueSat);
    if (wanted.id == MoveSaturation) {
        goAtRate(sat, wanted.mode == up ? maxSat : 0, wanted.amount, at);
        return;
    }
    int64_t target = wanted.sat;
    if (wanted.id == StepSaturation) {
        target = now.Sat + (wanted.mode == up ? wanted.amount : -wanted.amount);
    }
    // Clamping comes before the subtraction, so the change spreads over the full time: a step of
    // 10 up from 250 becomes 4, not 10 cut short at 254.
    go(sat, std::clamp<int64_t>(target, 0, maxSat) - now.Sat, wanted.Time(), at);
}

void ColorControl::runXY(const command& wanted, MonoTime at) {
    if (wanted.id == MoveColor && wanted.x == 0 && wanted.y == 0) {
        stopAll();
        return;
    }
    switchMode(ColorMode::XY);
    for (const axis which : {x, y}) {
        const int64_t value = which == x ? wanted.x : wanted.y;
        if (wanted.id == MoveColor) {
            // A rate of 0 holds this axis still while the other moves, so an earlier change of it
            // must end here.
            axes[which].on = false;
            if (value != 0) goAtRate(which, value > 0 ? maxXY : 0, std::abs(value), at);
            continue;
        }
        const int64_t from = valueOf(which);
        const int64_t target = wanted.id == StepColor ? from + value : value;
        go(which, std::clamp<int64_t>(target, 0, maxXY) - from, wanted.Time(), at);
    }
}

// Both limits are settled before the mode changes, but the distance is taken after it, from the
// mireds that switchMode worked out.
void ColorControl::runTemperature(const command& wanted, MonoTime at) {
    if (wanted.id == MoveColorTemperature && wanted.mode == stop) {
        axes[mireds].on = false;
        return;
    }
    // The command's limits can only narrow those of the light.
    const int64_t lower = std::clamp<int64_t>(wanted.min, lo, hi);
    const int64_t upper = wanted.max != 0 ? std::clamp<int64_t>(wanted.max, lo, hi) : hi;
    switchMode(ColorMode::Temperature);
    if (wanted.id == MoveColorTemperature) {
        goAtRate(mireds, wanted.mode == up ? upper : lower, wanted.amount, at);
        return;
    }
    int64_t target = std::clamp<int64_t>(wanted.mireds, lo, hi);
    if (wanted.id == StepColorTemperature) {
        // With the light at 300 mireds, a step of 100 up and a max of 350, the target is 350 and
        // the change 50.
        target = wanted.mode == up ? std::min(now.Mireds + wanted.amount, upper)
                                   : std::max(now.Mireds - wanted.amount, lower);
    }
    go(mireds, target - now.Mireds, wanted.Time(), at);
}

}  // namespace tarnwel::cluster
