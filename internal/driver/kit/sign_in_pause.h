#pragma once

#include <functional>
#include <optional>

#include "base/backoff.h"
#include "base/result.h"

namespace tarnwel::driver {

// Keeps a refused sign-in from being repeated at every poll, for which a cloud may block the
// account. The pauses between the tries grow until one succeeds or a person has signed in again:
//
//     if (pause.WasRefused() && takeNewerSignIn()) pause.End();
//     TRY(pause.MayTry(now));
//     auto session = signIn(context);
//     if (session) pause.End();
//     if (!session && BadLogin(session.error())) pause.Refused(session.error(), now);
//
// For one thread at a time.
class SignInPause {
public:
    explicit SignInPause(const Backoff::Rule& rule) : pauses(rule) {}

    // Fails with the refusal during the pause, so that the log shows it once.
    Result<void> MayTry(MonoTime now) const {
        if (!last || now >= last->until) return {};
        return last->why;
    }
    void Refused(const Error& why, MonoTime now) { last = {why, now + pauses.Next()}; }
    void End() {
        last.reset();
        pauses.Reset();
    }
    bool WasRefused() const { return last.has_value(); }

private:
    struct refusal {
        Error why;
        MonoTime until;
    };

    Backoff pauses;
    std::optional<refusal> last;
};

}  // namespace tarnwel::driver
