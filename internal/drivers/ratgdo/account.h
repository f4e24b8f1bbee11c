#pragma once

#include <optional>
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
    std::string MAC;                     // told by the board, or shown by the network
    std::optional<std::string> ToldMAC;  // see BoardInfo; earlier versions didn't save it
    ratgdo::Login Login;
    std::string Firmware;
    std::vector<std::string> Features;

    std::string Label() const { return Name.empty() ? "Garage Door" : Name; }
    std::string DeviceKey() const { return "ratgdo:" + ID; }
};

void Describe(json::Fields& fields, Account& account);

inline constexpr driver::SavedList<Account> Accounts{"ratgdo"};

// Probes the board at a typed address and saves it. A board that is already saved keeps its id and,
// unless new ones were typed, its name and login.
Result<Account> Link(const Context& context, const driver::World& world, std::string_view host,
                     std::string_view name, const Login& login);

}  // namespace tarnwel::ratgdo
