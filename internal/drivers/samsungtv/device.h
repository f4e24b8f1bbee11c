#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "homekit/hap/builder.h"
#include "internal/driver/kit/host.h"
#include "internal/driver/kit/power.h"
#include "internal/driver/kit/television.h"
#include "internal/drivers/samsungtv/account.h"
#include "internal/drivers/samsungtv/client.h"

namespace tarnwel::samsungtv {

// One TV in Home. The TV reports only whether it is on. Everything else is a key, and a write waits
// until its key is sent.
class Device {
public:
    // `checked` has passed Check. Writes end with `life`. `neighborMAC` gives the hardware address
    // of a host on our links.
    Device(Context life, const driver::World& world, Account checked,
           std::function<std::string(std::string_view)> neighborMAC = driver::NeighborMAC);

    Result<hap::AccessoryPtr> Build(hap::IDSource& ids);  // once, before Run
    // Silence is no failure, since the TV may be off.
    void Run(const Context& context, const driver::Report& report);

private:
    hap::ServicePtr newTelevision();
    hap::ServicePtr newSpeaker();

    Result<void> wake();
    Result<bool> turnOff();
    Result<void> press(std::string_view key, Duration holding = {});
    Result<Status> readStatus(const Context& context);
    Result<bool> isOn(const Context& context);

    const Context life;
    const driver::World world;
    const Account account;
    const driver::SavedAccess<Access> access;  // only for its Latest
    const std::function<std::string(std::string_view)> neighborMAC;
    const std::unique_ptr<http::Client> web;
    Remote remote;
    driver::Poller poller;
    driver::tv::Power power;
    hap::AccessoryPtr accessory;
};

}  // namespace tarnwel::samsungtv
