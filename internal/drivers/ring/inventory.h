#pragma once

#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "internal/drivers/ring/account.h"
#include "internal/drivers/ring/hub/document.h"

// Finds an account's devices.
namespace tarnwel::ring {

// The item kind for a hub's device; empty if it isn't shown in Home.
std::string_view KindOf(const LocDevice& device);

struct Discovered {
    // Devices that may still exist although they weren't found, because an answer was missing or
    // incomplete.
    struct Gap {
        std::string Kind;      // or anyOfHub
        std::string Location;  // empty means any

        auto operator<=>(const Gap&) const = default;
    };
    static constexpr const char* anyOfHub = "hub";

    std::vector<Item> Items;  // the name is empty if unknown
    std::set<Gap> Gaps;
};

// Asks the cloud and every hub. Fails if a location's hubs list no devices at all.
Result<Discovered> Discover(const Context& context, Client& client);

// Discovers the account's devices and replaces the saved ones, keeping the owner's choices. Returns
// them sorted by key.
Result<std::vector<Item>> SaveInventory(const Context& context, const driver::World& world,
                                        std::string_view email, Client& client);

// True for a saved camera that may or may not have a battery.
bool BatteryIsUnknown(const Item& item);
// Finds out which of the account's cameras have a battery, and saves that. Logs failures.
void LearnBatteries(const Context& context, const driver::World& world, std::string_view email,
                    Client& client);

}  // namespace tarnwel::ring
