#pragma once

#include "base/mutex.h"
#include "homekit/hap/builder.h"
#include "internal/driver/kit/poll.h"
#include "internal/drivers/xbox/account.h"

namespace tarnwel::xbox {

// One console in Home. It is asked when Home reads whether it is on.
class Device {
public:
    // Reads and writes end with `life`. `report` hears of every answer, and why a console could not
    // be asked; silence says only that it is off.
    Device(Context life, Account saved, driver::Report report);

    Result<hap::AccessoryPtr> Build(hap::IDSource& ids);
    void Run(const Context& context);  // asks now and then, until the console has answered once

private:
    Result<hap::Value> read();
    Result<void> write(int64_t active);
    Result<bool> ask() REQUIRES(mutex);
    void remember(bool isOn) REQUIRES(mutex);

    const Context life;
    const Account account;
    const driver::Report report;

    Mutex mutex;  // held while the console is asked, so that readers share one answer
    bool on GUARDED_BY(mutex) = false;
    bool answered GUARDED_BY(mutex) = false;  // ever
    MonoTime knownUntil GUARDED_BY(mutex) = MonoTime::min();
    MonoTime startsUntil GUARDED_BY(mutex) = MonoTime::min();  // silence says nothing till then
};

}  // namespace tarnwel::xbox
