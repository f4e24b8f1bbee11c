#pragma once

#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "base/context.h"
#include "base/mutex.h"
#include "internal/driver/kit/saved.h"
#include "internal/driver/renewed_tokens.h"

// For clouds that take each refresh token only once, and answer with the next.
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

// The refresh token of one saved login. Whoever loses the latest must sign in again. It is in use
// by a client, and saved or waiting in RenewedTokens.
//
// Several clients may share a login: the bridge's, a page's, that of a subcommand in another
// process. So a client overwrites only what was its own. Another token in the file comes from a
// newer sign-in or from another client, which has used up this one.
//
// `Token` is the text, or a record with the text in its member Refresh. Any thread may call it.
template <class Account, class Token>
class LoginToken {
public:
    // `inUse` is the client's token. `isThis` finds the login's record.
    LoginToken(const World& world, SavedList<Account> list, Token Account::*place,
               std::function<bool(const Account&)> isThis, const Token& inUse)
        : file{.File = world.File, .Logf = world.Logf},
          tokens(world.Shared.Of<RenewedTokens>()),
          list(list),
          place(place),
          isThis(std::move(isThis)),
          latest(textOf(inUse)) {}

    // The functions for the client, which then shares this object.
    static TokenKeeper<Token> Keeper(std::shared_ptr<LoginToken> token) {
        return {.Save = [token](const Token& renewed) { token->Save(renewed); },
                .Load = [token] { return token->Load(); }};
    }

    void Save(const Token& renewed) {
        const MutexLock lock(mutex);
        tokens->Save(file, {std::string(list.Key), latest, json::Write(renewed)});
        latest = textOf(renewed);
    }

    // The saved token, which the client uses from then on. Empty if there is none.
    Token Load() {
        const MutexLock lock(mutex);
        auto saved = load();
        if (!textOf(saved).empty()) latest = textOf(saved);
        return saved;
    }

    // Whether the saved token is the client's own.
    bool IsSaved() const {
        const MutexLock lock(mutex);
        return textOf(load()) == latest;
    }

private:
    static const std::string& textOf(const Token& token) {
        if constexpr (std::is_same_v<Token, std::string>) {
            return token;
        } else {
            return token.Refresh;
        }
    }

    Token load() const {
        const auto lists = tokens->Load(file);
        if (!lists) return {};
        for (auto& account : list.In(*lists).value_or(std::vector<Account>())) {
            if (isThis(account)) return std::move(account.*place);
        }
        return {};
    }

    const World file;  // without Shared, which may own the client and this object
    const std::shared_ptr<RenewedTokens> tokens;
    const SavedList<Account> list;
    Token Account::*const place;
    const std::function<bool(const Account&)> isThis;

    mutable Mutex mutex;
    std::string latest GUARDED_BY(mutex);  // the client's
};

}  // namespace tarnwel::driver
