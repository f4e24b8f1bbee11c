#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "internal/driver/kit/saved.h"
#include "internal/drivers/mqtt/thing.h"

// What is saved, and the changes that the subcommand and the card make to it. They take effect at
// the next start.
namespace tarnwel::mqtt {

// A broker with its things.
struct Account {
    std::string ID;
    std::string Host;  // "host:port"
    std::string Name;
    std::string User;
    std::string Password;
    std::vector<Thing> Things;

    std::string Label() const;  // what people see
    std::string DeviceKey(const Thing& thing) const;
};

void Describe(json::Fields& fields, Account& account);

inline constexpr driver::SavedList<Account> Accounts{"mqtt"};

// Saves a broker as a person typed it, without ID and things, and gives it as it was saved. One at
// the same address is replaced; it keeps its ID, its things and, unless there is a new one, its
// name.
Result<Account> Link(const driver::World& world, Account typed);

// `broker` is an account's ID or Host. A thing of the same name is replaced, and keeps its ID.
Result<Thing> AddThing(const driver::World& world, std::string_view broker, Thing thing);
Result<void> RemoveThing(const driver::World& world, std::string_view broker,
                         std::string_view nameOrID);

}  // namespace tarnwel::mqtt
