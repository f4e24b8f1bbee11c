#pragma once

#include <string>

#include "internal/driver/kit/saved.h"
#include "internal/drivers/samsungtv/client.h"

namespace tarnwel::samsungtv {

struct Account {
    std::string ID;  // empty unless another MAC was typed first
    std::string Name;
    std::string IP;
    std::string MAC;
    samsungtv::Credentials Credentials;

    std::string Label() const { return Name.empty() ? "Samsung TV" : Name; }
    std::string Key() const;  // the ID, or else the digits of the MAC
};

void Describe(json::Fields& fields, Account& account);

inline constexpr driver::SavedList<Account> Accounts{"samsungtv"};

// Checks a typed or saved TV, and returns it in the form to save.
Result<Account> Check(Account account);

// Saves the TV without contacting it, and returns the saved record. A TV that was saved before
// keeps its token and, unless a new one is given, its name, and loses its pin.
Result<Account> Link(const driver::World& world, const Account& typed);

// Asks a TV that was just linked to allow the helper, and saves what it tells. Returns a doubt about
// the typed MAC, or "". See kit/saved_tv.h.
Result<std::string> Introduce(const Context& context, const driver::World& world, Account linked);

}  // namespace tarnwel::samsungtv
