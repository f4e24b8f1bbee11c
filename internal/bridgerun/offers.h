#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "internal/driver/table.h"

// Everything that the drivers offer the web page, whether the bridge runs or not. `drivers` must
// outlive the results.
namespace tarnwel::bridgerun {

std::vector<cards::Integration> Cards(const driver::Table& drivers, const driver::World& world);

// A driver's saved accounts, each with its option on the RemovalCard.
std::vector<cards::Account> AccountsOf(const driver::Driver& row, const accounts::Lists& lists);

// Those of all drivers. Reads the file anew. If that fails, the list has one row that says so.
std::vector<cards::Account> AccountList(const driver::Table& drivers, const driver::World& world);

// The drivers' files, and the two that assign drivers to child bridges and to Matter.
std::vector<cards::ConfigFile> ConfigFiles(const driver::Table& drivers,
                                           const driver::World& world);

// The path of the page that configures accessories of this maker and model, or "".
std::string SettingsPage(const driver::Table& drivers, std::string_view maker,
                         std::string_view model);

// Passes each call to the driver whose name begins the device's key.
cards::DeviceSettings DeviceSettings(const driver::Table& drivers, const driver::World& world);

// The card "Remove devices". It changes only the accounts file and keeps the ids, so a device that
// is added again is the same accessory.
cards::Integration RemovalCard(const driver::Table& drivers, const driver::World& world);

// A text that changes whenever a device or an account is added, changed or removed, except for
// changes that need no restart.
Result<std::string> SavedDevices(const driver::Table& drivers, const driver::World& world);

}  // namespace tarnwel::bridgerun
