/*
 * Runs the accessory's side of pair-verify. In start both sides agree on a secret with X25519 keys
 * and we sign ours; in finish the controller's signature is checked against its stored key, and
 * the session keys are derived. The keys and the secret that start leaves in the members are what
 * finish works with, so it needs `state` 2.
 */
#include "homekit/pair/verify.h"

#include <utility>

#include "platform/crypto/secret.h"

namespace tarnwel::pair {

namespace {

Verify::Step refuse(uint8_t state, Code code) { return {Reply(state, code), {}, true}; }

}  // namespace

Directions SessionKeys(ByteView shared) {
    // Our Read key takes the label with "Write" in it. Swapping the two would make every frame
    // fail to open on both sides.
    return {secure::Key(shared, "Control-Salt", "Control-Write-Encryption-Key"),
            secure::Key(shared, "Control-Salt", "Control-Read-Encryption-Key")};
}

Verify::Verify(Store& store, crypto::Random& random) : store(store), random(random) {}

Verify::Step Verify::Handle(ByteView request) {
    const auto decoded = tlv8::Decode(request);
    if (!decoded) return refuse(2, Code::Generic);
    const int received = decoded->Byte(State);
    if (received == 1) return start(*decoded);  // starts again, even in the middle of an exchange
    if (received == 3 && state == 2) return finish(*decoded);
    return {replyOutOfOrder(*decoded), {}, true};
}

Verify::Step Verify::start(const tlv8::Items& request) {
    const auto theirs = keyOf(request);
    if (!theirs) return refuse(2, Code::Authentication);
    crypto::Key25519 secret;
    // Wipes the private key on every way out; later steps need only the agreed secret and the
    // public keys.
    const crypto::Wiper wiper(secret);
    random.Fill(secret);
    const auto agreed = crypto::X25519(secret, *theirs);
    if (!agreed) return refuse(2, Code::Authentication);
    ownKey = crypto::X25519Public(secret);
    controllerKey = *theirs;
    shared = *agreed;
    key = secure::Key(shared, "Pair-Verify-Encrypt-Salt", "Pair-Verify-Encrypt-Info");

    const std::string own = store.AccessoryID();
    // We sign our key, our ID, then theirs. The controller signs in the mirrored order, so our
    // signature can't be sent back as its own.
    const auto signature =
        crypto::SignEd25519(store.PrivateKey(), joined({ownKey, AsBytes(own), controllerKey}));
    const auto sealed = tlv8::Encode({{Identifier, AsBytes(own)}, {Signature, signature}});
    state = 2;
    return {tlv8::Encode({tlv8::Byte(State, state),
                          {PublicKey, ownKey},
                          {Encrypted, secure::Seal(key, "PV-Msg02", sealed)}}),
            {},
            false};
}

Verify::Step Verify::finish(const tlv8::Items& request) {
    const auto inner = openInner(request, key, "PV-Msg03");
    if (!inner) return refuse(4, Code::Authentication);
    const std::string id = identifierOf(*inner);
    // An unknown ID gets the same error as a bad signature. The key to check with comes from the
    // store, not from the message.
    auto controller = store.Pairing(id);
    if (!controller) return refuse(4, Code::Authentication);
    if (!crypto::VerifyEd25519(controller->PublicKey, joined({controllerKey, AsBytes(id), ownKey}),
                               inner->GetOrEmpty(Signature))) {
        return refuse(4, Code::Authentication);
    }
    // Derived from the agreed secret itself; `key` protects only the handshake messages.
    const auto directions = SessionKeys(shared);
    state = 4;
    return {tlv8::Encode({tlv8::Byte(State, state)}),
            Keys{directions.Read, directions.Write, std::move(*controller), shared}, true};
}

}  // namespace tarnwel::pair
