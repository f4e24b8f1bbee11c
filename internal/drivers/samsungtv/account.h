#pragma once

#include <string>

#include "internal/driver/kit/saved_tv.h"

namespace tarnwel::samsungtv {

struct Account : driver::tv::Account {
    std::string Label() const { return Name.empty() ? "Samsung TV" : Name; }
};

inline void Describe(json::Fields& fields, Account& tv) { Describe(fields, tv, "token"); }

inline constexpr driver::SavedList<Account> Accounts{"samsungtv"};

Result<void> Check(Account& tv);  // see driver::tv::Check

// Saves the TV without contacting it, and returns the saved record. A TV that was saved before
// keeps its token and, unless a new one is given, its name, and loses its pin.
Result<Account> Link(const driver::World& world, const driver::tv::Account& typed);

// Asks a TV that was just linked to allow the helper, and saves what it tells. Returns a doubt
// about the typed MAC, or "". See kit/saved_tv.h.
Result<std::string> Introduce(const Context& context, const driver::World& world, Account linked);

}  // namespace tarnwel::samsungtv
