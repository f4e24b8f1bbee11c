/*
 * Keeps the saved Ring accounts and makes cloud clients that write renewed refresh tokens back to
 * them. An email finds the account, and the hardware ID tells one login of that account from
 * another. Signing in and linking a token both end in putLogin, which saves the account and then
 * connects the client to it. After that, SharedClient hands out one client per email, while
 * OwnClient makes a separate one from an account the caller already has.
 */
#include "internal/drivers/ring/account.h"

#include <algorithm>
#include <map>
#include <utility>

#include "base/text.h"
#include "base/utf8.h"
#include "internal/driver/kit/login_token.h"
#include "internal/drivers/ring/cloud/api.h"

namespace tarnwel::ring {
namespace {

using driver::World;

std::string identityOf(std::string_view email) { return LowerCaseUtf8(Trim(email)); }

Result<Account> loadAccount(const World& world, std::string_view email) {
    const auto lists = world.Shared.Of<driver::RenewedTokens>()->Load(world);
    auto saved = lists ? Accounts.In(*lists) : lists.error();
    if (!saved) return Error("ring: couldn't read saved accounts", saved.error());
    for (auto& account : *saved) {
        if (account.Is(email)) return std::move(account);
    }
    return Error("ring: account no longer saved");
}

// The client doesn't save renewed tokens yet. That starts when KeepTokenWith is called, which
// needs a saved account to write to.
std::unique_ptr<Client> newClient(const World& world, const std::string& hardwareID,
                                  const std::string& refresh) {
    return std::make_unique<Client>(world.NewClient({.Limit = std::chrono::seconds(30)}),
                                    hardwareID, refresh);
}

using Token = driver::LoginToken<Account, std::string>;

std::shared_ptr<Token> tokenOf(const World& world, const Account& account) {
    // Copies the email and ID, since the check is used long after `account` may be gone. The email
    // alone would let a client from an earlier login overwrite the token of a newer one.
    const auto isThis = [email = account.Email, id = account.HardwareID](const Account& saved) {
        return saved.Is(email) && saved.HardwareID == id;
    };
    return std::make_shared<Token>(world, Accounts, &Account::Refresh, isThis, account.Refresh);
}

class sharedClients {
public:
    Result<std::shared_ptr<Client>> Get(const World& world, std::string_view email) {
        // Held while loading too, so two callers asking for the same email at once get one client
        // and don't each start from the same refresh token.
        const MutexLock lock(mutex);
        // Creates an empty entry for a new email. If loading fails it stays empty, and the next
        // call tries again because there is no token.
        auto& [client, token] = byIdentity[identityOf(email)];
        // Once the account has been removed or signed in again, the old token no longer counts as
        // saved and a new client replaces the old one. Callers that still hold the old client keep
        // it alive.
        if (token && token->IsSaved()) return client;

        TRY(const auto account, loadAccount(world, email));
        client = newClient(world, account.HardwareID, account.Refresh);
        token = tokenOf(world, account);
        client->KeepTokenWith(Token::Keeper(token));
        return client;
    }

private:
    struct entry {
        std::shared_ptr<Client> client;
        std::shared_ptr<Token> token;
    };

    Mutex mutex;
    std::map<std::string, entry> byIdentity GUARDED_BY(mutex);
};

// Keeps the items of a saved account with this email, and its push credentials if `keepsPush` says
// so.
Result<void> putLogin(const World& world, const std::string& email, Client& client,
                      const std::optional<push::Credentials>& fcm,
                      const std::function<bool(const Account& saved)>& keepsPush) {
    TRY(const auto saved, Accounts.Put(
                              world,
                              {.Email = email,
                               .HardwareID = client.HardwareID,
                               .Refresh = client.RefreshToken(),
                               .FCM = fcm},
                              [&](const Account& saved) { return saved.Is(email); },
                              [&](Account& account, const Account& saved) {
                                  // The new login comes without items, so signing in again would
                                  // otherwise lose them with their settings.
                                  account.Items = saved.Items;
                                  if (keepsPush(saved)) account.FCM = saved.FCM;
                              }));
    // Done after the save, so the token is tied to the account as stored. A failed save leaves the
    // client without a keeper.
    client.KeepTokenWith(Token::Keeper(tokenOf(world, saved)));
    return {};
}

}  // namespace

// The kind is part of the key, so two items of different kinds may share an ID.
std::string Item::Key() const { return Format("ring:{}:{}", Kind, ID); }

std::optional<int64_t> Item::Number() const { return ParseNumber(ID); }

std::string Item::Model() const {
    if (!IsCamera()) return Kind;
    return Doorbell ? "Ring Doorbell" : "Ring Camera";
}

// Takes the first that isn't empty: the name on one line, a word for the kind, the type, the
// model. A name of nothing but spaces counts as empty.
std::string Item::Label() const {
    const auto line = OneLine(Name);
    if (const auto name = TrimUtf8(line); !name.empty()) return std::string(name);
    if (Kind == kind::Light) return "Light";
    if (Kind == kind::Siren) return "Siren";
    if (Kind == kind::Mode) return "Ring Mode";
    return Type.empty() ? Model() : Type;
}

// Works by exclusion: a kind missing from this list counts as the hub's, so a new kind that isn't
// must be added here.
bool Item::IsOfHub() const {
    constexpr std::string_view others[] = {kind::Camera, kind::Light,    kind::Siren,
                                           kind::Chime,  kind::Intercom, kind::Mode};
    return std::ranges::count(others, Kind) == 0;
}

// These keys are the saved format. Renaming one would leave the values in existing accounts
// unread.
void Describe(json::Fields& fields, Item& item) {
    fields("kind", item.Kind);
    fields("id", item.ID);
    fields("name", item.Name);
    fields("location", item.Location);
    fields("doorbell", item.Doorbell, json::OmitEmpty);
    fields("type", item.Type, json::OmitEmpty);
    fields("motion", item.Motion, json::OmitEmpty);
    fields("save_battery", item.SaveBattery, json::OmitEmpty);
    fields("battery", item.Battery, json::OmitEmpty);
    fields("shows_battery", item.ShowsBattery, json::OmitEmpty);
    fields("hidden", item.Hidden, json::OmitEmpty);
}

// Either the account's own push credentials or the push key in the settings will do.
bool Account::GetsEvents() const { return FCM || !setting::PushKey.Get().empty(); }

bool Account::Is(std::string_view email) const { return identityOf(Email) == identityOf(email); }

void Describe(json::Fields& fields, Account& account) {
    fields("email", account.Email);
    fields("hardware_id", account.HardwareID);
    fields("refresh_token", account.Refresh);
    fields("items", account.Items, json::OmitEmpty);
    fields("fcm", account.FCM, json::OmitEmpty);
}

Result<void> UpdateAccount(const World& world, std::string_view email,
                           const std::function<Result<void>(Account&)>& edit) {
    return Accounts.Update(world, [&](std::vector<Account>& saved) -> Result<void> {
        for (auto& account : saved) {
            if (account.Is(email)) return edit(account);
        }
        // An error rather than a silent success, so the caller learns that its edit wasn't
        // applied.
        return Errorf("no Ring account {} in accounts.json", email);
    });
}

Result<std::shared_ptr<Client>> SharedClient(const World& world, std::string_view email) {
    return world.Shared.Of<sharedClients>()->Get(world, email);
}

// Starts from the token in `account` as passed, without reading it again, so the caller should
// have loaded it recently.
std::unique_ptr<Client> OwnClient(const World& world, const Account& account) {
    auto client = newClient(world, account.HardwareID, account.Refresh);
    client->KeepTokenWith(Token::Keeper(tokenOf(world, account)));
    return client;
}

Result<std::string> HardwareIDFor(const World& world, std::string_view email) {
    TRY(const auto saved, Accounts.Load(world));
    // Used when no saved account has an ID for this email. It isn't saved here, so two calls
    // before the login is saved give different IDs.
    auto id = NewHardwareID();
    for (const auto& account : saved) {
        if (account.Is(email) && !account.HardwareID.empty()) id = account.HardwareID;
    }
    return id;
}

std::unique_ptr<Client> SignInClient(const World& world, const std::string& hardwareID) {
    return newClient(world, hardwareID, "");
}

// A login by password brings no push credentials, so those already saved for the email stay.
Result<void> SaveLogin(const World& world, const std::string& email, Client& client) {
    return putLogin(world, email, client, std::nullopt, [](const Account&) { return true; });
}

Result<LinkedToken> LinkToken(const Context& context, const World& world, std::string_view token,
                              std::string_view email) {
    if (Trim(token).empty()) return Error("no refresh token given");
    TRY(Accounts.Load(world));  // fail before the token is used up

    const auto exported = ParseRefreshToken(token);
    // The token keeps the hardware ID it was exported with, if it names one.
    const auto hardwareID = exported.HardwareID.empty() ? NewHardwareID() : exported.HardwareID;
    LinkedToken linked{.Client = newClient(world, hardwareID, exported.Refresh),
                       .TookPush = exported.Push.has_value()};
    // Asks Ring even when the caller gave an email, which proves that the token works before
    // anything is saved. The client's token may be renewed on the way, so putLogin saves the
    // client's and not the exported one.
    TRY(linked.Email, Email(context, *linked.Client));
    if (!Trim(email).empty()) linked.Email = Trim(email);

    // Saved push credentials stay if the export has none and the hardware ID is unchanged. With a
    // newly made ID they are dropped, since they belong to the earlier login.
    TRY(putLogin(world, linked.Email, *linked.Client, exported.Push, [&](const Account& saved) {
        return !exported.Push && saved.HardwareID == hardwareID;
    }));
    return linked;
}

}  // namespace tarnwel::ring
