#pragma once

#include "base/mutex.h"
#include "base/threads.h"
#include "homekit/hap/builder.h"
#include "internal/driver/kit/poll.h"
#include "internal/drivers/xbox/account.h"

namespace tarnwel::xbox {

// One console in Home. Reading whether it is on asks the console.
class Device {
public:
    // Reads and writes end with `life`. `report` gets a success for every answer, and the error if
    // the console can't be asked. Silence means only that it is off.
    Device(Context life, Account saved, driver::Report report);

    Result<hap::AccessoryPtr> Build(hap::IDSource& ids);
    void Run(const Context& context);  // polls until the console has answered once

private:
    Result<hap::Value> read();
    Result<void> write(int64_t active);
    Result<bool> ask() REQUIRES(mutex);
    void remember(bool isOn) REQUIRES(mutex);

    const Context life;
    const Account account;
    const driver::Report report;

    Mutex mutex;  // held during a question, so that readers share its answer
    bool on GUARDED_BY(mutex) = false;
    bool answered GUARDED_BY(mutex) = false;  // at least once
    MonoTime knownUntil GUARDED_BY(mutex) = MonoTime::min();
    MonoTime startsUntil GUARDED_BY(mutex) = MonoTime::min();  // silence means nothing before

    Threads repeats;  // send the power-on packet again
};

}  // namespace tarnwel::xbox
