#pragma once

#include <string>
#include <utility>
#include <vector>

#include "internal/driver/driver.h"

namespace tarnwel::driver {

// The last step of a device's start: adds its accessories to the bridge, and runs its loop under a
// health entry of that kind and label. `device` is one of `running.Devices` and has
//
//     void Run(const Context& context, const driver::Report& report);
template <class Device>
void Launch(const Env& env, Running& running, std::string kind, std::string label,
            const std::vector<hap::AccessoryPtr>& accessories, Device& device,
            health::Devices devices = health::Devices::Alike) {
    running.Accessories.insert(running.Accessories.end(), accessories.begin(), accessories.end());
    auto& health = env.Health.Add(std::move(kind), std::move(label), accessories, devices);
    health.Go([&](const Context& context) { device.Run(context, health.Reporter()); });
}

}  // namespace tarnwel::driver
