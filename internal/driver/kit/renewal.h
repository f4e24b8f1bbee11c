#pragma once

#include <functional>
#include <optional>

#include "base/context.h"
#include "base/mutex.h"
#include "base/result.h"

namespace tarnwel::driver {

// Makes one token renewal serve all callers of a cloud client. Makers rotate refresh tokens, so of
// two renewals side by side one would be refused, or would save a token that is already void.
//
// The tokens stay with the client, under a mutex of its own that is never held across a request.
// Any thread may call it, but not from within the functions that it is given.
class Renewal {
public:
    // The token that `usable` finds, or else the one that `renew` fetches. Who finds a renewal
    // under way waits for it, until his own context ends, and asks `usable` again: so after a
    // failure the next caller has his own try.
    template <class Token>
    Result<Token> Get(const Context& context, const std::function<std::optional<Token>()>& usable,
                      const std::function<Result<Token>()>& renew) {
        if (auto token = usable()) return *std::move(token);
        Token got;
        TRY(Alone(context, [&]() -> Result<void> {
            auto token = usable();
            TRY(got, token ? Result<Token>(*std::move(token)) : renew());
            return {};
        }));
        return got;
    }

    // Waits likewise, then runs `work` while no renewal can: a sign-in, or saving the tokens.
    Result<void> Alone(const Context& context, const std::function<Result<void>()>& work);

private:
    class turn;

    Mutex mutex;
    Condition released;
    bool taken GUARDED_BY(mutex) = false;
};

// The context for a request that may spend a refresh token, after which only its reply holds the
// next. It outlasts a `caller` who gives up, such as a viewer who leaves, by three seconds, and the
// end of the client's `life` by one, for a stop must not drag on. When either has ended already, so
// has this.
class Grace {
public:
    Grace(const Context& caller, const Context& life);

    const Context& Ctx() const { return afterCaller; }

private:
    Scope afterLife;
    Scope afterCaller{afterLife};
    const EndHook lifeEnded;
    const EndHook callerLeft;
};

}  // namespace tarnwel::driver
