#pragma once

#include <string>

#include "internal/driver/kit/saved.h"
#include "internal/drivers/enphase/client.h"

namespace tarnwel::enphase {

// A gateway.
struct Account : Access {
    std::string Name;
    std::string Firmware;
    bool Consumption = false;  // it measured consumption when it was added

    std::string Label() const { return Name.empty() ? "Enphase " + Serial : Name; }
    std::string DeviceKey() const { return "enphase:" + Serial; }
};

void Describe(json::Fields& fields, Account& account);

inline constexpr driver::SavedList<Account> Accounts{"enphase"};

struct Typed {
    std::string Host;
    std::string Email;  // older firmware needs no sign-in, so none is saved
    std::string Password;
    std::string Name;
};

// Saves the gateway after one successful reading. It replaces one with the same serial number.
Result<Account> Link(const Context& context, const driver::World& world, const Typed& typed);

}  // namespace tarnwel::enphase
