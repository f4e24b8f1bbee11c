#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "internal/driver/kit/poll.h"
#include "internal/drivers/ring/cloud_device.h"
#include "internal/drivers/ring/hub_device.h"

namespace tarnwel::ring {

// One login in Home: the accessories of its items, the sockets to their hubs, and the poll of the
// cloud. Cameras are paired separately, so they aren't among the accessories; they use Follow.
//
// Only the creating thread may call Follow and RunBeside, and only before Run. Any thread may call
// the rest.
class Login {
public:
    // The items' keys must be unique. An item that can't become an accessory is logged and left
    // out. The destructor waits up to two seconds for writes to switches and modes; all other calls
    // end with `context`.
    Login(const Context& context, std::shared_ptr<ring::Client> client,
          const std::vector<Item>& items, hap::IDSource& ids, const Logf& logf);
    ~Login();

    const std::vector<hap::AccessoryPtr>& Accessories() const { return accessories; }
    ring::Client& Client() const { return *client; }
    const ring::Listing& Listing() const { return listing; }

    // Run calls `follower` after every poll, failed ones too.
    void Follow(std::function<void(const Polled&)> follower);
    // Run starts `loop` on its own thread, until the context ends.
    void RunBeside(std::string name, std::function<void(const Context&)> loop);
    // False if no intercom in Home has this id.
    bool PressBell(int64_t id);

    // Reports the outcomes of polls. If all devices belong to hubs, it reports the hubs'
    // connections instead: a failure only while no other hub answers.
    void Run(const Context& context, const driver::Report& report);

private:
    struct site {
        std::unique_ptr<Location> location;
        std::vector<std::unique_ptr<HubDevice>> devices;
    };
    struct cloudAccessory {
        std::unique_ptr<CloudDevice> device;
        hap::AccessoryPtr accessory;
        std::string name;
    };
    struct sideLoop {
        std::string name;
        std::function<void(const Context&)> run;
    };

    Result<hap::AccessoryPtr> add(const Item& item, hap::IDSource& ids);
    Result<hap::AccessoryPtr> addToHub(const Item& item, hap::IDSource& ids);
    Result<void> poll(const Context& context);

    Scope life;
    const std::shared_ptr<ring::Client> client;
    ring::Listing listing;
    Threads calls;
    const Cloud cloud;

    // These don't change during Run.
    std::map<std::string, site> sites;                   // by location
    std::map<std::string, cloudAccessory> cloudDevices;  // by key
    std::vector<hap::AccessoryPtr> accessories;
    std::vector<std::function<void(const Polled&)>> followers;
    std::vector<sideLoop> sideLoops;
    bool polls = false;  // some item needs polls
};

}  // namespace tarnwel::ring
