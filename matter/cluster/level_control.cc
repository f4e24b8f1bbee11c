/*
 * Moves a level between 1 and 254, at once or over time. Invoke parses a command, and carryOut
 * turns it into a jump or a timed move that step advances on the timer. Set, Resume and the
 * switch's callback work on the same state. They decide under the mutex and gather what others
 * must hear in an effects value; apply delivers it after the release, because the owner's
 * callbacks may read the cluster again and would block on a held mutex.
 */
#include "matter/cluster/level_control.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "matter/cluster/toolkit.h"

namespace tarnwel::cluster {

namespace {

using namespace std::chrono_literals;

enum Attribute : uint32_t {
    CurrentLevel = 0x0000,
    RemainingTime = 0x0001,
    MinLevel = 0x0002,
    MaxLevel = 0x0003,
    Options = 0x000F,
    OnLevel = 0x0011,
    StartUpCurrentLevel = 0x4000,
};

// Each command also exists "with on/off", numbered four higher.
enum Command : uint32_t { MoveToLevel = 0, Move = 1, Step = 2, Stop = 3 };
// Command 6, for example, is Step (2) with this bit set.
constexpr uint32_t withOnOffBit = 4;

constexpr uint8_t min = 1;
constexpr uint8_t max = 254;
constexpr Duration minStep = 100ms;

uint8_t clampLevel(uint8_t level) { return std::clamp(level, min, max); }

// Rounds up, so that a running move doesn't show 0: 250 ms gives 3, and a single nanosecond gives
// 1.
uint16_t tenths(Duration time) { return static_cast<uint16_t>((time + 100ms - 1ns) / 100ms); }

}  // namespace

std::shared_ptr<LevelControl> LevelControl::New(std::shared_ptr<OnOff> onOff, uint8_t level,
                                                Clock& clock) {
    const std::shared_ptr<LevelControl> made(new LevelControl(std::move(onOff), level, clock));
    if (made->onOff) {
        // The cluster owns the switch, so the callback holds only a weak pointer; a shared one
        // would let the two keep each other alive. It needs the finished shared_ptr, which is why
        // this isn't done in the constructor.
        made->onOff->Couple([self = std::weak_ptr(made)](bool on) {
            if (const auto cluster = self.lock()) cluster->onOffChanged(on);
        });
    }
    return made;
}

LevelControl::LevelControl(std::shared_ptr<OnOff> onOff, uint8_t level, Clock& clock)
    : onOff(std::move(onOff)),
      clock(clock),
      level(clampLevel(level)),
      sent(clampLevel(level)),
      timer(clock, [this] { step(); }) {}

const dm::Info& LevelControl::Info() const {
    using dm::Privilege;
    static const dm::Info info{
        .ID = 0x0008,
        .Revision = 6,
        .FeatureMap = 0x3,
        .Attributes = {{CurrentLevel},
                       {RemainingTime},
                       {MinLevel},
                       {MaxLevel},
                       {Options, Privilege::View, Privilege::Operate},
                       {OnLevel, Privilege::View, Privilege::Operate},
                       {StartUpCurrentLevel, Privilege::View, Privilege::Manage}},
        .Commands = {{MoveToLevel},
                     {Move},
                     {Step},
                     {Stop},
                     {MoveToLevel | withOnOffBit},
                     {Move | withOnOffBit},
                     {Step | withOnOffBit},
                     {Stop | withOnOffBit}},
    };
    return info;
}

uint8_t LevelControl::Level() const {
    const MutexLock lock(mutex);
    return level;
}

bool LevelControl::Moving() const {
    const MutexLock lock(mutex);
    return moving.has_value();
}

bool LevelControl::EndedOff() const {
    const MutexLock lock(mutex);
    return endedOff;
}

Result<void> LevelControl::Read(const dm::Ctx&, uint32_t attribute, tlv::Writer& to, tlv::Tag tag) {
    const MutexLock lock(mutex);
    switch (attribute) {
        case CurrentLevel: to.Uint(tag, level); return {};
        case RemainingTime: to.Uint(tag, remaining); return {};
        case MinLevel: to.Uint(tag, min); return {};
        case MaxLevel: to.Uint(tag, max); return {};
        case Options: to.Uint(tag, options); return {};
        case OnLevel: WriteNullable(to, tag, onLevel); return {};
        case StartUpCurrentLevel: WriteNullable(to, tag, startUp); return {};
        default: return im::Status::UnsupportedAttribute;
    }
}

Result<void> LevelControl::Write(const dm::Ctx&, uint32_t attribute, const dm::WriteValue& value) {
    if (attribute == Options) {
        TRY(const auto wanted, WrittenUint(value, 3));
        const MutexLock lock(mutex);
        options = static_cast<uint8_t>(wanted);
    } else if (attribute == OnLevel || attribute == StartUpCurrentLevel) {
        // StartUpCurrentLevel also takes 0, which OnLevel refuses.
        const uint8_t lowest = attribute == OnLevel ? min : 0;
        TRY(const auto wanted, WrittenNullableUint(value, lowest, max));
        const MutexLock lock(mutex);
        (attribute == OnLevel ? onLevel : startUp) = wanted;
    } else {
        return im::Status::UnsupportedWrite;
    }
    Subscribers().Changed({attribute});
    return {};
}

Result<LevelControl::request> LevelControl::parse(uint32_t command, const tlv::Node& fields) {
    Args args(fields);
    request wanted;
    wanted.command = command & ~withOnOffBit;
    wanted.withOnOff = (command & withOnOffBit) != 0;
    uint8_t mode = 0;
    // The tags shift with the command. MoveToLevel has level 0, time 1, mask 2, override 3; Step
    // has mode 0, size 1, time 2, mask 3, override 4; Stop has only mask 0 and override 1.
    uint8_t next = 0;  // the tag of the next field
    if (wanted.command == Move || wanted.command == Step) mode = args.Uint<uint8_t>(next++);
    if (wanted.command == MoveToLevel || wanted.command == Step) {
        wanted.level = args.Uint<uint8_t>(next++);
    }
    if (wanted.command == Move) {
        wanted.time = args.NullableUint<uint8_t>(next++);
    } else if (wanted.command != Stop) {
        wanted.time = args.NullableUint<uint16_t>(next++);
    }
    wanted.optionsMask = args.Uint<uint8_t>(next++);
    wanted.optionsOverride = args.Uint<uint8_t>(next);
    TRY(args.Err());
    if (mode > 1 || (wanted.command == MoveToLevel && wanted.level > max)) {
        return im::Status::ConstraintError;
    }
    // carryOut divides by the rate of a Move, so 0 must not get through. A null rate does, and
    // means at once.
    if ((wanted.command == Move && wanted.time == 0) ||
        (wanted.command == Step && wanted.level == 0)) {
        return im::Status::InvalidCommand;
    }
    wanted.down = mode == 1;
    return wanted;
}

Result<dm::Response> LevelControl::Invoke(const dm::Ctx&, uint32_t command,
                                          const tlv::Node& fields) {
    if (!Info().Cmd(command)) return im::Status::UnsupportedCommand;
    TRY(const auto wanted, parse(command, fields));
    effects out;
    {
        const MutexLock lock(mutex);
        // A command that the options hold back still answers with success; its effects stay empty.
        if (wanted.withOnOff ||
            Executes(onOff.get(), options, wanted.optionsMask, wanted.optionsOverride)) {
            carryOut(wanted, out);
        }
    }
    apply(out);
    return dm::Response();
}

void LevelControl::carryOut(const request& wanted, effects& out) {
    // Describes the latest command only, so the previous one's result goes first.
    endedOff = false;
    const bool isLit = onOff && onOff->On();
    // A move to level 1 doesn't count as up while the light is off, so a fade to off can't light
    // it first. On a lit light it does, and the switch is told "on" again.
    const bool up = wanted.command == MoveToLevel ? isLit || wanted.level > min : !wanted.down;
    // The switch goes on when the move begins, not when it ends. If goTo finishes at once at the
    // minimum, it overwrites this with false.
    if (wanted.withOnOff && up && wanted.command != Stop) out.turn = true;
    const Duration time = wanted.time.value_or(0) * 100ms;
    switch (wanted.command) {
        case MoveToLevel: goTo(clampLevel(wanted.level), time, wanted.withOnOff, out); break;
        case Move: {
            const uint8_t target = wanted.down ? min : max;
            // Here the time field is a rate in levels a second: from 100 down to 1 at 10 a second
            // is 99 s / 10 = 9.9 s.
            const Duration way = std::abs(target - level) * Duration(1s);
            goTo(target, wanted.time ? way / *wanted.time : Duration(), wanted.withOnOff, out);
            break;
        }
        case Step: {
            // Computed as int, since uint8_t would wrap: 4 - 50 is -46, which the clamp turns into
            // 1.
            const int target = wanted.down ? level - wanted.level : level + wanted.level;
            goTo(static_cast<uint8_t>(std::clamp<int>(target, min, max)), time, wanted.withOnOff,
                 out);
            break;
        }
        default:
            // Checked before stop clears the move. A Stop with nothing moving must not reach
            // OnRepeat.
            if (moving) arrive(out);
            stop(out);
            setRemaining(0, false, out);
            break;
    }
}

void LevelControl::goTo(uint8_t target, Duration time, bool withOnOff, effects& out) {
    stop(out);
    // Too short for one tick, or no way to go: the move ends here without the timer. arrive still
    // runs, so the owner hears of a repeated level.
    if (time < minStep || target == level) {
        setRemaining(0, false, out);
        setLevel(target, out);
        arrive(out);
        endedOff = withOnOff && target == min;
        if (endedOff) out.turn = false;
        return;
    }
    move(target, time, withOnOff, out);
}

void LevelControl::Resume(uint8_t to, MonoTime end) {
    effects out;
    {
        const MutexLock lock(mutex);
        stop(out);
        // An end that has already passed becomes the shortest move, so step still finishes it. A
        // target of 0 becomes level 1 with the switch, which step ends by turning off.
        move(clampLevel(to), std::max(end - clock.Now().Mono, minStep), to == 0, out);
    }
    apply(out);
}

void LevelControl::move(uint8_t target, Duration time, bool withOnOff, effects& out) {
    const MonoTime now = clock.Now().Mono;
    // One level a tick, but no faster than 100 ms: 10 levels in 5 s tick every 500 ms, while 100
    // levels in 2 s would need 20 ms and skip levels instead. The inner max avoids a division by
    // zero when Resume aims at the present level.
    const Duration tick = std::max(time / std::max(std::abs(target - level), 1), minStep);
    moving = out.began = transition{withOnOff, level, target, now, time, tick, now};
    setRemaining(tenths(time), time >= 1s, out);
    timer.Start(tick);
}

void LevelControl::step() {
    effects out;
    {
        const MutexLock lock(mutex);
        if (!timer.Take() || !moving) return;
        const MonoTime now = clock.Now().Mono;
        // Progress follows the clock and not the number of ticks, so a late tick doesn't lengthen
        // the move.
        const Duration gone = now - moving->start;
        if (gone >= moving->total) {
            const transition done = *moving;
            moving.reset();
            level = done.to;
            out.changed.Add(CurrentLevel);
            arrive(out);
            setRemaining(0, false, out);
            endedOff = done.withOnOff && done.to == min;
            if (endedOff) out.turn = false;
        } else {
            setRemaining(tenths(moving->total - gone), false, out);
            const int64_t way = moving->to - moving->from;
            // From 100 to 200 in 2 s, after 1.5 s: 100 + 1.5 * 100 / 2 = 175.
            level = static_cast<uint8_t>(moving->from + gone.count() * way / moving->total.count());
            // Between reports the level moves on unseen: `sent` and the subscribers keep the last
            // reported value until the next one or the end.
            if (now - moving->lastReport >= 1s) {
                moving->lastReport = now;
                out.changed.Add(CurrentLevel);
                tellOwner(out);
            }
            timer.Start(moving->tick);
        }
    }
    apply(out);
}

// Ends a move at the current level, and reports it: subscribers have not heard of the last steps.
void LevelControl::stop(effects& out) {
    if (std::exchange(moving, std::nullopt)) out.changed.Add(CurrentLevel);
    timer.Stop();
}

void LevelControl::setLevel(uint8_t next, effects& out) {
    if (std::exchange(level, next) != next) out.changed.Add(CurrentLevel);
}

void LevelControl::arrive(effects& out) {
    // Must come before tellOwner, which makes the two equal. Thus an arrival leads to either
    // OnRepeat or OnChange, not both.
    if (level == sent) out.repeated = level;
    tellOwner(out);
}

void LevelControl::tellOwner(effects& out) {
    if (std::exchange(sent, level) != level) out.owner = level;
}

// Subscribers hear when a long move begins, not of every tenth of a second, and when any move ends:
// somebody may have subscribed during it.
void LevelControl::setRemaining(uint16_t next, bool longMove, effects& out) {
    if (std::exchange(remaining, next) == next) return;
    // A move of 2 s (20) from rest is told at its start; one of exactly 1 s (10) isn't, as the
    // difference must exceed 10. The updates from step pass false and stay silent until 0.
    if (next == 0 || (longMove && std::abs(next - reported) > 10)) {
        reported = next;
        out.changed.Add(RemainingTime);
    }
}

void LevelControl::Set(uint8_t measured) {
    measured = clampLevel(measured);
    effects out;
    {
        const MutexLock lock(mutex);
        if (moving && measured == sent) return;  // the device repeats our command
        stop(out);
        setRemaining(0, false, out);
        setLevel(measured, out);
        // The reading came from the device, so it counts as known and isn't sent back through
        // OnChange.
        sent = measured;
    }
    apply(out);
}

void LevelControl::onOffChanged(bool on) {
    effects out;
    {
        const MutexLock lock(mutex);
        stop(out);
        setRemaining(0, false, out);
        if (on) {
            if (onLevel) setLevel(clampLevel(*onLevel), out);
            tellOwner(out);
        } else if (onLevel) {
            // The owner isn't told of this drop to 1, and `sent` keeps the old level. The next
            // switch-on compares its level with that.
            setLevel(min, out);
        }
    }
    apply(out);
}

void LevelControl::apply(const effects& out) {
    Announce(out.changed);
    // The switch comes before the level, so the owner of a finished fade hears "off" first and
    // then 1.
    if (out.turn && onOff) onOff->Report(*out.turn);
    if (out.owner && OnChange) OnChange(*out.owner);
    if (out.repeated && OnRepeat) OnRepeat(*out.repeated);
    if (out.began && OnMove) {
        // A fade to off is passed as 0, the form that Resume takes to continue it.
        const bool endsOff = out.began->withOnOff && out.began->to == min;
        OnMove(endsOff ? 0 : out.began->to, out.began->total);
    }
}

}  // namespace tarnwel::cluster
