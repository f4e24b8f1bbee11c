#pragma once

#include <memory>
#include <string>

#include "base/clock.h"
#include "homekit/pair/pairing.h"
#include "platform/crypto/random.h"

namespace tarnwel::hap {

inline constexpr ErrorKind ErrTooManyPairings{"hap: too many pairings"};

// What an accessory server keeps: its identity, its controllers, and a number that rises with every
// change of what it offers.
class Store : public pair::Store {
public:
    // The number for accessories with this hash: the one kept, or the next. It fails when that
    // can't be saved, since the next start could give it to others.
    virtual Result<int> ConfigNumber(const std::string& hash) = 0;
    virtual int LastConfigNumber() const = 0;  // that of the latest list that could be saved
};

// The store in a file ("hap.json"); makes an identity when there is no file yet, and saves it with
// the first change or config number. A change has reached the disk when its call succeeds. After a
// failed change of the pairings the file is written again with every later change, every minute and
// at the end, until that succeeds.
//
// `clock` must outlive the store.
Result<std::shared_ptr<Store>> OpenFileStore(const std::string& path, Clock& clock,
                                             crypto::Random& random = crypto::SystemRandom());

}  // namespace tarnwel::hap
