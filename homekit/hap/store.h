#pragma once

#include <memory>
#include <string>

#include "base/clock.h"
#include "base/mutex.h"
#include "base/thread.h"
#include "base/wait.h"
#include "homekit/pair/pairing.h"
#include "platform/crypto/random.h"

namespace tarnwel::hap {

inline constexpr ErrorKind ErrTooManyPairings{"hap: too many pairings"};

// What an accessory server keeps: its identity, its controllers, and a number that rises with every
// change of what it offers.
class Store : public pair::Store {
public:
    // The number for accessories with this hash: the one kept, or the next.
    virtual Result<int> ConfigNumber(const std::string& hash) = 0;
};

// Keeps it in "hap.json". A removal that could not be written is written again every minute.
class FileStore final : public Store {
public:
    // Makes an identity when there is no file yet. `clock` must outlive the store.
    static Result<std::shared_ptr<FileStore>> Open(const std::string& path, Clock& clock,
                                                   crypto::Random& random = crypto::SystemRandom());
    ~FileStore() override;

    std::string AccessoryID() const override { return id; }
    const crypto::Key25519& PrivateKey() const override { return seed; }
    std::optional<pair::Pairing> Pairing(const std::string& id) const override;
    std::vector<pair::Pairing> Pairings() const override;
    Result<void> AddPairing(const pair::Pairing& pairing) override;
    Result<void> RemovePairing(const std::string& id) override;
    Result<int> ConfigNumber(const std::string& hash) override;

private:
    struct content;

    FileStore(std::string path, Clock& clock);
    Result<void> save() REQUIRES(mutex);
    void saveAgain(const Context& context);

    const std::string path;
    std::string id;  // these two never change after Open
    crypto::Key25519 seed{};

    mutable Mutex mutex;
    std::unique_ptr<content> file GUARDED_BY(mutex);
    bool unsaved GUARDED_BY(mutex) = false;   // a removal is only in memory
    bool retrying GUARDED_BY(mutex) = false;  // `retry` is at work

    Scope life;
    Thread retry GUARDED_BY(mutex);
};

}  // namespace tarnwel::hap
