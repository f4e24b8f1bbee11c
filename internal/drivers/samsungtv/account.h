#pragma once

#include <string>

#include "internal/driver/kit/saved.h"
#include "internal/drivers/samsungtv/client.h"

namespace tarnwel::samsungtv {

struct Account {
    std::string Name;
    std::string IP;
    std::string MAC;  // the TV's identity
    samsungtv::Credentials Credentials;

    std::string Label() const { return Name.empty() ? "Samsung TV" : Name; }
};

void Describe(json::Fields& fields, Account& account);

inline constexpr driver::SavedList<Account> Accounts{"samsungtv"};

// Checks a typed or saved TV, and returns it in the form to save.
Result<Account> Check(Account account);

// Saves the TV without contacting it, and returns the saved record. A TV that was saved before
// keeps its token and, unless a new one is given, its name, and loses its pin.
Result<Account> Link(const driver::World& world, const Account& typed);

// The remote of a saved TV. It saves every new token or pin, and logs when that fails.
Remote RemoteOf(const driver::World& world, const Account& account);

}  // namespace tarnwel::samsungtv
