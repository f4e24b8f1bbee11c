#pragma once

#include <algorithm>
#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "base/mutex.h"
#include "base/text.h"
#include "internal/driver/kit/saved.h"
#include "internal/driver/kit/sign_in_pause.h"
#include "internal/driver/unsaved.h"

namespace tarnwel::driver {

// The refresh token of one saved login. The cloud takes each token only once and answers with the
// next, so whoever loses the latest must sign in again. It is in use by a client and saved in
// "accounts.json", or waits until that can be written.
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
          list(list),
          place(place),
          isThis(std::move(isThis)),
          latest(textOf(inUse)),
          waiting(world.Shared.Of<Unsaved>()) {}

    // The functions for the client, which then shares this object.
    static AccountKeeper<Token> Keeper(std::shared_ptr<LoginToken> token) {
        return {.Save = [token](const Token& renewed) { token->Save(renewed); },
                .Load = [token] { return token->LoadNewer(); }};
    }

    void Save(const Token& renewed) {
        const MutexLock lock(mutex);
        const auto replace = [&](std::vector<Account>& accounts) REQUIRES(mutex) -> Result<void> {
            const auto account = std::ranges::find_if(accounts, isThis);
            if (account == accounts.end() || !isOwn((*account).*place)) return errNotOwn;
            (*account).*place = renewed;
            return {};
        };
        const auto saved = list.Update(file, replace);
        if (saved || Is(saved.error(), errNotOwn)) {
            older.clear();
        } else {
            file.Logf(
                Format("{}: the new refresh token isn't saved yet: {}", list.Key, saved.error()));
            waiting->Put({std::string(list.Key), latest, textOf(renewed)});
            older.push_back(latest);
        }
        latest = textOf(renewed);
    }

    // The saved token, which the client uses from then on. Empty if it is the client's own.
    Token LoadNewer() {
        const MutexLock lock(mutex);
        auto saved = load();
        if (textOf(saved).empty() || isOwn(saved)) return {};
        older.clear();
        latest = textOf(saved);
        return saved;
    }

    // Whether the file has the client's own token.
    bool IsSaved() const {
        const MutexLock lock(mutex);
        return isOwn(load());
    }

private:
    static constexpr ErrorKind errNotOwn{"the saved token is another client's"};

    static const std::string& textOf(const Token& token) {
        if constexpr (std::is_same_v<Token, std::string>) {
            return token;
        } else {
            return token.Refresh;
        }
    }

    bool isOwn(const Token& saved) const REQUIRES(mutex) {
        return textOf(saved) == latest || std::ranges::count(older, textOf(saved)) > 0;
    }

    Token load() const {
        for (auto& account : list.Load(file).value_or(std::vector<Account>())) {
            if (isThis(account)) return std::move(account.*place);
        }
        return {};
    }

    const World file;  // without Shared, which may own the client and this object
    const SavedList<Account> list;
    Token Account::*const place;
    const std::function<bool(const Account&)> isThis;

    mutable Mutex mutex;
    std::string latest GUARDED_BY(mutex);              // in use
    std::vector<std::string> older GUARDED_BY(mutex);  // one may be in the file, if saving failed
    const std::shared_ptr<Unsaved> waiting;            // the latest, until it can be saved
};

}  // namespace tarnwel::driver
