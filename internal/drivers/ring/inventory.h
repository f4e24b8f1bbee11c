#pragma once

#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "internal/driver/world.h"
#include "internal/drivers/ring/cloud/client.h"
#include "internal/drivers/ring/hub/document.h"
#include "internal/drivers/ring/item.h"

// Finding out what an account has.
namespace tarnwel::ring {

// As what a hub's device is offered in Home; empty when it is not.
std::string_view KindOf(const LocDevice& device);

struct Discovered {
    // What says nothing of itself may be there all the same, since an answer was missing or odd.
    struct Gap {
        std::string Kind;      // or anyOfHub
        std::string Location;  // or any, if it is empty

        auto operator<=>(const Gap&) const = default;
    };
    static constexpr const char* anyOfHub = "hub";

    std::vector<Item> Items;  // without a name where none was told
    std::set<Gap> Gaps;
};

// Asks the cloud and every hub. It fails when a location's hubs tell no devices at all.
Result<Discovered> Discover(const Context& context, Client& client);

// Discovers the account's devices and saves them in place of those it had, with what the owner has
// chosen for each. Gives them in the order of their keys.
Result<std::vector<Item>> SaveInventory(const Context& context, const driver::World& world,
                                        std::string_view email, Client& client);

// Whether an item is a camera that was saved without knowing if it has a battery.
bool BatteryIsUnknown(const Item& item);
// Finds that out for the account's cameras, and saves it. Failures are logged.
void LearnBatteries(const Context& context, const driver::World& world, std::string_view email,
                    Client& client);

}  // namespace tarnwel::ring
