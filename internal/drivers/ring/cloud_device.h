#pragma once

#include <functional>
#include <memory>

#include "base/threads.h"
#include "homekit/hap/builder.h"
#include "internal/drivers/ring/listing.h"

// The accessories that are polled and written through the cloud's API: cameras' lights and sirens,
// chimes, intercoms and locations' modes. The cloud takes seconds, so Home is answered at once, and
// a write that fails is logged and taken back.
namespace tarnwel::ring {

// What the devices of one account use; it outlives them.
struct Cloud {
    ring::Client& Client;
    const ring::Listing& Listing;
    const tarnwel::Logf Logf;
    const Context Life;  // of the calls
    Threads& Calls;      // joined before the devices go

    Result<void> Reachable() const;  // fails with a status for Home while the cloud doesn't answer
    // Calls `before`, and then `call` on a thread of its own with a time limit. When the cloud is
    // not online or there is no thread to give, it calls neither and fails with a status for Home.
    Result<void> Start(const std::function<void()>& before,
                       std::function<void(const Context&)> call) const;
    MonoTime Now() const { return Life.Time().Now().Mono; }
};

// Any thread may call it.
class CloudDevice {
public:
    virtual ~CloudDevice() = default;

    virtual void Poll(const Context&) {}  // asks for what the listing doesn't tell
    virtual bool Update() = 0;            // shows what is known now; false while it isn't there
    // Tells Home that somebody rang; false when the device has no bell.
    virtual bool PressBell() { return false; }
};

// Adds the services of the item's kind. Null for a camera, and for what belongs to a hub.
std::unique_ptr<CloudDevice> NewCloudDevice(hap::Builder& builder, const Item& item,
                                            const Cloud& cloud);

}  // namespace tarnwel::ring
