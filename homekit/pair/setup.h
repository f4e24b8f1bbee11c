#pragma once

#include <optional>
#include <string>

#include "homekit/pair/items.h"
#include "homekit/secure/secure.h"
#include "homekit/srp/srp.h"
#include "platform/crypto/random.h"

namespace tarnwel::pair {

// One pair-setup: with these six messages a controller that knows the setup code becomes the first
// administrator. Only for one thread.
class Setup {
public:
    // `store` must outlive it. `code` is the text of the setup code, dashes included.
    Setup(Store& store, std::string code, crypto::Random& random = crypto::SystemRandom());

    struct Step {
        Bytes Answer;
        bool Finished = false;                 // after success or failure; make a new one
        std::optional<Error> StoreError = {};  // why the pairing was not saved; for the log
    };
    Step Handle(ByteView request);

    bool Failed() const { return failed; }  // the controller had a wrong setup code
    const std::optional<Pairing>& Paired() const { return paired; }

private:
    Step start(const tlv8::Items& request);
    Step prove(const tlv8::Items& request);
    Step exchange(const tlv8::Items& request);
    Step introduce();

    Store& store;
    const std::string code;
    crypto::Random& random;

    uint8_t state = 0;  // the number of the last message that we sent
    std::optional<srp::Server> session;
    secure::SessionKey key;
    bool failed = false;
    std::optional<Pairing> paired;
};

}  // namespace tarnwel::pair
