#pragma once

#include <map>
#include <string>

#include "base/turns.h"
#include "internal/driver/driver.h"
#include "internal/driver/kit/failure_log.h"
#include "internal/driver/kit/hold.h"
#include "internal/driver/kit/poll.h"
#include "internal/drivers/ratgdo/account.h"
#include "internal/drivers/ratgdo/client.h"

namespace tarnwel::ratgdo {

// A board as an accessory. Home's writes wait for the board's answer on their own threads, one
// after the other; what then happens, the board tells the loop.
class Device {
public:
    Device(const driver::Env& env, Account account);

    Result<hap::AccessoryPtr> Build(hap::IDSource& ids) const;
    void Run(const Context& context, const driver::Report& report);  // until the context ends

private:
    Error follow(const Context& context, const std::function<void()>& heard);
    Result<void> identify(const Context& context);
    Result<void> checkNeighbor();
    Result<void> moveDoor(bool open);
    Result<void> write(driver::Hold& held, const hap::Value& value, std::string_view what,
                       std::string_view action);
    Result<void> send(std::string_view what, std::string_view action);
    Result<void> command(std::string_view what, std::string_view action);
    void apply(const EntityState& report);
    void showDoor(DoorState state);
    void showLock(const std::string& state);

    const Context life;
    const Account account;
    const Client client;
    const Logf logf;
    driver::FailureLog failures;  // of the loop

    // The accessory has only those that the board had when it was added.
    const hap::CharacteristicPtr current;
    driver::Hold target;
    const hap::CharacteristicPtr obstruction;
    const hap::CharacteristicPtr fault;
    driver::Hold lightOn;
    const hap::CharacteristicPtr lockCur;
    driver::Hold lockTarget;
    const hap::CharacteristicPtr motion;

    Turns commands;
    // Of whoever has the turn. The other writes of a scene don't wait for a board in vain once more.
    MonoTime silentUntil;

    Mutex mutex;
    std::string neighbor GUARDED_BY(mutex);  // the board's hardware address as the network tells it
    std::map<std::string_view, Entity> entities GUARDED_BY(mutex);  // by kind
    DoorState door GUARDED_BY(mutex) = DoorState::Closed;
};

}  // namespace tarnwel::ratgdo
