#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "base/late_work.h"
#include "base/log.h"
#include "homekit/hap/builder.h"
#include "internal/drivers/virtualdev/account.h"
#include "internal/drivers/virtualdev/states.h"

namespace tarnwel::virtualdev {

// How a device lasts over restarts.
struct Persistence {
    std::function<Result<void>(const State&)> Save;
    State Restore;  // what an earlier run has saved
};

// A switch or outlet with nothing behind it, which may turn itself off after a delay.
//
// What Home writes is saved first and done only when that has succeeded; the end of a delay comes
// in time and is saved when the disk allows it. Once the context has ended, nothing changes any
// more.
class Device {
public:
    // Fails for an account that doesn't pass Validate. Saves nothing.
    static Result<std::unique_ptr<Device>> New(const Context& context, const Account& account,
                                               Persistence persistence, hap::IDSource& ids,
                                               const Logf& logf);

    const hap::AccessoryPtr& Accessory() const { return accessory; }

private:
    Device(const Context& context, const Account& account, Persistence persistence, Logf logf);
    void restore();
    Result<void> write(bool on);
    void expire();
    Result<void> persist(const State& state) REQUIRES(mutex);
    void publish(bool on) REQUIRES(mutex);
    void arm(Duration delay) REQUIRES(mutex);

    const Context context;
    const std::string name;
    const Duration autoOff;  // zero: it stays on
    const Persistence persistence;
    const Logf logf;

    const hap::CharacteristicPtr power;
    const hap::CharacteristicPtr inUse;  // only of an outlet
    hap::AccessoryPtr accessory;

    // Held over a save, so that the file and the characteristics change in the same order. Neither
    // reads nor the timers' thread take it.
    Mutex mutex;
    std::optional<MonoTime> offAt GUARDED_BY(mutex);  // until the end of the delay is saved

    LateWork expiry;
};

}  // namespace tarnwel::virtualdev
