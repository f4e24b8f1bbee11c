/*
 * Turns a controller's lock command into a call to the device, and the device's reports into
 * attribute changes and events. Invoke only stores the command as pending and calls the device;
 * the state changes when the device reports through SetState, which uses up a matching pending
 * command to name its controller in the event. Failed uses it up for an error event instead. The
 * mutex guards the state and the pending command, and it is released before subscribers or the
 * device are called.
 */
#include "matter/cluster/door_lock.h"

#include <utility>

#include "matter/cluster/toolkit.h"

namespace tarnwel::cluster {

namespace {

enum Attribute : uint32_t {
    LockStateNow = 0x0000,
    LockType = 0x0001,
    ActuatorEnabled = 0x0002,
    OperatingMode = 0x0025,
    SupportedOperatingModes = 0x0026,
};
enum Command : uint32_t { LockDoor = 0x00, UnlockDoor = 0x01 };
enum Event : uint32_t { DoorLockAlarm = 0x00, LockOperation = 0x02, LockOperationError = 0x03 };
enum Source : uint8_t { Unspecified = 0, Remote = 7 };

// An unknown state and NotFullyLocked give no operation, so SetState reports the attribute for
// them but sends no LockOperation event.
std::optional<LockOperationType> operationTo(std::optional<LockState> state) {
    if (state == LockState::Locked) return LockOperationType::Lock;
    if (state == LockState::Unlocked) return LockOperationType::Unlock;
    if (state == LockState::Unlatched) return LockOperationType::Unlatch;
    return {};
}

// Requester holds 0 for what isn't known; events carry null in its place.
std::optional<uint64_t> known(uint64_t number) {
    return number != 0 ? std::optional(number) : std::nullopt;
}

// Fills two neighbouring tags: with `first` 3 the fabric goes to tag 3 and the node to tag 4.
void write(tlv::Writer& to, uint8_t first, const Requester& who) {
    WriteNullable(to, first, known(who.FabricIndex));
    WriteNullable(to, static_cast<uint8_t>(first + 1), known(who.NodeID));
}

}  // namespace

const dm::Info& DoorLock::Info() const {
    static const dm::Info info{
        .ID = 0x0101,
        .Revision = 8,
        .Attributes = {{LockStateNow},
                       {LockType},
                       {ActuatorEnabled},
                       {OperatingMode},
                       {SupportedOperatingModes}},
        .Commands = {{.ID = LockDoor, .Timed = true}, {.ID = UnlockDoor, .Timed = true}},
        .Events = {{DoorLockAlarm}, {LockOperation}, {LockOperationError}},
    };
    return info;
}

std::optional<LockState> DoorLock::State() const {
    const MutexLock lock(mutex);
    return state;
}

std::optional<LockOperationType> DoorLock::Pending() const {
    const MutexLock lock(mutex);
    // A request past its time is only hidden here. It stays stored until take removes it or the
    // next command replaces it.
    if (!pending || clock.Now().Mono > pending->until) return {};
    return pending->operation;
}

Result<void> DoorLock::Read(const dm::Ctx&, uint32_t attribute, tlv::Writer& to, tlv::Tag tag) {
    switch (attribute) {
        case LockStateNow: WriteNullable(to, tag, State()); return {};
        case LockType: to.Uint(tag, type); return {};
        case ActuatorEnabled: to.Bool(tag, true); return {};
        case OperatingMode: to.Uint(tag, 0); return {};
        case SupportedOperatingModes: to.Uint(tag, 0xFFF6); return {};
        default: return im::Status::UnsupportedAttribute;
    }
}

Result<dm::Response> DoorLock::Invoke(const dm::Ctx& ctx, uint32_t command,
                                      const tlv::Node& fields) {
    if (command != LockDoor && command != UnlockDoor) return im::Status::UnsupportedCommand;
    const bool locks = command == LockDoor;
    const auto operation = locks ? LockOperationType::Lock : LockOperationType::Unlock;
    const auto& callback = locks ? OnLock : OnUnlock;

    Args args(fields);
    const bool withCode = args.OptOctets(0, 0, 65536).has_value();
    // Malformed fields end here, before an error event is sent or a request is stored.
    TRY(args.Err());
    // Without a CASE session the node ID is left at 0, which the events show as null.
    const bool byNode = ctx.Subject.AuthMode == dm::AuthMode::CASE;
    const Requester who{ctx.Subject.FabricIndex, byNode ? ctx.Subject.NodeID : 0};
    if (withCode || !callback) {  // the device can't check codes
        emitError(operation, who);
        return im::Status::Failure;
    }
    {
        const MutexLock lock(mutex);
        // Stored before the callback, because the device may report the new state from inside it.
        // A second command within the minute replaces the first, so only the latest controller can
        // be named.
        pending = request{operation, who, clock.Now().Mono + std::chrono::seconds(60)};
    }
    callback(who);
    return dm::Response();
}

std::optional<Requester> DoorLock::take(LockOperationType operation) {
    if (!pending || pending->operation != operation) return {};
    // Cleared even when it has expired, so a late report drops it for good. A request for another
    // operation stays: a report of Locked leaves a pending Unlock in place.
    const request taken = *std::exchange(pending, std::nullopt);
    return clock.Now().Mono <= taken.until ? std::optional(taken.who) : std::nullopt;
}

bool DoorLock::SetState(std::optional<LockState> next) {
    const auto operation = operationTo(next);
    std::optional<Requester> source;
    bool changed = false;
    bool moved = false;
    {
        const MutexLock lock(mutex);
        if (operation) source = take(*operation);
        changed = std::exchange(state, next) != next;
        if (next) {
            // lastKnown skips the unknown states. Locked, unknown, Locked changes the attribute
            // twice but is no move; Locked, unknown, Unlocked is one. The first known state has
            // nothing before it, so it isn't one either.
            const auto before = std::exchange(lastKnown, next);
            moved = before && before != next;
        }
    }
    const auto to = Subscribers();
    if (changed) to.Changed({LockStateNow});
    // A command also gets its event when the lock was already there: LockDoor on a locked lock,
    // answered by a report of Locked, is sent although this returns false.
    if (!operation || !(moved || source)) return moved;
    to.Emit(LockOperation, dm::Priority::Critical,
            Struct([operation = *operation, source](tlv::Writer& data) {
                data.Uint(0, static_cast<uint8_t>(operation));
                data.Uint(1, source ? Remote : Unspecified);
                data.Null(2);
                write(data, 3, source.value_or(Requester()));
            }));
    return moved;
}

void DoorLock::Alarm(uint8_t code) const {
    Subscribers().Emit(DoorLockAlarm, dm::Priority::Critical, StructOf(code));
}

// Without a live request for this operation nothing is sent, as there is no controller to name.
void DoorLock::Failed(LockOperationType operation) {
    std::optional<Requester> who;
    {
        const MutexLock lock(mutex);
        who = take(operation);
    }
    if (who) emitError(operation, *who);
}

void DoorLock::emitError(LockOperationType operation, const Requester& who) const {
    Subscribers().Emit(LockOperationError, dm::Priority::Critical,
                       Struct([operation, who](tlv::Writer& data) {
                           data.Uint(0, static_cast<uint8_t>(operation));
                           // Both callers, Invoke and Failed, report on a controller's command, so
                           // the source is fixed.
                           data.Uint(1, Remote);
                           data.Uint(2, 0);
                           data.Null(3);
                           write(data, 4, who);
                       }));
}

}  // namespace tarnwel::cluster
