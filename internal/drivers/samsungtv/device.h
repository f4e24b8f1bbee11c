#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "homekit/hap/builder.h"
#include "internal/driver/kit/power.h"
#include "internal/driver/kit/television.h"
#include "internal/drivers/samsungtv/account.h"
#include "internal/drivers/samsungtv/client.h"

namespace tarnwel::samsungtv {

// One TV in Home. The TV reports only whether it is on. Everything else is a key, and a write waits
// until its key is sent.
class Device {
public:
    // `checked` has passed Check. `others` are the hardware addresses of all other saved TVs.
    // Writes end with `life`.
    Device(Context life, const driver::World& world, Account checked,
           std::vector<std::string> others);

    Result<hap::AccessoryPtr> Build(hap::IDSource& ids);  // once, before Run
    void Run(const Context& context);                     // polls the power state

    // Gets a success for every answer and every sent key. Silence is no failure, since the TV may
    // be off. Set it before the accessory is published.
    driver::Report Report;

private:
    hap::ServicePtr newTelevision();
    hap::ServicePtr newSpeaker();

    Result<void> wake();
    Result<bool> turnOff();
    Result<void> press(std::string_view key);
    Result<bool> isOn(const Context& context);

    const Context life;
    const Logf logf;
    const Account account;
    const std::vector<std::string> others;
    const std::unique_ptr<http::Client> web;
    Remote remote;
    driver::Poller poller;
    driver::tv::Power power;
};

}  // namespace tarnwel::samsungtv
