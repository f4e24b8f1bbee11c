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

// A saved login, and how its refresh tokens are saved.
//
// Ring invalidates a refresh token when it is used, and several clients may share one login: the
// bridge, the card, a subcommand in another process. So the bridge's client only overwrites a token
// that it knows, which protects a newer sign-in. A client whose token is refused tries the saved
// one. Both happen during a grant, so code that changes the file must not request a token.
namespace tarnwel::ring {

struct Account {
    std::string Email;
    std::string HardwareID;
    std::string Refresh;
    std::vector<Item> Items;
    std::optional<push::Credentials> FCM;

    bool Is(std::string_view email) const;  // ignores case and surrounding blanks
};

void Describe(json::Fields& fields, Account& account);

inline constexpr driver::SavedList<Account> Accounts{"ring"};

Result<void> UpdateAccount(const driver::World& world, std::string_view email,
                           const std::function<Result<void>(Account&)>& edit);

// The client that the bridge and the devices' pages share for a login. A new sign-in replaces it.
Result<std::shared_ptr<Client>> SharedClient(const driver::World& world, std::string_view email);
// A separate client for a subcommand.
std::unique_ptr<Client> OwnClient(const driver::World& world, const Account& account);

// For signing in with a password. A saved email keeps its hardware id.
Result<std::string> HardwareIDFor(const driver::World& world, std::string_view email);
std::unique_ptr<Client> SignInClient(const driver::World& world, const std::string& hardwareID);
// Saves the client's token now, and each new one from then on. Keeps the saved items and push
// credentials.
Result<void> SaveLogin(const driver::World& world, const std::string& email, Client& client);

struct LinkedToken {
    std::string Email;
    std::unique_ptr<ring::Client> Client;
    bool TookPush = false;  // the token carried push credentials
};

// Signs in with an exported token and saves the login. An empty `email` means the email of the Ring
// profile.
Result<LinkedToken> LinkToken(const Context& context, const driver::World& world,
                              std::string_view token, std::string_view email);

}  // namespace tarnwel::ring
