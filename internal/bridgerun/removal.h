#pragma once

#include "internal/driver/table.h"

namespace tarnwel::bridgerun {

// The card "Remove devices". It changes only the accounts file: the ids stay, so what is added
// again comes back as the same accessory. `drivers` must outlive it.
cards::Integration RemovalCard(const driver::Table& drivers, const driver::World& world);

// Another text whenever a device or an account was added, changed or removed, but for changes that
// need no restart.
Result<std::string> SavedDevices(const driver::Table& drivers, const driver::World& world);

}  // namespace tarnwel::bridgerun
