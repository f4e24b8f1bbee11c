/*
 * Mirrors a door lock. Commands become writes of HomeKit's target state, while the state that
 * Matter shows is set in copy() from HomeKit's current state, so it follows the bolt and not the
 * command. Both commands share rank 0: an unlock that arrives while a lock still waits replaces
 * it.
 */
#include "internal/matterbridge/device.h"
#include "matter/cluster/door_lock.h"

namespace tarnwel::matterbridge {
namespace {

namespace characteristic = hap::characteristic;
using cluster::LockOperationType;
using cluster::LockState;

constexpr dm::DeviceType doorLock{0x000A, 3};
constexpr uint8_t otherLockType = 2;
constexpr uint8_t lockJammedAlarm = 0;

// HomeKit's current and target states.
constexpr int unsecured = 0;
constexpr int secured = 1;
constexpr int jammed = 2;

// Other numbers, such as 3, give no state. copy() passes that on just as it does for a
// characteristic whose value isn't known.
std::optional<LockState> lockState(const hap::Characteristic& current) {
    switch (whole(current)) {
        case unsecured: return LockState::Unlocked;
        case secured: return LockState::Locked;
        case jammed: return LockState::NotFullyLocked;
        default: return {};
    }
}

class lock final : public device {
public:
    lock(const hap::Service& service, Clock& clock)
        : current(service.Char(characteristic::LockCurrentState)),
          target(service.Char(characteristic::LockTargetState)),
          control(std::make_shared<cluster::DoorLock>(otherLockType, std::nullopt, clock)) {}

    dm::DeviceType type() const override { return doorLock; }

    clusterList connect(const wishSink& want) override {
        control->OnLock = [want, this](const auto&) {
            want(0, [this] { return targetWrite(true); });
        };
        control->OnUnlock = [want, this](const auto&) {
            want(0, [this] { return targetWrite(false); });
        };
        return {control};
    }

    void copy() override {
        const auto state = current->IsKnown() ? lockState(*current) : std::nullopt;
        const bool moved = control->SetState(state);
        // Needs `moved` as well, so that a copy that finds the same jam again doesn't repeat the
        // alarm.
        if (moved && state == LockState::NotFullyLocked) control->Alarm(lockJammedAlarm);
    }

private:
    // Writes even if HomeKit already has this target, since somebody may have moved the bolt by
    // hand.
    write targetWrite(bool locks) const {
        const auto operation = locks ? LockOperationType::Lock : LockOperationType::Unlock;
        // The last member ignores whether the driver refused. If locking writes 1 and the target
        // is 0 afterwards, the operation has failed too, even without an error.
        return {target, locks ? secured : unsecured, locks ? "locking" : "unlocking",
                [this, operation](bool) { control->Failed(operation); }};
    }

    const hap::CharacteristicPtr current;
    const hap::CharacteristicPtr target;
    const std::shared_ptr<cluster::DoorLock> control;
};

}  // namespace

// Both are required, since copy() reads the one and targetWrite() writes the other without a check
// for null.
std::unique_ptr<device> newLock(const hap::Service& service, Clock& clock) {
    if (!service.Char(characteristic::LockCurrentState) ||
        !service.Char(characteristic::LockTargetState))
        return nullptr;
    return std::make_unique<lock>(service, clock);
}

}  // namespace tarnwel::matterbridge
