#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "base/clock.h"
#include "homekit/pair/pairing.h"
#include "platform/crypto/random.h"

// The identity of an accessory server: what it stores, and the code with which people add it.
namespace tarnwel::hap {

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

// A setup code is eight digits, written "031-45-154". HomeKit forbids twelve of them.
std::string NewCode(crypto::Random& random = crypto::SystemRandom());
bool ValidCode(std::string_view code);

// Four characters that distinguish accessories with the same setup code when a phone scans them.
std::string NewSetupID(crypto::Random& random = crypto::SystemRandom());

// The text of the QR code to pair with: "X-HM://0023ISYWY7OSX".
std::string SetupURI(std::string_view code, int category, std::string_view setupID);
// The advertised form of the setup id, by which a phone finds the scanned accessory.
std::string SetupHash(std::string_view setupID, std::string_view accessoryID);

}  // namespace tarnwel::hap
