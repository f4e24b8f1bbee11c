#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/turns.h"
#include "internal/driver/driver.h"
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
    static Result<std::unique_ptr<Device>> New(const driver::Env& env, const Account& account);

    const hap::AccessoryPtr& Accessory() const { return accessory; }

    // Stays connected to the hub until the context ends, and reports every success and failure.
    void Run(const Context& context, const driver::Report& report);

private:
    Device(const driver::Env& env, const Account& account);
    Error serve(const Context& context, const driver::Report& report);
    Result<Hub> identify(const Context& context) const;
    Result<void> write(const std::string& activity, bool on);
    void started(const std::string& activity);  // Home has started it
    void hear(const std::string& activity);     // the hub has reported it
    void giveUpWaiting();
    void show();

    const Context life;  // the bridge's
    const Client client;
    const Hub saved;

    hap::AccessoryPtr accessory;
    std::map<std::string, hap::CharacteristicPtr> switches;  // by activity

    Turns writing;

    Mutex mutex;
    std::weak_ptr<Session> open GUARDED_BY(mutex);  // a write may keep a closed one
    std::string current GUARDED_BY(mutex) = AllOff;
    uint64_t changes GUARDED_BY(mutex) = 0;    // counts the changes of `current`
    std::string unanswered GUARDED_BY(mutex);  // may have started, though the hub didn't answer
    // A hub reports a start some seconds late. Until it has reported everything that Home started,
    // the oldest first, a report shows only if no other follows.
    std::vector<std::string> awaited GUARDED_BY(mutex);
    std::optional<std::string> reported GUARDED_BY(mutex);  // the last such report

    Timer patienceOver;
};

}  // namespace tarnwel::harmony
