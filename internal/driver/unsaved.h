#pragma once

#include <algorithm>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/context.h"
#include "base/mutex.h"
#include "internal/driver/world.h"

namespace tarnwel::driver {

// A refresh token of a driver's list of "accounts.json" that another has voided.
struct RenewedToken {
    std::string Driver;  // the list's key
    std::string Saved;   // what stands there
    std::string Latest;

    bool operator==(const RenewedToken&) const = default;
};

// Those that could not be saved, since the disk was full or a hand edit had left the file
// unreadable. Drivers find it in their Home's Shared. The running bridge has them saved as soon as
// that works, and meanwhile keeps them in a file of their own, for the next start. Any thread may
// call it.
class Unsaved {
public:
    // In a row each names the one before it, which may have been saved since or still wait here.
    void Put(const RenewedToken& token);
    // Tries at once and then twice a minute, while there is one.
    void Run(const Context& context, const World& world);
    void Flush(const World& world);    // tries now
    void Restore(const World& world);  // tries those of the last run; before the accounts are read

private:
    void keep(const World& world);
    std::vector<RenewedToken> all() const;

    mutable Mutex mutex;
    Condition added;
    std::vector<RenewedToken> tokens GUARDED_BY(mutex);
    bool hasNew GUARDED_BY(mutex) = false;  // since Run last looked

    Mutex keeping;  // held while the file is compared and written
};

// The refresh tokens of one client: its latest, and before it those that the file may still hold,
// since it couldn't be written. So another one there is a person's new sign-in. For one thread at a
// time.
class OwnTokens {
public:
    explicit OwnTokens(std::string saved) : tokens{std::move(saved)} {}

    bool Has(std::string_view token) const { return std::ranges::count(tokens, token) > 0; }
    const std::string& Latest() const { return tokens.back(); }
    void Saved(std::string token) { tokens = {std::move(token)}; }
    void NotSaved(std::string token) { tokens.push_back(std::move(token)); }

private:
    std::vector<std::string> tokens;
};

}  // namespace tarnwel::driver
