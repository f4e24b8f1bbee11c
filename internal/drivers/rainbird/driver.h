#pragma once

#include "internal/driver/driver.h"

// Rain Bird sprinkler controllers with a WiFi module: a valve for each zone, and with a policy a
// schedule that follows the weather.
namespace tarnwel::rainbird {

driver::Driver Driver();

// The inside.

Result<void> runCommand(const driver::Call& call);
void shareOptions(driver::Command& command);
std::vector<cards::Integration> makeCards(const driver::World& world);

}  // namespace tarnwel::rainbird
