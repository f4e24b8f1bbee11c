#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "internal/driver/kit/saved.h"
#include "internal/drivers/ring/cloud/client.h"
#include "platform/push/keys.h"

// A saved login. Its clients save their refresh tokens during a grant, so code that changes the
// file must not request a token.
namespace tarnwel::ring {

// The kinds of items that use the cloud's API. All others are devices of a hub; see KindOf.
namespace kind {
inline constexpr const char* Camera = "camera";  // or doorbell
inline constexpr const char* Light = "light";    // of a camera
inline constexpr const char* Siren = "siren";    // the same
inline constexpr const char* Chime = "chime";
inline constexpr const char* Intercom = "intercom";
inline constexpr const char* Mode = "mode";  // of a location
}  // namespace kind

// One saved device: one accessory in Home.
struct Item {
    std::string Kind;
    std::string ID;  // Ring's: a decimal number, a hub device's "zid", or a location's id
    std::string Name;
    std::string Location;
    bool Doorbell = false;        // of a camera
    std::string Type;             // of a hub's device: "sensor.flood-freeze"
    bool Motion = false;          // of a hub's light: it has a motion sensor
    bool SaveBattery = false;     // of a camera: fewer pictures
    std::optional<bool> Battery;  // of a camera; none if unknown
    bool ShowsBattery = false;    // a wired camera that Home first saw with a battery service
    bool Hidden = false;

    std::string Key() const;
    std::optional<int64_t> Number() const;  // the ID, if it is one
    bool IsCamera() const { return Kind == kind::Camera; }
    bool HasEvents() const { return IsCamera() || Kind == kind::Intercom; }  // rings and motion
    std::string Model() const;  // "Ring Doorbell", "Ring Camera", or the kind
    std::string Label() const;  // its name on one line, or its kind's
    // True for a device of a base station or a lighting bridge.
    bool IsOfHub() const;
};

void Describe(json::Fields& fields, Item& item);

struct Account {
    std::string Email;
    std::string HardwareID;
    std::string Refresh;
    std::vector<Item> Items;
    std::optional<push::Credentials> FCM;

    bool Is(std::string_view email) const;  // ignores case and surrounding blanks
    // Whether rings and motion can arrive: it is registered for them, or has a key to register.
    bool GetsEvents() const;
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
