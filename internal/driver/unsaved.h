#pragma once

#include <memory>
#include <string>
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

}  // namespace tarnwel::driver
