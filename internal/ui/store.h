#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/clock.h"
#include "base/result.h"

// Who may use the web page. Until there is a password, a one-time setup code proves who the owner
// is.
namespace tarnwel::ui {

inline constexpr std::string_view StoreFile = "ui.json";  // in the state directory

inline constexpr size_t MinPassword = 10;  // octets
inline constexpr size_t MaxPassword = 1024;
inline constexpr uint32_t PasswordIterations = 600'000;
inline constexpr std::chrono::seconds SessionLifetime = std::chrono::hours(1);

inline constexpr ErrorKind ErrNotSaved{"done, but not saved yet"};
inline constexpr ErrorKind ErrSignedOut{"this browser was signed out meanwhile"};

// A companion app that is paired with the page.
struct Sender {
    std::string ID;
    std::string Name;
    WallTime Added;
};

// The page's password, the key of its sessions and the paired apps, in one file. What another
// process writes into that file counts from the next call on.
//
// What shuts somebody out (a new password, SignOutEverywhere, ForgetSender) holds even when it
// can't be saved. It then fails with ErrNotSaved, and later calls try again, unless the file has
// changed meanwhile. What lets somebody in counts only once it is saved.
//
// Any thread may call it.
class Store {
public:
    // A file that is missing or makes no sense is made anew, and saved by a later call if it can't
    // be now. `iterations` is for new passwords.
    static Result<std::unique_ptr<Store>> Open(const std::string& path,
                                               uint32_t iterations = PasswordIterations);
    ~Store();

    bool NeedsPassword();
    bool CheckSetupCode(std::string_view typed);  // in any case, with or without dashes and blanks
    // All three are slow on purpose. A new password ends the setup code, all sessions and all
    // pairings.
    Result<void> SetPassword(std::string_view password);
    // ErrSignedOut if the session that asks for it has been ended by the time the hash is ready.
    Result<void> ChangePassword(std::string_view password, std::string_view session);
    bool CheckPassword(std::string_view password);

    // One that a paired app has opened ends with its pairing; `opener` is the app's ID.
    std::string NewSession(WallTime now, std::string_view opener = "");
    std::string RenewSession(std::string_view token, WallTime now);  // "" once it has ended
    bool ValidSession(std::string_view token, WallTime now);
    Result<void> SignOutEverywhere();

    bool WizardDone();
    Result<void> SetWizardDone();

    struct Pairing {
        ui::Sender Sender;
        std::string Token;  // only its hash is kept
    };
    // In place of an app of the same name, and of the oldest when there are too many.
    Result<Pairing> AddSender(const std::string& name, WallTime now);
    std::optional<Sender> SenderFor(std::string_view token);
    std::vector<Sender> Senders();                   // oldest first
    Result<bool> ForgetSender(std::string_view id);  // whether there was one

private:
    struct state;
    Store(const std::string& path, uint32_t iterations);

    const std::unique_ptr<state> own;
};

// For the command line, with or without a running server.
Result<std::string> ReadSetupCode(const std::string& path);  // "" once there is a password
// Clears the password, the sessions and the pairings, and gives the new setup code.
Result<std::string> Reset(const std::string& path);

std::string FormatCode(std::string_view code);  // "ABCD-EFGH-JKMN"

}  // namespace tarnwel::ui
