#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "base/turns.h"
#include "internal/driver/driver.h"
#include "internal/driver/kit/hold.h"
#include "internal/driver/kit/poll.h"
#include "internal/drivers/harmony/account.h"
#include "internal/drivers/harmony/client.h"

namespace tarnwel::harmony {

// A hub as an accessory with a switch for each activity; at most one is on. It is reachable only
// while it has a session.
//
// Home's writes wait for the hub's answer on their own threads, one after the other.
class Device {
public:
    Device(const driver::Env& env, Account account);

    Result<hap::AccessoryPtr> Build(hap::IDSource& ids);
    // Stays connected to the hub until the context ends, and reports every success and failure.
    void Run(const Context& context, const driver::Report& report);

private:
    Error serve(const Context& context, const driver::Report& report);
    Result<Hub> identify(const Context& context) const;
    Result<void> write(const std::string& id, bool on, const hap::Session& writer);
    Result<void> start(Session& session, const std::string& id);
    void hear(const std::string& id);  // the hub has reported this activity
    void show();

    const Context life;  // the bridge's
    const Account account;
    const Client client;

    Mutex showing;  // held while the switches are set, so that the newest activity is set last
    std::map<std::string, hap::CharacteristicPtr> switches;  // by activity
    driver::Hold activity;  // the current one's id, which the switches show

    Turns writing;

    Mutex mutex;
    std::weak_ptr<Session> open GUARDED_BY(mutex);  // a write may keep a closed one
    std::string unanswered GUARDED_BY(mutex);  // may have started, though the hub didn't answer
};

}  // namespace tarnwel::harmony
