#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "base/log.h"
#include "internal/drivers/ring/cloud/client.h"
#include "internal/drivers/ring/cloud/records.h"
#include "internal/drivers/ring/item.h"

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

}  // namespace tarnwel::ring
