#pragma once

#include <string>
#include <vector>

#include "internal/discover/entry.h"
#include "internal/driver/table.h"

namespace tarnwel {

// Scans the network on the interface, and marks devices that the state directory already knows.
// `world` is the drivers' access to that directory.
Result<std::vector<discover::Entry>> findDevices(const Context& context,
                                                 const std::string& interface,
                                                 const std::string& stateDir,
                                                 const driver::Table& drivers,
                                                 const driver::World& world);

// "tarnwel-server discover": scans once and prints the devices.
Result<void> runDiscover(const driver::Table& drivers, const driver::Call& call);

}  // namespace tarnwel
