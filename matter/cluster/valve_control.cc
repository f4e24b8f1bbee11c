/*
 * Serves a valve that opens and closes on command, with an optional time until it closes. Commands
 * set a target and mark the valve as moving, and the device's Report then settles the state and
 * clears the target. State and time change under the mutex while an effects object collects what
 * others must hear; apply passes that on after the lock has ended. The remaining time is either a
 * stored number or, while the timer runs, the distance to the deadline.
 */
#include "matter/cluster/valve_control.h"

#include <algorithm>
#include <utility>

#include "matter/cluster/toolkit.h"

namespace tarnwel::cluster {

namespace {

enum Attribute : uint32_t {
    OpenDuration = 0x0000,
    DefaultOpenDurationNow = 0x0001,
    RemainingDuration = 0x0003,
    CurrentState = 0x0004,
    TargetState = 0x0005,
    ValveFault = 0x0009,
};
enum Command : uint32_t { OpenCommand = 0x00, CloseCommand = 0x01 };
enum Event : uint32_t { ValveStateChanged = 0x00, ValveFaultEvent = 0x01 };

constexpr uint8_t failureDueToFault = 2;

// Rounds up, so 400 ms left still reads as 1 and 0 appears only when the time is over.
uint32_t wholeSeconds(Duration left) {
    return static_cast<uint32_t>(std::chrono::ceil<std::chrono::seconds>(left).count());
}

}  // namespace

const dm::Info& ValveControl::Info() const {
    using dm::Privilege;
    static const dm::Info info{
        .ID = 0x0081,
        .Attributes = {{OpenDuration},
                       {DefaultOpenDurationNow, Privilege::View, Privilege::Operate},
                       {RemainingDuration},
                       {CurrentState},
                       {TargetState},
                       {ValveFault}},
        .Commands = {{OpenCommand}, {CloseCommand}},
        .Events = {{ValveStateChanged}, {ValveFaultEvent}},
    };
    return info;
}

ValveControl::States ValveControl::State() const {
    const MutexLock lock(mutex);
    return {current, target};
}

void ValveControl::Report(std::optional<ValveState> state) {
    effects out;
    {
        const MutexLock lock(mutex);
        const bool isFirst = !current;
        setState(state, out);
        // The first known state is no change of the valve, so the attribute is reported but no
        // event is sent. After a report without a state, current is empty again and the next
        // report counts as the first.
        if (isFirst) out.states.clear();
        if (std::exchange(target, std::nullopt)) out.changed.Add(TargetState);
        // An unknown state is treated like a closed one: the times are cleared and the timer
        // stops. Open and Transitioning leave them alone.
        if (state.value_or(ValveState::Closed) == ValveState::Closed) setTime({}, {}, out);
    }
    apply(out);
}

void ValveControl::SetFault(uint8_t bits) {
    // The same bits again send no second event, but going back to 0 does send one.
    if (!Store(ValveFault, &ValveControl::fault, bits)) return;
    Subscribers().Emit(ValveFaultEvent, dm::Priority::Info, StructOf(bits));
}

void ValveControl::SetDefaultOpenDuration(uint32_t wanted) {
    Store(DefaultOpenDurationNow, &ValveControl::defaultDuration,
          wanted > 0 ? Seconds(wanted) : std::nullopt);
}

void ValveControl::SetRemaining(uint32_t seconds) {
    const Seconds next = seconds > 0 ? Seconds(seconds) : std::nullopt;
    effects out;
    {
        const MutexLock lock(mutex);
        // The whole duration is never less than what remains: with 60 stored, 90 left raises it to
        // 90 and 30 left keeps it at 60. An empty duration compares as less than any number.
        setTime(next ? std::max(openDuration, next) : std::nullopt, next, out);
    }
    apply(out);
}

void ValveControl::CloseAt(MonoTime end, uint32_t duration) {
    effects out;
    {
        const MutexLock lock(mutex);
        const Duration left = std::max(end - clock.Now().Mono, Duration());
        setTime(duration, wholeSeconds(left), out);
        // The deadline and the start must follow setTime, which stops the timer. An end that has
        // already passed gives 0 left and a step that is due at once.
        deadline = end;
        timer.Start(left);
    }
    apply(out);
}

Result<void> ValveControl::Read(const dm::Ctx&, uint32_t attribute, tlv::Writer& to, tlv::Tag tag) {
    const MutexLock lock(mutex);
    switch (attribute) {
        case OpenDuration: WriteNullable(to, tag, openDuration); return {};
        case DefaultOpenDurationNow: WriteNullable(to, tag, defaultDuration); return {};
        case RemainingDuration: WriteNullable(to, tag, left()); return {};
        case CurrentState: WriteNullable(to, tag, current); return {};
        case TargetState: WriteNullable(to, tag, target); return {};
        case ValveFault: to.Uint(tag, fault); return {};
        default: return im::Status::UnsupportedAttribute;
    }
}

Result<void> ValveControl::Write(const dm::Ctx&, uint32_t attribute, const dm::WriteValue& value) {
    if (attribute != DefaultOpenDurationNow) return im::Status::UnsupportedWrite;
    TRY(const Seconds wanted, WrittenNullableUint<uint32_t>(value, 1, UINT32_MAX));
    const bool changed = Store(DefaultOpenDurationNow, &ValveControl::defaultDuration, wanted);
    // Writing the value that is already stored doesn't reach OnDefault.
    if (changed && OnDefault) OnDefault(wanted);
    return {};
}

Result<dm::Response> ValveControl::Invoke(const dm::Ctx&, uint32_t command,
                                          const tlv::Node& fields) {
    if (command != OpenCommand && command != CloseCommand) return im::Status::UnsupportedCommand;
    // An absent duration means the default one, null means without end.
    std::optional<Seconds> wanted;
    if (command == OpenCommand) {
        Args args(fields);
        if (fields.Field(0)) wanted = args.NullableUint<uint32_t>(0);
        const bool level = fields.Field(1).has_value();
        const bool levelIsZero = level && args.Uint<uint8_t>(1) == 0;
        // Comes before the range check, so a field of the wrong type is an InvalidCommand and not
        // a ConstraintError.
        TRY(args.Err());
        if (wanted == Seconds(0) || levelIsZero) return im::Status::ConstraintError;
    }
    effects out;
    {
        const MutexLock lock(mutex);
        // While a fault is set, closing is refused as well as opening. Nothing has been changed
        // yet, so out needs no apply.
        if (fault != 0) return dm::ClusterStatus{im::Status::Failure, failureDueToFault};
        if (command == OpenCommand) {
            // With a default of 600, an absent duration gives 600 and 60 gives 60. A null one is a
            // present but empty value, so value_or keeps it and the valve stays open without end.
            open(wanted.value_or(defaultDuration), out);
        } else {
            close(out);
        }
    }
    apply(out);
    return dm::Response();
}

// Starts no timer: the remaining time stands still until SetRemaining or CloseAt is called.
void ValveControl::open(Seconds duration, effects& out) {
    aim(ValveState::Open, out);
    setTime(duration, duration, out);
    out.open = duration;
}

void ValveControl::close(effects& out) {
    setTime({}, {}, out);
    aim(ValveState::Closed, out);
    out.close = true;
}

// Sets the target. The valve counts as moving until the device reports its state.
void ValveControl::aim(ValveState at, effects& out) {
    if (std::exchange(target, at) != at) out.changed.Add(TargetState);
    setState(ValveState::Transitioning, out);
}

// States are queued in the order they occur, one event for each. Losing the state changes the
// attribute but queues no event.
void ValveControl::setState(std::optional<ValveState> next, effects& out) {
    if (std::exchange(current, next) == next) return;
    out.changed.Add(CurrentState);
    if (next) out.states.push_back(*next);
}

// Subscribers hear when the remaining time appears, disappears or rises, not of each second.
void ValveControl::setTime(Seconds duration, Seconds next, effects& out) {
    if (std::exchange(openDuration, duration) != duration) out.changed.Add(OpenDuration);
    // Must be read before the timer stops and remaining is overwritten, as left depends on both.
    const Seconds before = left();
    timer.Stop();
    remaining = next;
    // Going from 60 to 90 or to no value is announced, going from 60 to 50 isn't.
    if (before.has_value() != next.has_value() || next > before) out.changed.Add(RemainingDuration);
}

ValveControl::Seconds ValveControl::left() const {
    if (!timer.Pending()) return remaining;
    return wholeSeconds(std::max(deadline - clock.Now().Mono, Duration()));
}

// A command or report may take the mutex after the step fell due. Take then refuses the step;
// without that check, a valve that was just opened anew would be closed.
void ValveControl::runOut() {
    effects out;
    {
        const MutexLock lock(mutex);
        if (!timer.Take()) return;
        close(out);
    }
    apply(out);
}

// Call it without the mutex. The callbacks come last because a device may answer at once with
// Report, whose news must follow what is announced here.
void ValveControl::apply(const effects& out) {
    Announce(out.changed);
    for (const ValveState state : out.states) {
        Subscribers().Emit(ValveStateChanged, dm::Priority::Info,
                           StructOf(static_cast<uint8_t>(state)));
    }
    // The outer optional tells that an open was ordered; the inner one, passed to OnOpen, is empty
    // when the valve has no closing time.
    if (out.open && OnOpen) OnOpen(*out.open);
    if (out.close && OnClose) OnClose();
}

}  // namespace tarnwel::cluster
