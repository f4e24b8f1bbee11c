#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "internal/driver/kit/saved.h"
#include "internal/drivers/ring/cloud/client.h"
#include "internal/drivers/ring/item.h"
#include "platform/push/credentials.h"

// What is saved of a login, and how its refresh token gets back into the file.
//
// Ring voids a refresh token when it is used, and several clients may hold one login: the bridge,
// the card, a subcommand in another process. So the bridge's client saves only over the token that
// it knows, which leaves a newer sign-in alone, and any client whose token is refused tries the
// saved one. It does both during a grant: nothing may ask for a token while it changes the file.
namespace tarnwel::ring {

struct Account {
    std::string Email;
    std::string HardwareID;
    std::string Refresh;
    std::vector<Item> Items;
    std::optional<push::Credentials> FCM;

    bool Is(std::string_view email) const;  // whatever the case, and blanks around it
};

void Describe(json::Fields& fields, Account& account);

inline constexpr driver::SavedList<Account> Accounts{"ring"};

Result<void> UpdateAccount(const driver::World& world, std::string_view email,
                           const std::function<Result<void>(Account&)>& edit);

// The one client of a login for the bridge and the devices' pages. After a new sign-in it is
// another.
Result<std::shared_ptr<Client>> SharedClient(const driver::World& world, std::string_view email);
// One for a subcommand alone.
std::unique_ptr<Client> OwnClient(const driver::World& world, const Account& account);

// Signing in with a password. An email that is saved already keeps its hardware id.
Result<std::string> HardwareIDFor(const driver::World& world, std::string_view email);
std::unique_ptr<Client> SignInClient(const driver::World& world, const std::string& hardwareID);
// Saves the client's token, and from now on its successors. Items and push credentials stay.
Result<void> SaveLogin(const driver::World& world, const std::string& email, Client& client);

struct LinkedToken {
    std::string Email;
    std::unique_ptr<ring::Client> Client;
    bool TookPush = false;  // the token carried push credentials
};

// Signs in with an exported token, and saves that. Without an `email` it is the profile's.
Result<LinkedToken> LinkToken(const Context& context, const driver::World& world,
                              std::string_view token, std::string_view email);

}  // namespace tarnwel::ring
