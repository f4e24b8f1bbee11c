#pragma once

#include <functional>

#include "base/context.h"

namespace tarnwel::driver {

// Where a client keeps its tokens. Either function may be missing, and neither may call the client.
template <class Token>
struct TokenKeeper {
    std::function<void(const Token&)> Save;  // called for each new token, one at a time
    std::function<Token()> Load;             // called when a person may have signed in again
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
