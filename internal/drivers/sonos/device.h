#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <vector>

#include "internal/driver/driver.h"
#include "internal/driver/kit/poll.h"
#include "internal/drivers/sonos/client.h"
#include "internal/drivers/sonos/topology.h"

namespace tarnwel::sonos {

// What the rooms of a household have in common.
struct Common {
    Context Life;  // of the bridge
    std::unique_ptr<http::Client> Web;
    sonos::Topology Topology;
    tarnwel::Logf Logf;
};

// A room as an accessory: a switch that plays and pauses its whole group, and a light whose
// brightness is its own volume and that is off while it is muted.
//
// Home's writes wait for the player's answer on their own threads. The rest is for the poll's thread.
class Device {
public:
    // `common` must outlive the device.
    static Result<std::unique_ptr<Device>> New(const Common& common, const Player& player,
                                               hap::IDSource& ids);

    const hap::AccessoryPtr& Accessory() const { return accessory; }

    Result<void> Poll(const Context& context);
    void ShowReachability();  // by its own count of missed polls

private:
    Device(const Common& common, Player player);
    Client own() const;
    Client coordinator() const;
    Result<void> read(const Context& context);
    Result<void> write(const std::string& what,
                       const std::function<Result<void>(const Context&)>& request);

    const Common& common;
    const Player player;

    const hap::CharacteristicPtr playing;
    const hap::CharacteristicPtr fault;
    const hap::CharacteristicPtr audible;
    const hap::CharacteristicPtr volume;
    hap::AccessoryPtr accessory;

    int missed = 0;  // polls in a row
    std::atomic<uint64_t> writesBegun = 0;
    std::atomic<uint64_t> writesEnded = 0;
};

// The rooms of one account, and the loop that keeps them current.
class Household {
public:
    // A room that can't be made an accessory is logged and left out.
    Household(const driver::Env& env, const Account& account);

    std::vector<hap::AccessoryPtr> Accessories() const;

    // Polls until the context ends, and reports each time the first failure, if there is one.
    void Run(const Context& context, const driver::Report& report);

private:
    Result<void> poll(const Context& context);
    Result<void> readTopology(const Context& context);

    Common common;
    std::vector<std::unique_ptr<Device>> devices;
};

}  // namespace tarnwel::sonos
