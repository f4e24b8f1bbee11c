#pragma once

#include <algorithm>
#include <functional>
#include <optional>
#include <utility>
#include <vector>

#include "internal/driver/kit/saved.h"

namespace tarnwel::driver {

// How a running driver reaches its device: a record with its address, password or certificate.
// Somebody may add the device again meanwhile. Then the new access counts without a restart:
//
//     auto answer = ask(access->Host);
//     if (!answer && access.Renew()) answer = ask(access->Host);
//
// A change of anything else in the device's record needs a restart: see Entries. For one thread at
// a time.
template <class Access>
class SavedAccess {
public:
    using Edit = std::function<void(Access&)>;

    // `load` returns the saved access, or nothing if the device is no longer saved. `save` changes
    // it, and returns false if it can't. Both may be missing.
    SavedAccess(Access given, std::function<std::optional<Access>()> load = {},
                std::function<bool(const Edit&)> save = {})
        : now(std::move(given)), saved(now), load(std::move(load)), save(std::move(save)) {}

    // Of a device in the accounts file. `key` finds its record, and `part` the access in that.
    template <class Account, class Key, class Part = std::identity>
    SavedAccess(const World& world, const SavedList<Account>& list, const Account& device, Key key,
                Part part = {})
        : SavedAccess(std::invoke(part, device)) {
        const auto isThis = [key, own = std::invoke(key, device)](const Account& one) {
            return std::invoke(key, one) == own;
        };
        load = [=]() -> std::optional<Access> {
            const auto all = list.Load(world).value_or(std::vector<Account>());
            const auto found = std::ranges::find_if(all, isThis);
            if (found == all.end()) return std::nullopt;
            return std::invoke(part, *found);
        };
        save = [=](const Edit& edit) {
            const auto done = list.Update(world, [&](std::vector<Account>& all) -> Result<void> {
                const auto found = std::ranges::find_if(all, isThis);
                if (found != all.end()) edit(std::invoke(part, *found));
                return {};
            });
            if (!done) world.Logf("{}: what a device told isn't saved: {}", list.Key, done.error());
            return done.has_value();
        };
    }

    const Access* operator->() const { return &now; }
    const Access& operator*() const { return now; }

    // The access that is saved now, or else the last one that was.
    Access Latest() const { return load ? load().value_or(saved) : saved; }

    // Whether somebody has saved another access since the last call. Then that is in use.
    bool Renew() {
        const auto latest = Latest();
        if (latest == saved) return false;
        now = saved = latest;
        return true;
    }

    // Keeps what the device or its cloud has told, such as a token. It counts even if it can't be
    // saved.
    void Learn(const Edit& edit) {
        edit(now);
        if (save && save(edit)) edit(saved);
    }

private:
    Access now;
    Access saved;  // as last loaded; older than `now` if something couldn't be saved
    std::function<std::optional<Access>()> load;
    std::function<bool(const Edit&)> save;
};

}  // namespace tarnwel::driver
