#pragma once

#include <functional>
#include <optional>

#include "base/clock.h"
#include "matter/cluster/reporting.h"

namespace tarnwel::cluster {

enum class LockState : uint8_t { NotFullyLocked = 0, Locked = 1, Unlocked = 2, Unlatched = 3 };
enum class LockOperationType : uint8_t { Lock = 0, Unlock = 1, Unlatch = 4 };

// The controller that wanted a lock moved; zeros when it isn't known.
struct Requester {
    uint8_t FabricIndex = 0;
    uint64_t NodeID = 0;
};

// A lock that the device moves. It remembers a controller's command for a minute, so that the event
// of the move can name the controller.
class DoorLock final : public Reporting {
public:
    // `type` is Matter's number for it; `clock` must outlive the cluster.
    DoorLock(uint8_t type, std::optional<LockState> state, Clock& clock)
        : clock(clock), type(type), state(state), lastKnown(state) {}

    // Commands for the device. Called with no lock held. Set them before the cluster is in use.
    std::function<void(const Requester& who)> OnLock;
    std::function<void(const Requester& who)> OnUnlock;

    std::optional<LockState> State() const;
    std::optional<LockOperationType> Pending() const;  // a command that the device hasn't followed

    // Takes the state that the device reports. The first known state is no event. Returns true when
    // the lock has moved since its state was last known.
    bool SetState(std::optional<LockState> state);
    void Alarm(uint8_t code) const;
    void Failed(LockOperationType operation);  // the device could not do it

    const dm::Info& Info() const override;
    Result<dm::Response> Invoke(const dm::Ctx& ctx, uint32_t command,
                                const tlv::Node& fields) override;
    Result<void> Read(const dm::Ctx&, uint32_t attribute, tlv::Writer& to, tlv::Tag tag) override;

private:
    struct request {
        LockOperationType operation;
        Requester who;
        MonoTime until;
    };

    // Takes the pending request for this operation, if there is one.
    std::optional<Requester> take(LockOperationType operation) REQUIRES(mutex);
    void emitError(LockOperationType operation, const Requester& who) const;

    Clock& clock;
    const uint8_t type;

    std::optional<LockState> state GUARDED_BY(mutex);
    std::optional<LockState> lastKnown GUARDED_BY(mutex);
    std::optional<request> pending GUARDED_BY(mutex);
};

}  // namespace tarnwel::cluster
