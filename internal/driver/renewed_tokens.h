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
    json::Value Latest;  // the new one, or a record with it that replaces the old one's

    bool operator==(const RenewedToken&) const = default;
};

// Saves renewed tokens in "accounts.json". One that can't be saved waits here, since the disk is
// full or a hand edit has made the file unreadable. The running bridge saves it as soon as
// possible, and meanwhile keeps it in a separate file for the next start. Drivers find this in
// World::Shared. Any thread may call it.
class RenewedTokens {
public:
    // If the old token is no longer in the file, a newer sign-in has replaced it, and wins.
    void Save(const World& world, const RenewedToken& token);
    // The accounts with the latest tokens, also those that wait.
    Result<accounts::Lists> Load(const World& world);
    // Tries once. Fails if a token still waits.
    Result<void> Flush(const World& world);
    // Takes over what waited at the end of the last run, so call it before Load. Until Stop, each
    // waiting token is saved as soon as the disk takes it.
    void Start(const World& world, Clock& clock);
    void Stop();

private:
    Mutex mutex;  // also held while the files are read and written
    std::vector<RenewedToken> waiting GUARDED_BY(mutex);
    std::unique_ptr<Saver> saver GUARDED_BY(mutex);  // while it runs
};

}  // namespace tarnwel::driver
