#pragma once

#include "internal/driver/driver.h"

// Moen Flo water shutoffs and water detectors, through the maker's cloud.
namespace tarnwel::flo {

driver::Driver Driver();

// For this package only.

Result<void> runCommand(const driver::Call& call);
std::vector<cards::Integration> makeCards(const driver::World& world);

}  // namespace tarnwel::flo
