#pragma once

#include "base/mutex.h"
#include "homekit/hap/builder.h"
#include "internal/driver/kit/poll.h"
#include "internal/drivers/xbox/account.h"

namespace tarnwel::xbox {

// One console in Home. It has no loop: the console is asked when Home reads whether it is on.
class Device {
public:
    // Reads and writes end with `life`. `report` hears how each asking went.
    Device(Context life, Account saved, driver::Report report);

    Result<hap::AccessoryPtr> Build(hap::IDSource& ids);

private:
    Result<hap::Value> read();
    Result<void> write(int64_t active);
    void remember(bool isOn) REQUIRES(mutex);

    const Context life;
    const Account account;
    const driver::Report report;

    Mutex mutex;  // held while the console is asked, so that readers share one answer
    bool on GUARDED_BY(mutex) = false;
    MonoTime knownUntil GUARDED_BY(mutex) = MonoTime::min();
};

}  // namespace tarnwel::xbox
