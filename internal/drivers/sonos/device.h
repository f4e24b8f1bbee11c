#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <vector>

#include "base/turns.h"
#include "internal/driver/driver.h"
#include "internal/driver/kit/poll.h"
#include "internal/drivers/sonos/client.h"
#include "internal/drivers/sonos/topology.h"

namespace tarnwel::sonos {

class Household;

// A room as an accessory. A switch plays and pauses the room's whole group. A light's brightness is
// the room's own volume, and the light is off while the room is muted.
//
// Home's writes wait for the player's answer on their own threads, one after the other. All other
// functions are for one thread at a time.
class Device {
public:
    // `household` must outlive the device.
    static Result<std::unique_ptr<Device>> New(Household& household, const Player& player,
                                               hap::IDSource& ids);

    const hap::AccessoryPtr& Accessory() const { return accessory; }

    Result<void> Poll(const Context& context);

private:
    using request = std::function<Result<void>(const Context&, const Client&)>;

    Device(Household& household, Player player);
    Result<void> read(const Context& context);
    Result<void> write(const std::string& what, const Topology::Place& to, const request& make);

    Household& household;
    const Player player;

    const hap::CharacteristicPtr playing;
    const hap::CharacteristicPtr audible;
    const hap::CharacteristicPtr volume;
    hap::AccessoryPtr accessory;

    Turns writing;
    std::atomic<uint64_t> writesBegun = 0;
    std::atomic<uint64_t> writesEnded = 0;
};

// The rooms of one account, and the loop that polls them.
class Household {
public:
    // Logs and leaves out rooms that can't become an accessory.
    Household(const driver::Env& env, const Account& account);

    std::vector<hap::AccessoryPtr> Accessories() const;

    // Polls until the context ends. Reports the first failure of each poll, or success.
    void Run(const Context& context, const driver::Report& report);

    // The rest is for its rooms, on any thread.

    // Makes a request to a player after checking its identity.
    template <class Request>
    auto Ask(const Context& context, const Topology::Place& place, const Request& request)
        -> decltype(request(std::declval<Client>())) {
        TRY(identify(context, place));
        auto outcome = request(Client(*web, place.Host));
        if (!outcome && As<UPnPError>(outcome.error()) == nullptr) doubt(place);
        return outcome;
    }

    const Context Life;  // the bridge's
    sonos::Topology Topology;
    const tarnwel::Logf Logf;

private:
    Result<void> identify(const Context& context, const Topology::Place& place);
    void doubt(const Topology::Place& place);
    Result<void> poll(const Context& context);
    Result<void> readTopology(const Context& context);
    Result<std::vector<Group>> groupsFrom(const Context& context, const std::string& host);
    Result<std::vector<Group>> askAll(const Context& context);

    const std::unique_ptr<http::Client> web;
    std::string informant;  // the host that last reported the groups; only the poll uses it

    Mutex mutex;
    // With checked identities, by host.
    std::map<std::string, std::string> players GUARDED_BY(mutex);

    std::vector<std::unique_ptr<Device>> devices;
};

}  // namespace tarnwel::sonos
