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

// The page's password, the key of its sessions and the paired apps, in one file. If another process
// changes the file, the next call sees that.
//
// A call that shuts somebody out (a new password, SignOutEverywhere, ForgetSender) takes effect
// even if it can't be saved. It then fails with ErrNotSaved, and later calls try to save again,
// unless the file has changed meanwhile. A call that lets somebody in takes effect only once it is
// saved.
//
// Any thread may call it.
class Store {
public:
    // Makes a new file if it is missing or damaged. If that can't be saved now, a later call saves
    // it. `iterations` applies to new passwords.
    static Result<std::unique_ptr<Store>> Open(const std::string& path,
                                               uint32_t iterations = PasswordIterations);
    ~Store();

    bool NeedsPassword();
    bool CheckSetupCode(std::string_view typed);  // ignores case, dashes and blanks
    bool TakeReset();  // whether Reset was called since the last time that this was asked
    // These three are slow on purpose. A new password ends the setup code, all sessions and all
    // pairings.
    Result<void> SetPassword(std::string_view password);
    // Fails with ErrSignedOut if `session` has ended by the time the hash is ready.
    Result<void> ChangePassword(std::string_view password, std::string_view session);
    bool CheckPassword(std::string_view password);

    // `opener` is the ID of the paired app that opens the session, if one does. The session then
    // ends with that pairing.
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
    // Replaces an app of the same name. When there are too many apps, the oldest goes.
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
// Clears the password, the sessions and the pairings, and returns the new setup code.
Result<std::string> Reset(const std::string& path);

std::string FormatCode(std::string_view code);  // "ABCD-EFGH-JKMN"

}  // namespace tarnwel::ui
