#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/turns.h"
#include "internal/driver/driver.h"
#include "internal/driver/kit/failure_log.h"
#include "internal/driver/kit/poll.h"
#include "internal/drivers/harmony/account.h"
#include "internal/drivers/harmony/client.h"

namespace tarnwel::harmony {

// A hub as an accessory with a switch for each activity, of which at most one is on. It is
// reachable only while it has a session.
//
// Home's writes wait for the hub's answer on their own threads, one after the other.
class Device {
public:
    static Result<std::unique_ptr<Device>> New(const driver::Env& env, const Account& account);

    const hap::AccessoryPtr& Accessory() const { return accessory; }

    // Stays in touch with the hub until the context ends, and reports every success and failure.
    void Run(const Context& context, const driver::Report& report);

private:
    Device(const driver::Env& env, const Account& account);
    Error serve(const Context& context, const driver::Report& report);
    Result<Hub> identify(const Context& context) const;
    Result<void> write(const std::string& activity, bool on);
    void started(const std::string& activity);  // by Home
    void hear(const std::string& activity);     // from the hub
    void giveUpWaiting();
    void show();

    const Context life;  // of the bridge
    const Client client;
    const Hub saved;
    driver::FailureLog log;

    hap::AccessoryPtr accessory;
    std::map<std::string, hap::CharacteristicPtr> switches;  // by activity

    Turns writing;

    Mutex mutex;
    std::weak_ptr<Session> open GUARDED_BY(mutex);  // a write may hold on to one that is closed
    std::string current GUARDED_BY(mutex) = AllOff;
    uint64_t changes GUARDED_BY(mutex) = 0;    // of `current`
    std::string unanswered GUARDED_BY(mutex);  // the hub may have started it nevertheless
    // A hub reports seconds later what has started. So until it has reported all that Home started,
    // the oldest first, a report shows only if no more comes.
    std::vector<std::string> awaited GUARDED_BY(mutex);
    std::optional<std::string> reported GUARDED_BY(mutex);  // meanwhile

    Timer patienceOver;
};

}  // namespace tarnwel::harmony
