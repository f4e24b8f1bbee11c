/*
 * Serves a button with two positions and reports each press as two moves, to 1 and back to 0.
 * Press calls move twice, and move stores the position under the mutex that Read also takes.
 * Subscribers are told once that lock has ended, the changed attribute first and the event after
 * it.
 */
#include "matter/cluster/switch.h"

#include "matter/cluster/toolkit.h"

namespace tarnwel::cluster {

namespace {

enum Attribute : uint32_t { NumberOfPositions = 0x0000, CurrentPosition = 0x0001 };
enum Event : uint32_t { InitialPress = 0x01, ShortRelease = 0x03 };

}  // namespace

const dm::Info& Switch::Info() const {
    static const dm::Info info{
        .ID = 0x003B,
        .Revision = 2,
        .FeatureMap = 0x6,
        .Attributes = {{NumberOfPositions}, {CurrentPosition}},
        .Events = {{InitialPress}, {ShortRelease}},
    };
    return info;
}

Result<void> Switch::Read(const dm::Ctx&, uint32_t attribute, tlv::Writer& to, tlv::Tag tag) {
    const MutexLock lock(mutex);
    switch (attribute) {
        case NumberOfPositions: to.Uint(tag, 2); return {};
        case CurrentPosition: to.Uint(tag, position); return {};
        default: return im::Status::UnsupportedAttribute;
    }
}

void Switch::Press() {
    // The release must come second: it leaves the position at 0, where it also starts.
    move(1, InitialPress);
    move(0, ShortRelease);
}

void Switch::move(uint8_t to, uint32_t event) {
    {
        const MutexLock lock(mutex);
        position = to;
    }
    Subscribers().Changed({CurrentPosition});
    // Both events name position 1: first as the new position, then as the previous one.
    Subscribers().Emit(event, dm::Priority::Info, StructOf(1));
}

}  // namespace tarnwel::cluster
