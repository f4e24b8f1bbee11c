#pragma once

#include <map>
#include <string>

#include "internal/driver/driver.h"
#include "internal/driver/kit/poll.h"
#include "internal/drivers/ratgdo/account.h"
#include "internal/drivers/ratgdo/client.h"

namespace tarnwel::ratgdo {

// A board as an accessory. Home's writes wait for the board's answer on their own threads; what then
// happens, the board tells the loop.
class Device {
public:
    Device(const driver::Env& env, Account account);

    Result<hap::AccessoryPtr> Build(hap::IDSource& ids) const;
    void Run(const Context& context, const driver::Report& report);  // until the context ends

private:
    Result<void> moveDoor(bool open);
    Result<void> send(std::string_view what, std::string_view action);
    void apply(const Report& report);
    void showDoor(DoorState state);
    void showLock(const std::string& state);

    const Context life;
    const Account account;
    const Client client;
    const Logf logf;

    // The accessory has only those that the board had when it was added.
    const hap::CharacteristicPtr current;
    const hap::CharacteristicPtr target;
    const hap::CharacteristicPtr obstruction;
    const hap::CharacteristicPtr fault;
    const hap::CharacteristicPtr lightOn;
    const hap::CharacteristicPtr lockCur;
    const hap::CharacteristicPtr lockTarget;
    const hap::CharacteristicPtr motion;

    Mutex mutex;
    std::map<std::string_view, Entity> entities GUARDED_BY(mutex);  // by kind
    DoorState door GUARDED_BY(mutex) = DoorState::Closed;
};

}  // namespace tarnwel::ratgdo
