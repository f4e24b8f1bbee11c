#pragma once

#include <functional>
#include <optional>

#include "base/backoff.h"
#include "base/result.h"

namespace tarnwel::driver {

// Keeps a sign-in that was refused from being tried at every poll, for which a cloud may block the
// account. The pauses between the tries grow, until one succeeds or there is a new sign-in:
//
//     if (pause.WasRefused() && takeNewerSignIn()) pause.End();
//     TRY(pause.MayTry(now));
//     auto session = signIn(context);
//     if (session) pause.End();
//     if (!session && BadLogin(session.error())) pause.Refused(session.error(), now);
//
// For one thread at a time, as within a Renewal.
class SignInPause {
public:
    explicit SignInPause(const Backoff::Rule& rule) : pauses(rule) {}

    // Fails with the refusal while the pause lasts, so that the log tells of it once.
    Result<void> MayTry(MonoTime now) const;
    void Refused(const Error& why, MonoTime now);
    void End();
    bool WasRefused() const { return last.has_value(); }

private:
    struct refusal {
        Error why;
        MonoTime until;
    };

    Backoff pauses;
    std::optional<refusal> last;
};

// What a client has to do with its saved account. Either may be missing, and neither may call the
// client.
template <class Session, class Login = Session>
struct AccountKeeper {
    std::function<void(const Session&)> Save;  // each new one, one at a time
    std::function<Login()> Load;               // for when a person has signed in again
};

}  // namespace tarnwel::driver
