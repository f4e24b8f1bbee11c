#pragma once

#include <string>

#include "internal/driver/kit/saved.h"
#include "internal/drivers/samsungtv/client.h"

namespace tarnwel::samsungtv {

struct Account {
    std::string Name;
    std::string IP;
    std::string MAC;  // tells it from the others
    samsungtv::Credentials Credentials;

    std::string Label() const { return Name.empty() ? "Samsung TV" : Name; }
};

void Describe(json::Fields& fields, Account& account);

inline constexpr driver::SavedList<Account> Accounts{"samsungtv"};

// Judges what was typed or saved, and gives it in the form to keep.
Result<Account> Check(Account account);

// Saves the TV without asking it, and gives it as it was saved. One that was saved before keeps its
// token and, without a new one, its name, and loses its pin.
Result<Account> Link(const driver::World& world, const Account& typed);

// The remote of a saved TV. It saves every new token or pin, and logs when it can't.
Remote RemoteOf(const driver::World& world, const Account& account);

}  // namespace tarnwel::samsungtv
