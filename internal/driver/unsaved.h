#pragma once

#include <string>
#include <vector>

#include "base/context.h"
#include "base/mutex.h"
#include "internal/driver/home.h"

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
    void Run(const Context& context, const Home& home);
    void Flush(const Home& home);    // tries now
    void Restore(const Home& home);  // tries those of the last run; before the accounts are read

private:
    void keep(const Home& home);
    std::vector<RenewedToken> all() const;

    mutable Mutex mutex;
    Condition added;
    std::vector<RenewedToken> tokens GUARDED_BY(mutex);
    bool hasNew GUARDED_BY(mutex) = false;  // since Run last looked

    Mutex keeping;  // held while the file is compared and written
};

}  // namespace tarnwel::driver
