#pragma once

#include <functional>
#include <memory>

#include "base/threads.h"
#include "homekit/hap/builder.h"
#include "internal/drivers/ring/listing.h"

// The accessories that are polled and written through the cloud's API: cameras' lights and sirens,
// chimes, intercoms and locations' modes. The cloud takes seconds, so a write from Home succeeds at
// once. If it fails later, that is logged and the old value returns.
namespace tarnwel::ring {

// Shared by the devices of one account. It outlives them.
struct Cloud {
    ring::Client& Client;
    const ring::Listing& Listing;
    const tarnwel::Logf Logf;
    const Context Life;  // of the calls
    Threads& Calls;      // joined before the devices go

    // Calls `before`, and then `call` on its own thread with a timeout. If no thread can be started,
    // it calls neither and fails with a HomeKit status.
    Result<void> Start(const std::function<void()>& before,
                       std::function<void(const Context&)> call) const;
    MonoTime Now() const { return Life.Time().Now().Mono; }
};

// Any thread may call it.
class CloudDevice {
public:
    virtual ~CloudDevice() = default;

    virtual Result<void> Poll(const Context&) { return {}; }  // requests what the listing lacks
    // Shows the latest state. False if the cloud says that the device is away.
    virtual bool Update() = 0;
    // Reports a ring to Home. False if the device has no bell.
    virtual bool PressBell() { return false; }
};

// Adds the services for the item's kind. Null for a camera or a hub's device.
std::unique_ptr<CloudDevice> NewCloudDevice(hap::Builder& builder, const Item& item,
                                            const Cloud& cloud);

}  // namespace tarnwel::ring
