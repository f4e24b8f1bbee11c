/*
 * Keeps the on/off state of a device and counts down the times after which it turns off or may be
 * turned on again. Commands from controllers, the owner and the level cluster meet in `run`, which
 * changes `now` under the mutex, lets `plan` start or stop the timer, and hands copies of the old
 * and new values to `tell` once the mutex is free. `tick` takes the same path for each step of the
 * countdown. `Write` and `Resume` change the times directly, so they call `plan` and report by
 * themselves.
 */
#include "matter/cluster/on_off.h"

#include <algorithm>
#include <utility>

#include "matter/cluster/toolkit.h"

namespace tarnwel::cluster {

namespace {

enum Attribute : uint32_t {
    OnOffValue = 0x0000,
    GlobalSceneControl = 0x4000,
    OnTime = 0x4001,
    OffWaitTime = 0x4002,
    StartUpOnOff = 0x4003,
};

enum Command : uint32_t {
    Off = 0x00,
    OnCommand = 0x01,
    Toggle = 0x02,
    OffWithEffect = 0x40,
    OnWithRecallGlobalScene = 0x41,
    OnWithTimedOff = 0x42,
};

constexpr Duration step = std::chrono::milliseconds(100);
constexpr uint16_t maxTime = 0xFFFE;  // steps

}  // namespace

OnOff::OnOff(bool on, Clock& clock) : clock(clock), timer(clock, [this] { tick(); }) {
    now.on = on;
}

const dm::Info& OnOff::Info() const {
    using dm::Privilege;
    static const dm::Info info{
        .ID = 0x0006,
        .Revision = 6,
        .FeatureMap = 0x1,
        .Attributes = {{OnOffValue},
                       {GlobalSceneControl},
                       {OnTime, Privilege::View, Privilege::Operate},
                       {OffWaitTime, Privilege::View, Privilege::Operate},
                       {StartUpOnOff, Privilege::View, Privilege::Manage}},
        .Commands = {{Off},
                     {OnCommand},
                     {Toggle},
                     {OffWithEffect},
                     {OnWithRecallGlobalScene},
                     {OnWithTimedOff}},
    };
    return info;
}

bool OnOff::On() const {
    const MutexLock lock(mutex);
    return now.on;
}

std::optional<uint32_t> OnOff::SecondsLeft() const {
    const MutexLock lock(mutex);
    if (!now.on || now.onTime == 0) return {};
    // Tenths to whole seconds, rounded up: 10 gives 1 and 11 gives 2, so a running time never
    // shows as 0.
    return (now.onTime + 9) / 10;
}

void OnOff::Resume(MonoTime end) {
    {
        const MutexLock lock(mutex);
        if (!now.on || now.onTime > 0) return;
        // Rounds up to whole steps: 250 ms left makes 3 steps, 200 ms makes 2.
        const auto left = (end - clock.Now().Mono + step - Duration(1)) / step;
        // An end that has passed becomes one step, so `tick` turns it off in the usual way, with
        // all reports. The upper limit, about 109 minutes, keeps the cast from wrapping.
        now.onTime = static_cast<uint16_t>(std::clamp<int64_t>(left, 1, maxTime));
        plan();
    }
    Subscribers().Changed({OnTime});
}

void OnOff::Set(bool on) { run(on ? OnCommand : Off, {}, true); }

void OnOff::Report(bool on) {
    // Read before `run`, which may change it. `OnRepeat` is for the case in which `tell` has no
    // change to pass to `OnChange`.
    const bool repeats = On() == on;
    run(on ? OnCommand : Off, {}, false);
    if (repeats && OnRepeat) OnRepeat(on);
}

void OnOff::Couple(std::function<void(bool)> to) {
    const MutexLock lock(mutex);
    level = std::move(to);
}

Result<void> OnOff::Read(const dm::Ctx&, uint32_t attribute, tlv::Writer& to, tlv::Tag tag) {
    const MutexLock lock(mutex);
    switch (attribute) {
        case OnOffValue: to.Bool(tag, now.on); return {};
        case GlobalSceneControl: to.Bool(tag, now.globalScene); return {};
        case OnTime: to.Uint(tag, now.onTime); return {};
        case OffWaitTime: to.Uint(tag, now.offWait); return {};
        case StartUpOnOff: WriteNullable(to, tag, startUp); return {};
        default: return im::Status::UnsupportedAttribute;
    }
}

Result<void> OnOff::Write(const dm::Ctx&, uint32_t attribute, const dm::WriteValue& value) {
    if (attribute == StartUpOnOff) {
        TRY(const auto wanted, WrittenNullableUint<uint8_t>(value, 0, 2));
        const MutexLock lock(mutex);
        startUp = wanted;
    } else if (attribute == OnTime || attribute == OffWaitTime) {
        TRY(const auto wanted, WrittenUint(value, 0xFFFF));
        const MutexLock lock(mutex);
        (attribute == OnTime ? now.onTime : now.offWait) = static_cast<uint16_t>(wanted);
        // Writing 50 to OnTime while on starts a countdown of 5 seconds, and writing 0 ends it.
        // While off, OnTime is stored but not counted.
        plan();
    } else {
        return im::Status::UnsupportedWrite;
    }
    Subscribers().Changed({attribute});
    if (attribute == OnTime && OnTimer) OnTimer();
    return {};
}

Result<dm::Response> OnOff::Invoke(const dm::Ctx&, uint32_t command, const tlv::Node& fields) {
    Args args(fields);
    timedOff times;
    switch (command) {
        case Off:
        case OnCommand:
        case Toggle:
        case OnWithRecallGlobalScene: break;
        case OffWithEffect:  // there is one effect: off
            // The fields are read only for the errors that `args` collects; their values change
            // nothing.
            args.Uint<uint8_t>(0);
            args.Uint<uint8_t>(1);
            break;
        case OnWithTimedOff:
            times.onlyWhenOn = (args.Uint<uint8_t>(0) & 1) != 0;
            times.onTime = args.Uint<uint16_t>(1);
            times.offWait = args.Uint<uint16_t>(2);
            break;
        default: return im::Status::UnsupportedCommand;
    }
    TRY(args.Err());
    if (std::max(times.onTime, times.offWait) > maxTime) return im::Status::ConstraintError;
    const bool wasOn = On();
    run(command, times, true);
    // Toggle isn't here because it changes the state each time. OnWithTimedOff counts only if it
    // would also have turned on a device that was off.
    const bool turnsOn = command == OnCommand || (command == OnWithTimedOff && !times.onlyWhenOn);
    const bool repeats = wasOn ? turnsOn : command == Off || command == OffWithEffect;
    if (repeats && OnRepeat) OnRepeat(wasOn);
    if (command == OnWithTimedOff && OnTimer) OnTimer();
    return dm::Response();
}

void OnOff::run(uint32_t command, const timedOff& times, bool local) {
    MutexLock lock(mutex);
    // `tell` compares two copies, since `now` may change again as soon as the mutex is released.
    const values before = now;
    const auto turnOff = [&]() REQUIRES(mutex) {
        now.on = false;
        // `offWait` stays. If it isn't 0, `plan` goes on counting it while the device is off.
        now.onTime = 0;
    };
    const auto turnOn = [&]() REQUIRES(mutex) {
        now.on = true;
        now.globalScene = true;
        if (now.onTime == 0) now.offWait = 0;
    };
    switch (command) {
        case Off: turnOff(); break;
        case OnCommand: turnOn(); break;
        case Toggle: now.on ? turnOff() : turnOn(); break;
        case OffWithEffect:
            // Only a device that was on clears the flag. A second OffWithEffect while off leaves
            // it as it is.
            if (now.on) now.globalScene = false;
            turnOff();
            break;
        case OnWithRecallGlobalScene:
            // Works once after an OffWithEffect: `turnOn` sets the flag again, so the next recall
            // does nothing.
            if (!now.globalScene) turnOn();
            break;
        case OnWithTimedOff:
            if (times.onlyWhenOn && !now.on) break;
            if (now.offWait > 0 && !now.on) {
                // During the wait the command can't turn the device on, only shorten the wait:
                // with 100 left, 300 leaves 100 and 50 makes it 50.
                now.offWait = std::min(now.offWait, times.offWait);
            } else {
                // A new time never shortens the one that is running: with 200 left, 50 leaves 200.
                now.onTime = std::max(now.onTime, times.onTime);
                now.offWait = times.offWait;
                now.on = true;
            }
            break;
        default: break;
    }
    plan();
    const values after = now;
    lock.Unlock();
    tell(before, after, local);
}

void OnOff::tick() {
    MutexLock lock(mutex);
    // Must come first: it drops a step that was stopped or restarted while this thread waited for
    // the mutex, and it clears the due time, without which `plan` wouldn't start the next step.
    if (!timer.Take()) return;
    const values before = now;
    // The decrement is part of the condition, so only the step from 1 to 0 gets into the branch.
    // The wait is cleared there, so a device whose time ran out can be turned on at once.
    if (now.on && now.onTime > 0 && --now.onTime == 0) {
        now.offWait = 0;
        now.on = false;
    } else if (!now.on && now.offWait > 0) {
        now.offWait--;
    }
    plan();
    const values after = now;
    lock.Unlock();
    tell(before, after, true);
}

// Runs the countdown as long as there is something to count.
void OnOff::plan() {
    const bool needed = now.on ? now.onTime > 0 : now.offWait > 0;
    if (!needed) {
        timer.Stop();
    } else if (!timer.Pending()) {
        // A step that is already pending is left alone. Otherwise frequent commands would keep
        // pushing it back and the countdown would stand still.
        timer.Start(step);
    }
}

void OnOff::tell(const values& before, const values& after, bool local) {
    Changes changed;
    if (before.on != after.on) changed.Add(OnOffValue);
    if (before.globalScene != after.globalScene) changed.Add(GlobalSceneControl);
    if (before.onTime != after.onTime) changed.Add(OnTime);
    if (before.offWait != after.offWait) changed.Add(OffWaitTime);
    Announce(changed);
    if (before.on == after.on) return;
    if (OnChange) OnChange(after.on);
    // A change that came from the level cluster must not be sent back to it.
    if (!local) return;
    MutexLock lock(mutex);
    // Copied under the mutex, as `Couple` may replace it, and called without it, so that the
    // callback may use this cluster.
    const auto coupled = level;
    lock.Unlock();
    if (coupled) coupled(after.on);
}

bool Executes(const OnOff* light, uint8_t options, uint8_t mask, uint8_t override) {
    constexpr uint8_t executeIfOff = 0x01;
    if (light == nullptr || light->On()) return true;
    // The command's `override` counts only where `mask` has the bit. With options 0, mask 1 and
    // override 1 it is carried out while off; with mask 0 `options` decides, and it isn't.
    return (((mask & executeIfOff) != 0 ? override : options) & executeIfOff) != 0;
}

}  // namespace tarnwel::cluster
