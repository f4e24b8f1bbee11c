#pragma once

#include <optional>

#include "homekit/pair/items.h"
#include "homekit/secure/secure.h"
#include "platform/crypto/random.h"

namespace tarnwel::pair {

// The result of a successful pair-verify.
struct Keys {
    secure::SessionKey Read;   // opens what the controller sends
    secure::SessionKey Write;  // seals what we send
    Pairing Controller;
    secure::Secret Shared;
};

// The two keys of a session. Their texts name the controller's point of view: we read what it
// writes.
struct Directions {
    secure::SessionKey Read;
    secure::SessionKey Write;
};
Directions SessionKeys(ByteView shared);

// One pair-verify: the four messages by which a paired controller authenticates itself. Used by
// one thread.
class Verify {
public:
    // `store` must outlive it.
    explicit Verify(Store& store, crypto::Random& random = crypto::SystemRandom());

    struct Step {
        Bytes Answer;
        std::optional<pair::Keys> Keys;  // with the answer that ends a good exchange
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
    crypto::Key25519 controllerKey{};  // the same of the controller
    secure::Secret shared;
    secure::SessionKey key;
};

}  // namespace tarnwel::pair
