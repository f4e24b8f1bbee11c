#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/result.h"
#include "homekit/secure/secure.h"
#include "homekit/srp/srp.h"
#include "homekit/tlv8/tlv8.h"
#include "platform/crypto/curve25519.h"
#include "platform/crypto/random.h"

namespace tarnwel::pair {

// A controller that may use the accessory.
struct Pairing {
    std::string ID;
    crypto::Key25519 PublicKey{};  // Ed25519
    bool Admin = false;
};

// The accessory's identity, and the controllers that it knows. Any thread may call it.
class Store {
public:
    virtual ~Store() = default;

    virtual std::string AccessoryID() const = 0;
    virtual const crypto::Key25519& PrivateKey() const = 0;  // the Ed25519 seed

    virtual std::optional<pair::Pairing> Pairing(const std::string& id) const = 0;
    virtual std::vector<pair::Pairing> Pairings() const = 0;  // in the order they were added
    // Replaces a pairing with the same ID. After a failure nothing has changed.
    virtual Result<void> AddPairing(const pair::Pairing& pairing) = 0;
    // An unknown ID is no error. The pairings are removed even when saving fails; until the removal
    // is saved, every removal fails.
    virtual Result<void> RemovePairings(const std::vector<std::string>& ids) = 0;
};

// The items of the pairing messages.
enum Item : uint8_t {
    Method = 0,
    Identifier = 1,
    Salt = 2,
    PublicKey = 3,
    Proof = 4,
    Encrypted = 5,
    State = 6,
    Failure = 7,
    Signature = 10,
    Rights = 11,  // 1 for an administrator
    Separator = 255,
};

enum class Code : uint8_t {
    Generic = 1,
    Authentication = 2,
    MaxPeers = 4,
    MaxTries = 5,
    Unavailable = 6,
    Busy = 7,
};

// An error response.
Bytes Reply(uint8_t state, Code code);

struct Administered {
    Bytes Answer;
    std::vector<std::string> Removed;
    std::optional<Error> StoreError = {};  // why a change was not saved; for the log
};

// Handles an administrator's request to add, remove or list pairings. Only one at a time. `caller`
// is the pairing of the request's connection, as the store has it now; none when it was removed.
// `cutOff` ends everything that the removed controllers have open, without waiting for the disk.
Administered Pairings(Store& store, const std::optional<Pairing>& caller, ByteView request,
                      const std::function<void(const std::vector<std::string>& ids)>& cutOff);

// Whether a request only lists the pairings. Such requests need not run one at a time.
bool IsListing(ByteView request);

// The two keys of a session.
struct Directions {
    secure::SessionKey Read;   // decrypts the controller's messages
    secure::SessionKey Write;  // encrypts our messages
};
Directions SessionKeys(ByteView shared);

// The result of a successful pair-verify.
struct Keys : Directions {
    Pairing Controller;
    secure::Secret Shared;
};

// The answer to one message of a handshake.
struct Step {
    Bytes Answer;
    bool Finished = false;                 // after success or failure; make a new handshake
    std::optional<pair::Keys> Keys = {};   // set with the answer that ends a successful pair-verify
    std::optional<Error> StoreError = {};  // why a new pairing was not saved; for the log
};

// One pair-setup: with these six messages a controller that knows the setup code becomes the first
// administrator. Only for one thread.
class Setup {
public:
    // `store` must outlive it. `code` is the text of the setup code, dashes included.
    Setup(Store& store, std::string code, crypto::Random& random = crypto::SystemRandom());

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

// One pair-verify: with these four messages a paired controller authenticates itself. Only for one
// thread.
class Verify {
public:
    // `store` must outlive it.
    explicit Verify(Store& store, crypto::Random& random = crypto::SystemRandom());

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
