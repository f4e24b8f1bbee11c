#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "base/late_work.h"
#include "base/log.h"
#include "base/saver.h"
#include "homekit/hap/builder.h"
#include "internal/drivers/virtualdev/account.h"

namespace tarnwel::virtualdev {

// Keeps a device's state over restarts.
struct Persistence {
    std::function<Result<void>(const State&)> Save;
    State Restore;  // saved by an earlier run
};

// A switch or outlet with nothing behind it, which may turn itself off after a delay.
//
// A write by Home is saved first, and fails if that fails. The end of a delay takes effect on time,
// and is saved when the disk allows it. After the context has ended, nothing changes.
class Device {
public:
    // Fails if the account doesn't pass Validate. Saves nothing.
    static Result<std::unique_ptr<Device>> New(const Context& context, const Account& account,
                                               Persistence persistence, hap::IDSource& ids,
                                               const Logf& logf);

    const hap::AccessoryPtr& Accessory() const { return accessory; }

private:
    Device(const Context& context, const Account& account, Persistence persistence, Logf logf);
    void restore();
    Result<void> write(bool on);
    void expire();
    Result<void> saveOff();
    void publish(bool on) REQUIRES(mutex);
    void arm(Duration delay) REQUIRES(mutex);

    const Context context;
    const Duration autoOff;  // zero: it stays on
    const Persistence persistence;

    const hap::CharacteristicPtr power;
    const hap::CharacteristicPtr inUse;  // only for an outlet
    hap::AccessoryPtr accessory;

    // Held during a save, so that the file and the characteristics change in the same order. Reads
    // and the timers' thread never take it.
    Mutex mutex;
    std::optional<MonoTime> offAt GUARDED_BY(mutex);  // when the delay ends

    Saver saver;  // of the end of a delay
    LateWork expiry;
};

}  // namespace tarnwel::virtualdev
