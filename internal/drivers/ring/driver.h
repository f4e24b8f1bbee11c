#pragma once

#include "internal/driver/driver.h"

// Ring's alarm with its sensors and locks, and Ring's lights, chimes, intercoms and cameras. All go
// through Ring's cloud.
namespace tarnwel::ring {

driver::Driver Driver();

// The inside.

Result<void> runCommand(const driver::Call& call);
std::vector<cards::Integration> makeCards(const driver::World& world);
cards::DeviceSettings devicePages(const driver::World& world);

}  // namespace tarnwel::ring
