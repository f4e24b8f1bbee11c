#pragma once

#include <string>
#include <string_view>

#include "internal/driver/kit/saved_tv.h"

namespace tarnwel::lgwebos {

struct Account : driver::tv::Account {
    std::string NameOr(const std::string& otherwise) const {
        return Name.empty() ? otherwise : Name;
    }
    std::string Label() const { return "LG " + NameOr(IP); }
};

inline void Describe(json::Fields& fields, Account& tv) { Describe(fields, tv, "client_key"); }

inline constexpr driver::SavedList<Account> Accounts{"lgwebos"};

// Pairs with the TV whose name and addresses were typed, and saves it. Waits until its owner has
// answered the prompt. See driver::tv::Save.
Result<Account> Link(const Context& context, const driver::World& world,
                     const driver::tv::Account& typed);

}  // namespace tarnwel::lgwebos
