#pragma once

#include <string>
#include <utility>
#include <vector>

#include "internal/driver/driver.h"
#include "internal/driver/kit/saved.h"

namespace tarnwel::driver {

// The last step of a device's start: adds its accessories to the bridge, and runs its loop under a
// health entry of that kind and label. `device` is one of `running.Objects` and has
//
//     void Run(const Context& context, const driver::Report& report);
template <class Device>
void Launch(const Env& env, Running& running, std::string kind, std::string label,
            const std::vector<hap::AccessoryPtr>& accessories, Device& device,
            health::Told told = health::Told::ByLoop) {
    running.Accessories.insert(running.Accessories.end(), accessories.begin(), accessories.end());
    auto& health = env.Health.Add(std::move(kind), std::move(label), accessories, told);
    health.Go([&](const Context& context) { device.Run(context, health.Reporter()); });
}

// The whole start of a driver whose saved records are one accessory each. An Account has a Label,
// and a Device has a Run as above and
//
//     Device(const driver::Env& env, const Account& account);
//     Result<hap::AccessoryPtr> Build(hap::IDSource& ids);  // called once, before Run
template <class Device, class Account>
Result<Running> StartEach(const Env& env, const SavedList<Account>& saved) {
    TRY(const auto accounts, saved.In(env.Accounts));
    Running running;
    for (const auto& account : accounts) {
        auto& device = running.Objects.Make<Device>(env, account);
        TRY(const auto accessory, device.Build(env.IDs));
        Launch(env, running, std::string(saved.Key), account.Label(), {accessory}, device);
    }
    return running;
}

}  // namespace tarnwel::driver
