#pragma once

#include "internal/driver/driver.h"

// The cameras of a UniFi OS console, as motion sensors and doorbells without video.
namespace tarnwel::unifiprotect {

driver::Driver Driver();

// For this package only.

Result<void> runCommand(const driver::Call& call);
std::vector<cards::Integration> makeCards(const driver::World& world);

}  // namespace tarnwel::unifiprotect
