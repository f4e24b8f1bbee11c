#pragma once

#include "internal/driver/table.h"

namespace tarnwel::bridgerun {

// The card "Remove devices". It changes only the accounts file and keeps the ids, so a device that
// is added again is the same accessory. `drivers` must outlive it.
cards::Integration RemovalCard(const driver::Table& drivers, const driver::World& world);

// A text that changes whenever a device or an account is added, changed or removed, except for
// changes that need no restart.
Result<std::string> SavedDevices(const driver::Table& drivers, const driver::World& world);

}  // namespace tarnwel::bridgerun
