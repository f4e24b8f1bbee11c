#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "base/log.h"
#include "internal/driver/kit/poll.h"
#include "internal/drivers/ring/cloud/client.h"
#include "internal/drivers/ring/cloud/records.h"
#include "internal/drivers/ring/item.h"

namespace tarnwel::ring {

// What the polls have told about the saved devices, by their ids. One that is no longer listed
// keeps its last record.
struct Polled {
    // The cloud answers: from a good poll until the third failure in a row.
    bool Online = false;
    std::map<int64_t, Camera> Cameras;
    std::map<int64_t, Camera> Intercoms;
    std::map<int64_t, Chime> Chimes;
};

// The account's device listing. One thread polls it, any may read it.
class Listing {
public:
    // `client` must outlive it.
    Listing(Client& client, const std::vector<Item>& items, Logf logf);

    // Also logs each camera's health when that has changed.
    Result<void> Poll(const Context& context);

    std::shared_ptr<const Polled> Latest() const;
    // The camera's record, as soon as there is one and the cloud is online.
    Result<Camera> AwaitCamera(const Context& context, int64_t id) const;

private:
    void logHealth(const std::vector<Camera>& cameras);

    Client& client;
    const Logf logf;
    std::set<int64_t> wanted;

    // Of the thread that polls.
    driver::Misses misses;
    std::map<int64_t, std::string> loggedHealth;

    mutable Mutex mutex;
    mutable Condition changed;
    std::shared_ptr<const Polled> latest GUARDED_BY(mutex) = std::make_shared<Polled>();
};

}  // namespace tarnwel::ring
