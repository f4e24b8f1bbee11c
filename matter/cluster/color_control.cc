/*
 * Keeps a light's colour and moves it over time. Invoke checks a command, run turns it into timed
 * changes in `axes`, and tick writes their present values into `now` and starts the timer, whose
 * step calls tick again until no axis is on. Changed attributes gather in `pending` and leave in a
 * report, which apply hands to the subscribers and to OnChange once the mutex is released. The
 * mutex guards the colour, the axes and the reporting state, so the helpers from setColor to flush
 * expect it to be held. Set takes a colour that the device already has.
 */
#include "matter/cluster/color_control.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <utility>

#include "matter/cluster/toolkit.h"

namespace tarnwel::cluster {

namespace {

using namespace std::chrono_literals;

enum Attribute : uint32_t {
    CurrentHue = 0x0000,
    CurrentSaturation = 0x0001,
    RemainingTime = 0x0002,
    CurrentX = 0x0003,
    CurrentY = 0x0004,
    ColorTemperatureMireds = 0x0007,
    ColorModeNow = 0x0008,
    Options = 0x000F,
    NumberOfPrimaries = 0x0010,
    EnhancedColorMode = 0x4001,
    ColorCapabilities = 0x400A,
    ColorTempPhysicalMinMireds = 0x400B,
    ColorTempPhysicalMaxMireds = 0x400C,
    CoupleColorTempToLevelMinMireds = 0x400D,
    StartUpColorTemperatureMireds = 0x4010,
};

// The IDs 0x00 to 0x09 run without a gap, which the loop in colorInfo relies on.
enum Command : uint32_t {
    MoveToHue = 0x00,
    MoveHue = 0x01,
    StepHue = 0x02,
    MoveToSaturation = 0x03,
    MoveSaturation = 0x04,
    StepSaturation = 0x05,
    MoveToHueAndSaturation = 0x06,
    MoveToColor = 0x07,
    MoveColor = 0x08,
    StepColor = 0x09,
    MoveToColorTemperature = 0x0A,
    StopMoveStep = 0x47,
    MoveColorTemperature = 0x4B,
    StepColorTemperature = 0x4C,
};

enum moveMode : int64_t { stop = 0, up = 1, down = 3 };
enum hueDirection : int64_t { shorterWay, longerWay, upward, downward };

constexpr int64_t hueCircle = 65536;
constexpr int64_t noTime = 65535;
// RemainingTime while a hue turns without end. Timed changes are capped one below it, so the two
// can't be confused.
constexpr uint16_t endless = 0xFFFF;

// Builds the lists that Read and Invoke check against, so an attribute or command left out here is
// refused even though their switches know it. Read also sends FeatureMap as ColorCapabilities, so
// both change together.
dm::Info colorInfo(bool colored) {
    using dm::Privilege;
    dm::Info info{.ID = 0x0300, .Revision = 7, .FeatureMap = colored ? 0x19U : 0x10U};
    // Called in pieces so that the IDs stay in ascending order with or without the colour
    // attributes.
    const auto add = [&](std::initializer_list<dm::Attr> attributes) {
        info.Attributes.insert(info.Attributes.end(), attributes);
    };
    if (colored) add({{CurrentHue}, {CurrentSaturation}});
    add({{RemainingTime}});
    if (colored) add({{CurrentX}, {CurrentY}});
    add({{ColorTemperatureMireds},
         {ColorModeNow},
         {Options, Privilege::View, Privilege::Operate},
         {NumberOfPrimaries},
         {EnhancedColorMode},
         {ColorCapabilities},
         {ColorTempPhysicalMinMireds},
         {ColorTempPhysicalMaxMireds},
         {CoupleColorTempToLevelMinMireds},
         {StartUpColorTemperatureMireds, Privilege::View, Privilege::Manage}});
    // The ten commands before MoveToColorTemperature need a coloured light. One with temperature
    // only gets just the four below.
    for (uint32_t command = MoveToHue; colored && command < MoveToColorTemperature; command++) {
        info.Commands.push_back({command});
    }
    for (const uint32_t command :
         {MoveToColorTemperature, StopMoveStep, MoveColorTemperature, StepColorTemperature}) {
        info.Commands.push_back({command});
    }
    return info;
}

// Drops the low byte, so 65535 gives 255, one more than maxHue; Read caps it.
uint8_t hue8(const Color& color) { return static_cast<uint8_t>(color.Hue >> 8); }

// The hue's distance from one place to another; negative is downward.
int64_t turn(int64_t from, int64_t to, int64_t direction) {
    // The sum before the remainder is at least 1, because both places lie within one circle. From
    // 1000 to 65000 gives 64000.
    const int64_t wayUp = (to - from + hueCircle) % hueCircle;
    const bool goesUp = direction == upward ||
                        (direction == shorterWay && wayUp <= hueCircle / 2) ||
                        (direction == longerWay && wayUp >= hueCircle / 2);
    // For 1000 to 65000, 64000 is more than half the circle, so the shorter way is 64000 - 65536 =
    // -1536.
    return goesUp || wayUp == 0 ? wayUp : wayUp - hueCircle;
}

}  // namespace

// Holds the fields of any colour command; those that it doesn't have are 0.
struct ColorControl::command {
    // Selects which of the fields below mean anything, and which rules inRange and makesSense
    // apply.
    uint32_t id = 0;
    int64_t mode = 0;       // of a move or step: 0 stop, 1 up, 3 down
    int64_t direction = 0;  // 0 the shorter way, 1 the longer, 2 up, 3 down
    int64_t amount = 0;     // the rate of a move, the size of a step
    int64_t hue = 0;        // the targets
    int64_t sat = 0;
    int64_t mireds = 0;
    int64_t x = 0;  // the rate in MoveColor, the size in StepColor
    int64_t y = 0;
    int64_t time = 0;  // tenths of a second
    int64_t min = 0;   // mireds
    int64_t max = 0;
    uint8_t optionsMask = 0;
    uint8_t optionsOverride = 0;

    Duration Time() const { return time * std::chrono::milliseconds(100); }
    bool inRange() const;
    bool makesSense() const;
};

// Members are initialized in the order of their declaration, so `lo` must come before `hi`, both
// before `now`, and `now` before `sent`. A maximum below the minimum is raised to it: 200 and 150
// give 200 and 200. `lo` is at least 1, since 0 mireds has no temperature in kelvins. `sent`
// starts equal to `now`, so the initial colour isn't reported as a change.
ColorControl::ColorControl(std::shared_ptr<OnOff> onOff, bool colored, uint16_t minMireds,
                           uint16_t maxMireds, const cluster::Color& initial, Clock& clock)
    : onOff(std::move(onOff)),
      colored(colored),
      lo(std::clamp<uint16_t>(minMireds, 1, cluster::maxMireds)),
      hi(std::clamp<uint16_t>(maxMireds, lo, cluster::maxMireds)),
      info(colorInfo(colored)),
      clock(clock),
      now(normal(colored ? initial : onlyTemperature(initial))),
      sent(now),
      timer(clock, [this] { step(); }) {}

std::shared_ptr<ColorControl> NewColorControl(std::shared_ptr<OnOff> onOff, bool colored,
                                              uint16_t minMireds, uint16_t maxMireds,
                                              const Color& initial, Clock& clock) {
    return std::make_shared<ColorControl>(std::move(onOff), colored, minMireds, maxMireds, initial,
                                          clock);
}

const dm::Info& ColorControl::Info() const { return info; }

Color ColorControl::Color() const {
    const MutexLock lock(mutex);
    return now;
}

bool ColorControl::Moving() const {
    const MutexLock lock(mutex);
    // An axis is turned off by the tick that finds it done, so this stays true until that tick has
    // run.
    return std::ranges::any_of(axes, [](const colorAxis& one) { return one.on; });
}

// Clamps the colour to the limits and works out all three forms.
Color ColorControl::normal(cluster::Color color) const {
    // A mode outside the enum is treated as XY. Clamping comes before Fill, which works out the
    // other forms from the fields of the colour's mode.
    if (color.Mode > ColorMode::Temperature) color.Mode = ColorMode::XY;
    color.Sat = std::min(color.Sat, maxSat);
    color.X = std::min(color.X, maxXY);
    color.Y = std::min(color.Y, maxXY);
    color.Mireds = std::clamp(color.Mireds, lo, hi);
    return color.Fill(lo, hi);
}

// For a light without colour: takes the temperature of any form and drops the rest. The caller
// passes the result through normal, which applies the light's limits and fills in the other forms.
Color ColorControl::onlyTemperature(const cluster::Color& color) const {
    cluster::Color white;
    white.Mode = ColorMode::Temperature;
    // The cap is applied while the value is still a double, because converting one that doesn't
    // fit into 16 bits is undefined.
    white.Mireds =
        static_cast<uint16_t>(std::min<double>(std::round(color.Temperature()), maxMireds));
    return white;
}

Result<void> ColorControl::Read(const dm::Ctx&, uint32_t attribute, tlv::Writer& to, tlv::Tag tag) {
    // Refuses the hue, saturation and x and y on a light without colour, which the switch alone
    // would answer.
    if (!info.Attr(attribute)) return im::Status::UnsupportedAttribute;
    const MutexLock lock(mutex);
    switch (attribute) {
        // The top 256 of the 65536 hue steps would read as 255, so they share 254 with the steps
        // below.
        case CurrentHue: to.Uint(tag, std::min(hue8(now), maxHue)); return {};
        case CurrentSaturation: to.Uint(tag, now.Sat); return {};
        case RemainingTime: to.Uint(tag, remaining); return {};
        case CurrentX: to.Uint(tag, now.X); return {};
        case CurrentY: to.Uint(tag, now.Y); return {};
        case ColorTemperatureMireds: to.Uint(tag, now.Mireds); return {};
        case ColorModeNow:
        case EnhancedColorMode: to.Uint(tag, static_cast<uint8_t>(now.Mode)); return {};
        case Options: to.Uint(tag, options); return {};
        case NumberOfPrimaries: to.Uint(tag, 0); return {};
        case ColorCapabilities: to.Uint(tag, info.FeatureMap); return {};
        case ColorTempPhysicalMinMireds:
        case CoupleColorTempToLevelMinMireds: to.Uint(tag, lo); return {};
        case ColorTempPhysicalMaxMireds: to.Uint(tag, hi); return {};
        case StartUpColorTemperatureMireds: WriteNullable(to, tag, startUp); return {};
        default: return im::Status::UnsupportedAttribute;
    }
}

// A value that fails its check returns from TRY before anything is stored. Each lock ends with its
// branch, so the subscribers are told without it.
Result<void> ColorControl::Write(const dm::Ctx&, uint32_t attribute, const dm::WriteValue& value) {
    if (attribute == Options) {
        TRY(const auto wanted, WrittenUint(value, 1));
        const MutexLock lock(mutex);
        options = static_cast<uint8_t>(wanted);
    } else if (attribute == StartUpColorTemperatureMireds) {
        TRY(const auto wanted, WrittenNullableUint<uint16_t>(value, 1, maxMireds));
        const MutexLock lock(mutex);
        startUp = wanted;
    } else {
        return im::Status::UnsupportedWrite;
    }
    Subscribers().Changed({attribute});
    return {};
}

// Ends all timed changes at once, so a later tick can't overwrite the colour that the device has
// given.
void ColorControl::Set(const cluster::Color& color) {
    report out;
    {
        const MutexLock lock(mutex);
        stopAll();
        timer.Stop();
        // No tick follows to bring the remaining time down, so it is cleared and reported here.
        if (std::exchange(remaining, 0) != 0) out.changed.Add(RemainingTime);
        setColor(normal(colored ? color : onlyTemperature(color)));
        // Must come before flush, which would otherwise see a difference and send the colour back
        // through OnChange.
        sent = now;  // the device knows its own colour
        flush(clock.Now().Mono, out);
    }
    apply(out);
}

// After construction, `now` is replaced only here, so no change escapes `pending`. The hue is
// compared as controllers read it: going from 0x1200 to 0x12FF adds nothing for subscribers,
// though flush still passes it to the owner.
void ColorControl::setColor(const cluster::Color& next) {
    const cluster::Color before = std::exchange(now, next);
    if (hue8(before) != hue8(next)) pending.Add(CurrentHue);
    if (before.Sat != next.Sat) pending.Add(CurrentSaturation);
    if (before.X != next.X) pending.Add(CurrentX);
    if (before.Y != next.Y) pending.Add(CurrentY);
    if (before.Mireds != next.Mireds) pending.Add(ColorTemperatureMireds);
    if (before.Mode != next.Mode) {
        pending.Add(ColorModeNow);
        pending.Add(EnhancedColorMode);
    }
}

// Writes the field of one axis and leaves the other forms as they were.
void ColorControl::setAxis(axis which, int64_t value) {
    cluster::Color next = now;
    const auto limited = [&](int64_t min, int64_t max) {
        return static_cast<uint16_t>(std::clamp(value, min, max));
    };
    switch (which) {
        // The conversion keeps the low 16 bits, which is the wrap around the circle: 66560 becomes
        // 1024 and -256 becomes 65280.
        case hue: next.Hue = static_cast<uint16_t>(value); break;  // around the circle
        case sat: next.Sat = static_cast<uint8_t>(limited(0, maxSat)); break;
        case x: next.X = limited(0, maxXY); break;
        case y: next.Y = limited(0, maxXY); break;
        case mireds: next.Mireds = limited(1, maxMireds); break;
    }
    setColor(next);
}

int64_t ColorControl::valueOf(axis which) const {
    switch (which) {
        case hue: return now.Hue;
        case sat: return now.Sat;
        case x: return now.X;
        case y: return now.Y;
        default: return now.Mireds;
    }
}

// Changes the colour's form. Timed changes in the old form end.
void ColorControl::switchMode(ColorMode mode) {
    // Within the same mode other axes carry on, so a new hue doesn't interrupt a saturation that
    // is still changing.
    if (mode == now.Mode) return;
    // An old axis left on would keep writing to a field of the form that has just been left.
    stopAll();
    setColor(now.In(mode, lo, hi));
}

// The colour stays where it was last written, so run writes the present values before a command
// can stop anything.
void ColorControl::stopAll() {
    for (auto& one : axes) one.on = false;
}

// Starts from the colour in `now`, so the mode must be switched first. Assigning the whole axis
// also clears `rate`, which a MoveHue may have left set.
void ColorControl::go(axis which, int64_t delta, Duration time, MonoTime at) {
    axes[which] = {.on = true, .from = valueOf(which), .delta = delta, .start = at, .total = time};
}

// The rate is in units per second and must not be 0; makesSense and runXY see to that. Going from
// 54 to 254 at 50 a second takes 200 * 1000 / 50 = 4000 milliseconds.
void ColorControl::goAtRate(axis which, int64_t target, int64_t rate, MonoTime at) {
    const int64_t delta = target - valueOf(which);
    go(which, delta, std::abs(delta) * 1000 / rate * 1ms, at);
}

// Writes where each running axis is at `at`, then decides what to report and when to wake next.
// `forced` is set after a command, whose effect should be heard at once.
void ColorControl::tick(MonoTime at, bool forced, report& out) {
    Duration soonest = 100ms;
    Duration latest{};
    bool running = false;
    bool arrived = false;
    bool forever = false;
    for (const axis which : {hue, sat, x, y, mireds}) {
        auto& one = axes[which];
        if (!one.on) continue;
        const auto [value, done] = one.at(at);
        // Written even when the axis is done, so the colour ends on the final value before the
        // axis is turned off.
        setAxis(which, value);
        one.on = !done;
        (done ? arrived : running) = true;
        forever = forever || one.rate;
        // An endless axis has no total, so it must not count towards the time left.
        if (done || one.rate) continue;
        const Duration left = one.total - (at - one.start);
        // Wakes at the end of the shortest change if that comes before the next tenth: with 40 ms
        // left, the timer is set to 40 ms.
        soonest = std::min(soonest, left);
        latest = std::max(latest, left);
    }
    // In whole tenths, rounded down: 2350 ms left gives 23. With several axes the longest counts,
    // and with none running the result is 0.
    setRemaining(
        forever ? endless : static_cast<uint16_t>(std::min<int64_t>(latest / 100ms, 0xFFFE)),
        forced, out);
    // Between commands, subscribers get the colour at most once a second until the last axis ends.
    // Until then the changes wait in `pending`.
    if (forced || !running || at - lastReport >= 1s) flush(at, out);
    if (arrived) out.owner = now;  // even if nothing changed: the device may have another colour
    if (running) {
        // The minimum keeps a remainder of less than a millisecond from becoming a wait of almost
        // nothing.
        timer.Start(std::max<Duration>(soonest, 1ms));
    } else {
        timer.Stop();
    }
}

// Subscribers hear when a long change begins and ends, not of every tenth of a second.
void ColorControl::setRemaining(uint16_t next, bool forced, report& out) {
    const uint16_t before = std::exchange(remaining, next);
    if (before == next) return;
    // Going from 0 to 50 is reported, the countdown from 50 to 49 isn't. A command that turns 50
    // into 30 is reported, one that turns it into 45 isn't. A change of a second or less isn't
    // announced at its start.
    if (next == 0 || (before == 0 && next > 10) || (forced && std::abs(next - before) > 10)) {
        out.changed.Add(RemainingTime);
    }
}

// Moves everything gathered into the report and restarts the one-second interval. The owner gets
// the colour only if it differs from the last one in `sent`.
void ColorControl::flush(MonoTime at, report& out) {
    for (const uint32_t attribute : pending.List()) out.changed.Add(attribute);
    pending = {};
    lastReport = at;
    if (std::exchange(sent, now) != now) out.owner = now;
}

void ColorControl::step() {
    report out;
    {
        const MutexLock lock(mutex);
        // Asked with the lock held, so Set or a command can't stop or restart the timer between
        // this answer and the tick.
        if (!timer.Take()) return;
        tick(clock.Now().Mono, false, out);
    }
    apply(out);
}

// Call it without the mutex: OnChange may then call Color or Set, which lock it. Subscribers are
// told before the owner.
void ColorControl::apply(const report& out) {
    Announce(out.changed);
    if (out.owner && OnChange) OnChange(*out.owner);
}

// The commands: their fields, their checks and the changes that they start.

Result<ColorControl::command> ColorControl::parse(uint32_t id, const tlv::Node& fields) {
    // The helpers count up `next` as they run, so each call needs its own statement: as arguments
    // of one call, their order would be unspecified.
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
    // Their numbers depend on the fields read above: 3 and 4 for StepHue, 2 and 3 for MoveHue.
    wanted.optionsMask = octet();
    wanted.optionsOverride = octet();
    // One check covers all the fields, so `wanted` mustn't be used before it.
    TRY(args.Err());
    return wanted;
}

// Covers single values and the order of the two limits. A mode or direction that doesn't exist is
// left to makesSense, because Invoke answers the two with different statuses.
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
            return min <= maxMireds && max <= maxMireds && (max == 0 || min <= max);
        default: return true;
    }
}

bool ColorControl::command::makesSense() const {
    // A step of 0 or one with mode 0 is refused, while a move with mode 0 is a stop.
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

// An unknown ID is turned away first, which lets parse and run use their default branches for the
// commands that remain.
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
    // Placed after the block so that the lock is gone before callbacks run. The report is empty if
    // the command wasn't executed.
    apply(out);
    return dm::Response();
}

void ColorControl::run(const command& wanted, report& out) {
    const MonoTime at = clock.Now().Mono;
    // Update the colour first, since new changes start from it.
    for (const axis which : {hue, sat, x, y, mireds}) {
        // Without this a new change would start from the last tick, up to a tenth of a second
        // back.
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

// The saturation is touched only by a stop, a change of mode or MoveToHueAndSaturation.
void ColorControl::runHue(const command& wanted, MonoTime at) {
    if (wanted.id == MoveHue && wanted.mode == stop) {
        axes[hue].on = axes[sat].on = false;
        return;
    }
    switchMode(ColorMode::HueSat);
    const int64_t sign = wanted.mode == up ? 1 : -1;
    if (wanted.id == MoveHue) {
        axes[hue] = {.on = true,
                     .rate = true,
                     .from = now.Hue,
                     .delta = sign * wanted.amount * 256,
                     .start = at};
        return;
    }
    if (wanted.id == StepHue) {
        // The distance isn't wrapped here. From 64000 a step of 10 up ends at 66560, which setAxis
        // turns into 1024.
        go(hue, sign * wanted.amount * 256, wanted.Time(), at);
        return;
    }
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
        // Runs to the end of the range, so unlike a moving hue it finishes by itself.
        goAtRate(sat, wanted.mode == up ? maxSat : 0, wanted.amount, at);
        return;
    }
    int64_t target = wanted.sat;
    if (wanted.id == StepSaturation) {
        target = now.Sat + (wanted.mode == up ? wanted.amount : -wanted.amount);
    }
    go(sat, std::clamp<int64_t>(target, 0, maxSat) - now.Sat, wanted.Time(), at);
}

// Rates and sizes are signed here, so the sign gives the direction that the other commands take
// from a mode.
void ColorControl::runXY(const command& wanted, MonoTime at) {
    if (wanted.id == MoveColor && wanted.x == 0 && wanted.y == 0) {
        stopAll();
        return;
    }
    switchMode(ColorMode::XY);
    for (const axis which : {x, y}) {
        const int64_t value = which == x ? wanted.x : wanted.y;
        if (wanted.id == MoveColor) {
            axes[which].on = false;
            // From y = 20000, a rate of -100 heads for 0 and arrives after 200 seconds.
            if (value != 0) goAtRate(which, value > 0 ? maxXY : 0, std::abs(value), at);
            continue;
        }
        const int64_t from = valueOf(which);
        // A step counts from the present value, while MoveToColor names the target itself. From
        // 65000, a step of 1000 is cut to 65279, a change of 279.
        const int64_t target = wanted.id == StepColor ? from + value : value;
        go(which, std::clamp<int64_t>(target, 0, maxXY) - from, wanted.Time(), at);
    }
}

void ColorControl::runTemperature(const command& wanted, MonoTime at) {
    if (wanted.id == MoveColorTemperature && wanted.mode == stop) {
        axes[mireds].on = false;
        return;
    }
    // The command's limits can only narrow those of the light.
    const int64_t lower = std::clamp<int64_t>(wanted.min, lo, hi);
    // A max of 0 leaves the light's own limit in force. For the lower limit no such case is
    // needed, as clamping 0 gives `lo`.
    const int64_t upper = wanted.max != 0 ? std::clamp<int64_t>(wanted.max, lo, hi) : hi;
    switchMode(ColorMode::Temperature);
    if (wanted.id == MoveColorTemperature) {
        goAtRate(mireds, wanted.mode == up ? upper : lower, wanted.amount, at);
        return;
    }
    // Used by MoveToColorTemperature; a step replaces it, since its `mireds` field is 0.
    int64_t target = std::clamp<int64_t>(wanted.mireds, lo, hi);
    if (wanted.id == StepColorTemperature) {
        target = wanted.mode == up ? std::min(now.Mireds + wanted.amount, upper)
                                   : std::max(now.Mireds - wanted.amount, lower);
    }
    go(mireds, target - now.Mireds, wanted.Time(), at);
}

}  // namespace tarnwel::cluster
