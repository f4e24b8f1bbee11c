#pragma once

#include <string>

#include "internal/driver/kit/saved.h"

namespace tarnwel::xbox {

struct Account {
    std::string ID;  // its Live device ID
    std::string Name;
    std::string Address;  // "host:port"

    std::string NameInHome() const { return Name.empty() ? "Xbox" : Name; }
    std::string Label() const { return "Xbox " + (Name.empty() ? ID : Name); }  // for people
};

void Describe(json::Fields& fields, Account& account);

inline constexpr driver::SavedList<Account> Accounts{"xbox"};

// Saves a console that a person typed, without contacting it, and returns the saved record. A
// console that was saved before keeps its name unless a new one is given.
Result<Account> Link(const driver::World& world, Account typed);

}  // namespace tarnwel::xbox
