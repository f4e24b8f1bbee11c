#pragma once

#include <string>
#include <string_view>

#include "internal/driver/kit/saved.h"
#include "internal/drivers/lgwebos/client.h"

namespace tarnwel::lgwebos {

struct Account {
    std::string ID;  // the digits of the MAC that was typed first
    std::string Name;
    std::string IP;
    std::string MAC;
    lgwebos::Credentials Credentials;

    std::string NameOr(const std::string& otherwise) const {
        return Name.empty() ? otherwise : Name;
    }
    std::string Label() const { return "LG " + NameOr(IP); }
    const std::string& Key() const { return ID; }
};

void Describe(json::Fields& fields, Account& account);

inline constexpr driver::SavedList<Account> Accounts{"lgwebos"};

// Pairs with the TV whose name and addresses were typed, and saves it. Waits until its owner has
// answered the prompt. See driver::tv::Save.
Result<Account> Link(const Context& context, const driver::World& world, const Account& typed);

}  // namespace tarnwel::lgwebos
