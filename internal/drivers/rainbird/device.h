#pragma once

#include <deque>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "base/saver.h"
#include "internal/driver/driver.h"
#include "internal/driver/kit/wish.h"
#include "internal/drivers/rainbird/account.h"
#include "internal/drivers/rainbird/controller.h"

namespace tarnwel::rainbird {

// Shows a controller in Home as an irrigation system with a valve for each shown zone. A write to a
// valve succeeds at once and is sent afterwards; its outcome shows in the values and the log.
class Device {
public:
    // `controller` must outlive the device. The device takes over its On.Changed.
    static Result<std::unique_ptr<Device>> New(const driver::Env& env, const Account& account,
                                               Controller& controller);
    ~Device();  // waits up to 5 s for accepted writes

    const hap::AccessoryPtr& Accessory() const { return accessory; }

private:
    struct wish {
        int zone = 0;
        bool start = false;
        int64_t seconds = 0;
        uint64_t number = 0;  // of the write
        MonoTime standsUntil;
        bool isSent = false;
    };
    struct valve {
        hap::CharacteristicPtr active, inUse, duration, remaining, fault;
        std::string queued;  // the name of a setting; see saveQueue
    };

    Device(const driver::Env& env, Controller& controller);
    hap::ServicePtr addValve(hap::Builder& builder, const std::string& key, int zone);
    Result<void> write(int zone, bool start, int64_t seconds);
    std::optional<wish> nextWish();
    void send(const Context& context, const wish& wanted);
    bool isReplaced(const wish& wanted);  // by a later wish for the same zone
    Result<void> saveQueue();
    void restoreQueue();
    void update();
    void dropStanding(const Snapshot& snapshot) REQUIRES(mutex);

    Controller& controller;
    bridge::IDs& ids;
    Clock& clock;
    const Logf logf;

    const hap::CharacteristicPtr active, programMode, inUse, remaining, fault;
    std::map<int, valve> valves;  // by zone
    hap::AccessoryPtr accessory;

    // Also held while values are set, so that an older snapshot can't overwrite a newer one.
    Mutex mutex;
    uint64_t writes GUARDED_BY(mutex) = 0;
    // Home's last write for each zone, kept until a stop has been sent or until a poll shows a
    // start. Meanwhile the valve shows the written value: the controller's older state would
    // trigger automations.
    std::map<int, wish> standing GUARDED_BY(mutex);
    // One queue for all zones, so that they water in Home's order. Each zone's last wish counts.
    std::deque<wish> unsent GUARDED_BY(mutex);

    Mutex saving;  // held while the queue is saved, so that the newest is the last
    Saver queueSaver;
    Timer standingEnd;
    Timer refusal;  // shows the true state again, when Home has processed the answer to its write
    LateWork sending;
};

}  // namespace tarnwel::rainbird
