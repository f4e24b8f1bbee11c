#pragma once

#include <algorithm>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/mutex.h"
#include "base/saver.h"
#include "internal/driver/world.h"

namespace tarnwel::driver {

// A refresh token that replaces a saved one, which is no longer valid.
struct RenewedToken {
    std::string Driver;  // the key of its list in "accounts.json"
    std::string Saved;   // the old token in that list
    std::string Latest;

    bool operator==(const RenewedToken&) const = default;
};

// Renewed tokens that couldn't be saved, since the disk was full or a hand edit had made the file
// unreadable. Drivers find it in World::Shared. The running bridge saves them as soon as possible,
// and meanwhile keeps them in a separate file for the next start. Any thread may call it.
class Unsaved {
public:
    // After several renewals in a row, each token names the one before it, which may have been
    // saved since or may still wait here.
    void Put(const RenewedToken& token);
    // Tries once. Fails if a token still waits.
    Result<void> Flush(const World& world);
    // Tries the tokens of the last run, so call it before the accounts are read. Until Stop, each
    // further token is saved as soon as the disk takes it.
    void Start(const World& world, Clock& clock);
    void Stop();

private:
    void keep(const World& world);
    std::vector<RenewedToken> all() const;

    Mutex keeping;  // held while the file is compared and written

    mutable Mutex mutex;
    std::vector<RenewedToken> tokens GUARDED_BY(mutex);
    std::unique_ptr<Saver> saver GUARDED_BY(mutex);  // while it runs
};

// The refresh tokens of one client: the latest, and before it the older ones that the file may
// still hold because saving failed. Any other token in the file comes from a new sign-in. For one
// thread at a time.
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
