/*
 * Counts down the seconds for which an endpoint identifies itself. A write of IdentifyTime and the
 * Identify command both go to set, which starts or stops a one-second timer; step runs on that
 * timer and starts it again until no time is left. The count and the timer share the mutex, and
 * tell runs after its release.
 */
#include "matter/cluster/identify.h"

#include <utility>

#include "matter/cluster/toolkit.h"

namespace tarnwel::cluster {

namespace {

enum Attribute : uint32_t { IdentifyTime = 0x0000, IdentifyType = 0x0001 };
enum Command : uint32_t { IdentifyCommand = 0x00, TriggerEffect = 0x40 };

}  // namespace

const dm::Info& Identify::Info() const {
    using dm::Privilege;
    static const dm::Info info{
        .ID = 0x0003,
        .Revision = 5,
        .Attributes = {{IdentifyTime, Privilege::View, Privilege::Operate}, {IdentifyType}},
        .Commands = {{IdentifyCommand, Privilege::Manage}, {TriggerEffect, Privilege::Manage}},
    };
    return info;
}

uint16_t Identify::Identifying() const {
    const MutexLock lock(mutex);
    return left;
}

Result<void> Identify::Read(const dm::Ctx&, uint32_t attribute, tlv::Writer& to, tlv::Tag tag) {
    switch (attribute) {
        case IdentifyTime: to.Uint(tag, Identifying()); return {};
        case IdentifyType: to.Uint(tag, Type); return {};
        default: return im::Status::UnsupportedAttribute;
    }
}

Result<void> Identify::Write(const dm::Ctx&, uint32_t attribute, const dm::WriteValue& value) {
    if (attribute != IdentifyTime) return im::Status::UnsupportedWrite;
    TRY(const auto seconds, WrittenUint(value, 0xFFFF));
    set(static_cast<uint16_t>(seconds));
    return {};
}

Result<dm::Response> Identify::Invoke(const dm::Ctx&, uint32_t command, const tlv::Node& fields) {
    Args args(fields);
    if (command == IdentifyCommand) {
        const auto seconds = args.Uint<uint16_t>(0);
        TRY(args.Err());
        set(seconds);
    } else if (command == TriggerEffect) {
        const auto effect = args.Uint<uint8_t>(0);
        const auto variant = args.Uint<uint8_t>(1);
        TRY(args.Err());
        // An effect leaves the countdown alone, and the command succeeds even when no callback is
        // set.
        if (OnEffect) OnEffect(effect, variant);
    } else {
        return im::Status::UnsupportedCommand;
    }
    return dm::Response();
}

void Identify::set(uint16_t seconds) {
    uint16_t before = 0;
    {
        const MutexLock lock(mutex);
        // A new time replaces a running countdown and begins a fresh second; 0 ends it.
        before = std::exchange(left, seconds);
        if (left > 0) {
            timer.Start(std::chrono::seconds(1));
        } else {
            timer.Stop();
        }
    }
    if (before != seconds) tell(before, seconds);
}

// Subscribers don't hear of each second, only of the last.
void Identify::step() {
    {
        const MutexLock lock(mutex);
        // The check for 0 also keeps the unsigned count from wrapping to 65535.
        if (!timer.Take() || left == 0) return;
        if (--left > 0) return timer.Start(std::chrono::seconds(1));
    }
    tell(1, 0);
}

void Identify::tell(uint16_t before, uint16_t after) {
    Subscribers().Changed({IdentifyTime});
    // Only a change between zero and non-zero reaches the owner: 0 to 10 calls it with true, 10 to
    // 5 not at all, 5 to 0 with false.
    if (OnIdentify && (before == 0) != (after == 0)) OnIdentify(after > 0);
}

}  // namespace tarnwel::cluster
