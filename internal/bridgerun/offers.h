#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "internal/driver/table.h"

// What all drivers together offer the web page, whether the bridge runs or not. `drivers` must
// outlive what these give.
namespace tarnwel::bridgerun {

std::vector<cards::Integration> Cards(const driver::Table& drivers, const driver::World& world);

// As the file is now; one that can't be read gives one row that says so.
std::vector<cards::Account> AccountList(const driver::Table& drivers, const driver::World& world);

// The drivers' files, and those that say which drivers are on child bridges and in Matter.
std::vector<cards::ConfigFile> ConfigFiles(const driver::Table& drivers);

// The path of the page that configures accessories of this maker and model, or "".
std::string SettingsPage(const driver::Table& drivers, std::string_view maker,
                         std::string_view model);

// Hands each call to the driver whose name begins the device's key.
cards::DeviceSettings DeviceSettings(const driver::Table& drivers, const driver::World& world);

}  // namespace tarnwel::bridgerun
