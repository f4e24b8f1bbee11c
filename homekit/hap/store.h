#pragma once

#include <memory>
#include <string>

#include "base/clock.h"
#include "homekit/pair/pairing.h"
#include "platform/crypto/random.h"

namespace tarnwel::hap {

inline constexpr ErrorKind ErrTooManyPairings{"hap: too many pairings"};

// An accessory server's stored state: its identity, its controllers, and a number that rises with
// every change of the accessories that it offers.
class Store : public pair::Store {
public:
    // The number for accessories with this hash: the stored one if the hash is unchanged, else the
    // next. Fails when the number can't be saved, since the next start could then give it to other
    // accessories.
    virtual Result<int> ConfigNumber(const std::string& hash) = 0;
    virtual int LastConfigNumber() const = 0;  // the number of the latest list that was saved
};

// The store in a file ("hap.json"). If there is no file yet, it makes an identity, and saves it
// with the first change or config number. A change is on the disk when its call succeeds. After a
// failed change of the pairings the file is written again with every later change, every minute and
// at the end, until that succeeds.
//
// `clock` must outlive the store.
Result<std::shared_ptr<Store>> OpenFileStore(const std::string& path, Clock& clock,
                                             crypto::Random& random = crypto::SystemRandom());

}  // namespace tarnwel::hap
