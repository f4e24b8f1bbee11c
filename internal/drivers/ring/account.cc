#include "internal/drivers/ring/account.h"

#include <algorithm>
#include <map>
#include <utility>

#include "base/text.h"
#include "base/utf8.h"
#include "internal/driver/unsaved.h"
#include "internal/drivers/ring/cloud/api.h"

namespace tarnwel::ring {
namespace {

using driver::World;

constexpr ErrorKind errNoAccount{"ring: account no longer saved"};
constexpr ErrorKind errSuperseded{"ring: a newer sign-in is saved"};

std::string identityOf(std::string_view email) { return LowerCaseUtf8(Trim(email)); }

Result<Account> loadAccount(const World& world, std::string_view email) {
    auto saved = Accounts.Load(world);
    if (!saved) return Error("ring: couldn't read saved accounts", saved.error());
    for (auto& account : *saved) {
        if (account.Is(email)) return std::move(account);
    }
    return errNoAccount;
}

std::unique_ptr<Client> newClient(const World& world, const std::string& hardwareID,
                                  const std::string& refresh) {
    return std::make_unique<Client>(world.NewClient({.Limit = std::chrono::seconds(30)}),
                                    hardwareID, refresh);
}

std::string loadToken(const World& world, const std::string& email, const std::string& hardwareID) {
    const auto account = loadAccount(world, email);
    return account && account->HardwareID == hardwareID ? account->Refresh : "";
}

// For a subcommand or a sign-in. It overwrites any saved token.
TokenKeeper fileKeeper(const World& world, const std::string& email,
                       const std::string& hardwareID) {
    const auto save = [world, email](const std::string& token) {
        const auto saved = UpdateAccount(world, email, [&](Account& account) -> Result<void> {
            account.Refresh = token;
            return {};
        });
        if (!saved) world.Logf("ring: saving the new refresh token: {}", saved.error());
    };
    return {.Save = save, .Load = [=] { return loadToken(world, email, hardwareID); }};
}

// Saves the token of a shared client. It overwrites a saved token only if this store was the last
// to read or write it.
class sharedStore {
public:
    // `turn` is held while the file is compared with `tokens`, and while they may differ. The store
    // leaves out `from.Shared`, which would be a reference cycle: it owns the shared clients, and
    // they own this store.
    sharedStore(const World& from, const Account& account, std::shared_ptr<Mutex> turn)
        : world{.File = from.File, .Logf = from.Logf},
          email(account.Email),
          hardwareID(account.HardwareID),
          unsaved(from.Shared.Of<driver::Unsaved>()),
          turn(std::move(turn)),
          tokens(account.Refresh) {}

    // Call it with `turn` held.
    bool Knows(const Account& account) const {
        return account.HardwareID == hardwareID && tokens.Has(account.Refresh);
    }

    void Save(const std::string& token) {
        const MutexLock lock(*turn);
        const auto saved = UpdateAccount(world, email, [&](Account& account) -> Result<void> {
            if (!Knows(account)) return errSuperseded;
            account.Refresh = token;
            return {};
        });
        if (saved || Is(saved.error(), errSuperseded) || Is(saved.error(), errNoAccount)) {
            return tokens.Saved(token);
        }
        world.Logf("ring: the new refresh token isn't saved yet: {}", saved.error());
        unsaved->Put({std::string(Accounts.Key), tokens.Latest(), token});
        tokens.NotSaved(token);
    }

    // Returns nothing if the saved token is one of the client's own old tokens.
    std::string Load() {
        const MutexLock lock(*turn);
        auto token = loadToken(world, email, hardwareID);
        if (tokens.Has(token)) return "";
        if (!token.empty()) tokens.Saved(token);
        return token;
    }

private:
    const World world;
    const std::string email;
    const std::string hardwareID;
    const std::shared_ptr<driver::Unsaved> unsaved;
    const std::shared_ptr<Mutex> turn;
    driver::OwnTokens tokens;  // guarded by `turn`
};

class sharedClients {
public:
    Result<std::shared_ptr<Client>> Get(const World& world, std::string_view email) {
        const MutexLock lock(*turn);
        const auto account = loadAccount(world, email);
        if (!account) {
            if (Is(account.error(), errNoAccount)) byIdentity.erase(identityOf(email));
            return account.error();
        }
        auto& [client, store] = byIdentity[identityOf(email)];
        if (!store || !store->Knows(*account)) {
            store = std::make_shared<sharedStore>(world, *account, turn);
            client = newClient(world, account->HardwareID, account->Refresh);
            client->KeepTokenWith(
                {.Save = [own = store](const std::string& token) { own->Save(token); },
                 .Load = [own = store] { return own->Load(); }});
        }
        return client;
    }

private:
    struct entry {
        std::shared_ptr<Client> client;
        std::shared_ptr<sharedStore> store;
    };

    const std::shared_ptr<Mutex> turn = std::make_shared<Mutex>();  // locked before the file's lock
    std::map<std::string, entry> byIdentity GUARDED_BY(*turn);
};

// Keeps the items of a saved account with this email, and its push credentials if `keepsPush` says
// so.
Result<void> putLogin(const World& world, const std::string& email, Client& client,
                      const std::optional<push::Credentials>& fcm,
                      const std::function<bool(const Account& saved)>& keepsPush) {
    TRY(Accounts.Put(
        world,
        {.Email = email,
         .HardwareID = client.HardwareID,
         .Refresh = client.RefreshToken(),
         .FCM = fcm},
        [&](const Account& saved) { return saved.Is(email); },
        [&](Account& account, const Account& saved) {
            account.Items = saved.Items;
            if (keepsPush(saved)) account.FCM = saved.FCM;
        }));
    client.KeepTokenWith(fileKeeper(world, email, client.HardwareID));
    return {};
}

}  // namespace

std::string Item::Key() const { return Format("ring:{}:{}", Kind, ID); }

std::optional<int64_t> Item::Number() const { return ParseNumber(ID); }

std::string Item::Model() const {
    if (!IsCamera()) return Kind;
    return Doorbell ? "Ring Doorbell" : "Ring Camera";
}

std::string Item::Label() const {
    const auto line = OneLine(Name);
    if (const auto name = TrimUtf8(line); !name.empty()) return std::string(name);
    if (Kind == kind::Light) return "Light";
    if (Kind == kind::Siren) return "Siren";
    if (Kind == kind::Mode) return "Ring Mode";
    return Type.empty() ? Model() : Type;
}

bool Item::IsOfHub() const {
    constexpr std::string_view others[] = {kind::Camera, kind::Light,    kind::Siren,
                                           kind::Chime,  kind::Intercom, kind::Mode};
    return std::ranges::count(others, Kind) == 0;
}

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
        return Error(Format("no Ring account {} in accounts.json", email), errNoAccount);
    });
}

Result<std::shared_ptr<Client>> SharedClient(const World& world, std::string_view email) {
    return world.Shared.Of<sharedClients>()->Get(world, email);
}

std::unique_ptr<Client> OwnClient(const World& world, const Account& account) {
    auto client = newClient(world, account.HardwareID, account.Refresh);
    client->KeepTokenWith(fileKeeper(world, account.Email, account.HardwareID));
    return client;
}

Result<std::string> HardwareIDFor(const World& world, std::string_view email) {
    TRY(const auto saved, Accounts.Load(world));
    auto id = NewHardwareID();
    for (const auto& account : saved) {
        if (account.Is(email) && !account.HardwareID.empty()) id = account.HardwareID;
    }
    return id;
}

std::unique_ptr<Client> SignInClient(const World& world, const std::string& hardwareID) {
    return newClient(world, hardwareID, "");
}

Result<void> SaveLogin(const World& world, const std::string& email, Client& client) {
    return putLogin(world, email, client, std::nullopt, [](const Account&) { return true; });
}

Result<LinkedToken> LinkToken(const Context& context, const World& world, std::string_view token,
                              std::string_view email) {
    if (Trim(token).empty()) return Error("no refresh token given");
    TRY(Accounts.Load(world));  // fail before the token is used up

    const auto exported = ParseRefreshToken(token);
    const auto hardwareID = exported.HardwareID.empty() ? NewHardwareID() : exported.HardwareID;
    LinkedToken linked{.Client = newClient(world, hardwareID, exported.Refresh),
                       .TookPush = exported.Push.has_value()};
    TRY(linked.Email, Email(context, *linked.Client));
    if (!Trim(email).empty()) linked.Email = Trim(email);

    TRY(putLogin(world, linked.Email, *linked.Client, exported.Push, [&](const Account& saved) {
        return !exported.Push && saved.HardwareID == hardwareID;
    }));
    return linked;
}

}  // namespace tarnwel::ring
