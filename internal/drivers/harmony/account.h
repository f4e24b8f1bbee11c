#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "internal/driver/kit/saved.h"
#include "internal/drivers/harmony/client.h"

namespace tarnwel::harmony {

// A hub, with the activities it had when it was added.
struct Account {
    std::string ID;  // its remote id
    std::string Host;
    std::string Domain;
    std::string Name;
    std::vector<Activity> Activities;

    std::string Label() const { return Name.empty() ? "Harmony Hub" : Name; }
    std::string DeviceKey() const { return "harmony:" + ID; }
    size_t ActivityCount() const;  // without AllOff
};

void Describe(json::Fields& fields, Account& account);

inline constexpr driver::SavedList<Account> Accounts{"harmony"};

// Reads the activities of the hub at a typed address, saves the hub, and returns the saved record.
// A hub that is already saved is replaced, but keeps its name unless a new one is given.
Result<Account> Link(const Context& context, const driver::World& world, std::string_view host,
                     std::string_view name);

}  // namespace tarnwel::harmony
