#pragma once

#include <optional>

#include "homekit/pair/items.h"
#include "homekit/secure/secure.h"
#include "platform/crypto/random.h"

namespace tarnwel::pair {

// The result of a successful pair-verify.
struct Keys {
    secure::SessionKey Read;   // decrypts the controller's messages
    secure::SessionKey Write;  // encrypts our messages
    Pairing Controller;
    secure::Secret Shared;
};

// The two keys of a session, named from the controller's view: we read what it writes.
struct Directions {
    secure::SessionKey Read;
    secure::SessionKey Write;
};
Directions SessionKeys(ByteView shared);

// One pair-verify: with these four messages a paired controller authenticates itself. Only for one
// thread.
class Verify {
public:
    // `store` must outlive it.
    explicit Verify(Store& store, crypto::Random& random = crypto::SystemRandom());

    struct Step {
        Bytes Answer;
        std::optional<pair::Keys> Keys;  // set with the answer that ends a successful exchange
        bool Finished = false;
    };
    Step Handle(ByteView request);

private:
    Step start(const tlv8::Items& request);
    Step finish(const tlv8::Items& request);

    Store& store;
    crypto::Random& random;

    uint8_t state = 0;                 // the number of the last message that we sent
    crypto::Key25519 ownKey{};         // X25519, public
    crypto::Key25519 controllerKey{};  // the controller's X25519 key
    secure::Secret shared;
    secure::SessionKey key;
};

}  // namespace tarnwel::pair
