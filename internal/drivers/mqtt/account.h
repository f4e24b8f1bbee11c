#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "internal/driver/kit/saved.h"
#include "internal/drivers/mqtt/thing.h"

// The saved brokers, and how the subcommand and the card change them. Changes take effect at the
// next start.
namespace tarnwel::mqtt {

// A broker with its things.
struct Account {
    std::string ID;
    std::string Host;  // "host:port"
    std::string Name;
    std::string User;
    std::string Password;
    std::vector<Thing> Things;

    std::string Label() const;  // for people
    std::string DeviceKey(const Thing& thing) const;
};

void Describe(json::Fields& fields, Account& account);

inline constexpr driver::SavedList<Account> Accounts{"mqtt"};

// Saves a broker that a person typed, without ID and things, and returns the saved record. A broker
// at the same address is replaced; it keeps its ID, its things and, unless a new one is given, its
// name.
Result<Account> Link(const driver::World& world, Account typed);

// `broker` is an account's ID or Host. A thing with the same name is replaced, and keeps its ID.
Result<Thing> AddThing(const driver::World& world, std::string_view broker, Thing thing);
Result<void> RemoveThing(const driver::World& world, std::string_view broker,
                         std::string_view nameOrID);

}  // namespace tarnwel::mqtt
