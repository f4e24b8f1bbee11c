#pragma once

#include <functional>
#include <optional>

#include "base/turns.h"

namespace tarnwel::driver {

// One token renewal serves all callers of a cloud client. Makers rotate refresh tokens, so of two
// renewals at once, one would be refused or would save a token that is already void.
//
// The client keeps the tokens under its own mutex, which it never holds during a request. Any
// thread may call it, but not from within the functions that it is given.
class Renewal {
public:
    // Returns the token from `usable` or, if there is none, from `renew`. If another caller is
    // renewing, it waits for that, until the context ends, and asks `usable` again. So after a
    // failure the next caller makes its own try.
    template <class Token>
    Result<Token> Get(const Context& context, const std::function<std::optional<Token>()>& usable,
                      const std::function<Result<Token>()>& renew) {
        if (auto token = usable()) return *std::move(token);
        TRY(const auto mine, turns.Take(context));
        if (auto token = usable()) return *std::move(token);
        return renew();
    }

    // Runs `work` while no renewal runs, and waits for that: for a sign-in, or for saving the
    // tokens.
    Result<void> Alone(const Context& context, const std::function<Result<void>()>& work) {
        TRY(const auto mine, turns.Take(context));
        return work();
    }

private:
    Turns turns;
};

// The context for a request that may spend a refresh token: only the reply holds the next one. It
// ends three seconds after `caller` gives up, such as a viewer who leaves, and one second after the
// client's `life` ends, since a stop must be quick. It has ended from the start if either of them
// has.
class Grace {
public:
    Grace(const Context& caller, const Context& life)
        : afterLife(caller.Detached()),
          lifeEnded(life, [this, life] { afterLife.SetLimit(timeAfterLife, life.Cause()); }),
          callerLeft(caller,
                     [this, caller] { afterCaller.SetLimit(timeAfterCaller, caller.Cause()); }) {
        if (life.Ended()) afterCaller.Cancel(life.Cause());
        if (caller.Ended()) afterCaller.Cancel(caller.Cause());
    }

    const Context& Ctx() const { return afterCaller; }

private:
    static constexpr Duration timeAfterCaller = std::chrono::seconds(3);
    static constexpr Duration timeAfterLife = std::chrono::seconds(1);

    Scope afterLife;
    Scope afterCaller{afterLife};
    const EndHook lifeEnded;
    const EndHook callerLeft;
};

}  // namespace tarnwel::driver
