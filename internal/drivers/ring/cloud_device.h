#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "base/log.h"
#include "base/threads.h"
#include "homekit/hap/builder.h"
#include "internal/drivers/ring/account.h"
#include "internal/drivers/ring/cloud/records.h"

// The accessories that are polled and written through the cloud's API: cameras' lights and sirens,
// chimes, intercoms and locations' modes. The cloud takes seconds, so a write from Home succeeds at
// once. If it fails later, that is logged and the old value returns.
namespace tarnwel::ring {

// The latest records of the saved devices, by id. A device that is no longer listed keeps its last
// record.
struct Polled {
    // True from a successful poll until the third failure in a row.
    bool Online = false;
    std::map<int64_t, Camera> Cameras;
    std::map<int64_t, Camera> Intercoms;
    std::map<int64_t, Chime> Chimes;
};

// The account's device listing. One thread polls it; any thread may read it.
class Listing {
public:
    // `client` must outlive it.
    Listing(Client& client, const std::vector<Item>& items, Logf logf);

    // Also logs a camera's health when it has changed.
    Result<void> Poll(const Context& context);

    std::shared_ptr<const Polled> Latest() const;
    // Waits until the camera has a record and the cloud is online.
    Result<Camera> AwaitCamera(const Context& context, int64_t id) const;

private:
    void logHealth(const std::vector<Camera>& cameras);

    Client& client;
    const Logf logf;
    std::set<int64_t> wanted;

    // Only the polling thread uses these.
    int missed = 0;  // polls in a row
    std::map<int64_t, std::string> loggedHealth;

    mutable Mutex mutex;
    mutable Condition changed;
    std::shared_ptr<const Polled> latest GUARDED_BY(mutex) = std::make_shared<Polled>();
};

// Shared by the devices of one account. It outlives them.
struct Cloud {
    ring::Client& Client;
    const ring::Listing& Listing;
    const tarnwel::Logf Logf;
    const Context Life;  // of the calls
    Threads& Calls;      // joined before the devices go

    // Runs `call` on its own thread with a timeout. Fails with a HomeKit status if no thread can be
    // started.
    Result<void> Start(std::function<void(const Context&)> call) const;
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
