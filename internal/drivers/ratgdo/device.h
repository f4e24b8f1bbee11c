#pragma once

#include <map>
#include <optional>
#include <string>

#include "base/turns.h"
#include "internal/driver/driver.h"
#include "internal/driver/kit/hold.h"
#include "internal/driver/kit/poll.h"
#include "internal/driver/kit/saved_access.h"
#include "internal/drivers/ratgdo/account.h"

namespace tarnwel::ratgdo {

// A board as an accessory. Home's writes wait for the board's answer on their own threads, one
// after the other. The board then reports the results to the loop.
class Device {
public:
    Device(const driver::Env& env, Account account);

    Result<hap::AccessoryPtr> Build(hap::IDSource& ids) const;
    void Run(const Context& context, const driver::Report& report);  // until the context ends

private:
    Error follow(const Context& context, const std::function<void()>& heard);
    Result<void> identify(const Context& context);
    Result<void> checkOthers(const std::string& tells, const std::string& seen) const;
    Result<void> checkNeighbor();
    Result<void> moveDoor(bool open);
    Result<void> write(driver::Hold& held, const hap::Value& value, std::string_view what,
                       std::string_view action);
    Result<void> send(std::string_view what, std::string_view action);
    Result<void> command(std::string_view what, std::string_view action);
    void apply(const EntityState& report, bool isFirst);
    void hearDoor(DoorState state, bool isFirst);
    void believeOpen();
    void showDoor(DoorState state) REQUIRES(showing);
    void showLock(const std::string& state);

    const Context life;
    const driver::World world;
    const Account account;
    Client client;
    const Logf logf;

    // The accessory has only the features that the board had when it was added.
    const hap::CharacteristicPtr current;
    driver::Hold target;
    const hap::CharacteristicPtr obstruction;
    driver::Hold lightOn;
    const hap::CharacteristicPtr lockCur;
    driver::Hold lockTarget;
    const hap::CharacteristicPtr motion;

    driver::SavedAccess<Login> login;                         // only the loop uses it
    driver::SavedAccess<std::optional<std::string>> toldMAC;  // likewise

    Turns commands;
    // Guarded by `commands`. Until then a scene's other writes fail at once, instead of waiting for
    // a silent board too. The door always gets its own try.
    MonoTime silentUntil;

    Mutex mutex;
    // The hardware address in the neighbour table. None: a stranger has answered since.
    std::optional<std::string> neighbor GUARDED_BY(mutex);
    std::optional<std::string> told GUARDED_BY(mutex);  // Account::ToldMAC
    MonoTime heardAt GUARDED_BY(mutex);                 // when this board was last there
    std::map<std::string_view, Entity> entities GUARDED_BY(mutex);  // by kind
    DoorState door GUARDED_BY(mutex) = DoorState::Closed;

    // Whether a board that says "open" has just started. Guarded by its own mutex, which also
    // orders what the loop and the timer show.
    Mutex showing;
    bool inDoubt GUARDED_BY(showing) = false;
    std::optional<MonoTime> doubtBegan GUARDED_BY(showing);  // maybe in an earlier connection
    MonoTime doubtPaused GUARDED_BY(showing);                // at the end of that
    Timer doubtOver;
};

}  // namespace tarnwel::ratgdo
