#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "internal/driver/kit/saved.h"
#include "internal/drivers/ratgdo/client.h"

namespace tarnwel::ratgdo {

// A board.
struct Account {
    std::string ID;
    std::string Host;
    std::string Name;
    std::string MAC;
    ratgdo::Login Login;
    std::string Firmware;
    std::vector<std::string> Features;

    std::string Label() const { return Name.empty() ? "Garage Door" : Name; }
    std::string DeviceKey() const { return "ratgdo:" + ID; }
};

void Describe(json::Fields& fields, Account& account);

inline constexpr driver::SavedList<Account> Accounts{"ratgdo"};

// Whether all other saved boards answer at their own hosts. Then a garage door at `host` is the one
// that is saved there, or a new one, whatever hardware address the network shows: behind a Wi-Fi
// repeater that is the repeater's.
bool OthersAnswer(const Context& context, const driver::World& world, std::string_view host);

// Probes the board at a typed address and saves it. A board that is already saved keeps its id and,
// unless new ones were typed, its name and login.
Result<Account> Link(const Context& context, const driver::World& world, std::string_view host,
                     std::string_view name, const Login& login);

}  // namespace tarnwel::ratgdo
