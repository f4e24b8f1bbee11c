/*
 * Runs the accessory's side of pair-setup as a small state machine. Handle accepts a request only
 * if its number is one above that of the last answer, so the steps run as start, prove, exchange
 * and introduce. The SRP session made in start serves all later steps, which derive their keys
 * from its secret. A refusal leaves `state` as it was; Finished tells the caller to drop the
 * object.
 */
#include "homekit/pair/setup.h"

#include <utility>

namespace tarnwel::pair {

namespace {

constexpr const char* user = "Pair-Setup";
constexpr size_t saltLength = 16;

Setup::Step refuse(uint8_t state, Code code) { return {Reply(state, code), true}; }

}  // namespace

Setup::Setup(Store& store, std::string code, crypto::Random& random)
    : store(store), code(std::move(code)), random(random) {}

Setup::Step Setup::Handle(ByteView request) {
    const auto decoded = tlv8::Decode(request);
    // The number of the request is unknown here, so the error carries that of the next answer: 4
    // when the last one was 2.
    if (!decoded) return refuse(state + 2, Code::Generic);
    const int received = decoded->Byte(State);
    if (received == 1 && state == 0) return start(*decoded);
    if (received == 3 && state == 2) return prove(*decoded);
    if (received == 5 && state == 4) return exchange(*decoded);
    return {replyOutOfOrder(*decoded), true};
}

Setup::Step Setup::start(const tlv8::Items& request) {
    const int method = request.Byte(Method);
    if (method != 0 && method != 1) return refuse(2, Code::Generic);
    const Bytes salt = random.Octets(saltLength);
    // SRP mixes the user name into the verifier and the proofs, so both calls need the same name
    // and salt.
    auto made = srp::Server::New(user, salt, srp::Verifier(salt, user, code), random);
    if (!made) return refuse(2, Code::Generic);
    session = std::move(*made);
    state = 2;
    return {
        tlv8::Encode(
            {tlv8::Byte(State, state), {Salt, session->Salt()}, {PublicKey, session->PublicKey()}}),
        false};
}

Setup::Step Setup::prove(const tlv8::Items& request) {
    // `session` is set, since only start moves `state` to 2. An unusable key says nothing about
    // the code, so `failed` stays false.
    if (!session->SetClientKey(request.GetOrEmpty(PublicKey))) {
        return refuse(4, Code::Authentication);
    }
    const auto proof = session->Verify(request.GetOrEmpty(Proof));
    if (!proof) {
        failed = true;
        return refuse(4, Code::Authentication);
    }
    // This key encrypts both message 5 and message 6; their different labels keep the nonces
    // apart.
    key = secure::Key(session->SessionKey(), "Pair-Setup-Encrypt-Salt", "Pair-Setup-Encrypt-Info");
    state = 4;
    return {tlv8::Encode({tlv8::Byte(State, state), {Proof, *proof}}), false};
}

// Both sides send their long-term public keys, signed together with a key from the SRP secret.
Setup::Step Setup::exchange(const tlv8::Items& request) {
    const auto inner = openInner(request, key, "PS-Msg05");
    if (!inner) return refuse(6, Code::Authentication);

    const std::string controller = identifierOf(*inner);
    const auto controllerKey = keyOf(*inner);
    if (!isValidID(controller) || !controllerKey) return refuse(6, Code::Authentication);
    const auto controllerShare =
        secure::Key(session->SessionKey(), "Pair-Setup-Controller-Sign-Salt",
                    "Pair-Setup-Controller-Sign-Info");
    const Bytes claimed = joined({controllerShare, AsBytes(controller), *controllerKey});
    // The key comes from the message itself, so this proves only that the sender holds its private
    // half. The share from the SRP secret ties the signature to this exchange.
    if (!crypto::VerifyEd25519(*controllerKey, claimed, inner->GetOrEmpty(Signature))) {
        return refuse(6, Code::Authentication);
    }
    const Pairing added{controller, *controllerKey, true};
    // Saved before our answer, so the controller never sees success for a pairing that the store
    // refused.
    if (const auto stored = store.AddPairing(added); !stored) {
        return {Reply(6, Code::MaxPeers), true, stored.error()};
    }
    paired = added;
    return introduce();
}

Setup::Step Setup::introduce() {
    // Other labels than for the controller's share, so neither side's signature can pass for the
    // other's.
    const auto ownShare = secure::Key(session->SessionKey(), "Pair-Setup-Accessory-Sign-Salt",
                                      "Pair-Setup-Accessory-Sign-Info");
    const std::string own = store.AccessoryID();
    const auto ownKey = crypto::Ed25519Public(store.PrivateKey());
    const auto signature =
        crypto::SignEd25519(store.PrivateKey(), joined({ownShare, AsBytes(own), ownKey}));
    const auto answer =
        tlv8::Encode({{Identifier, AsBytes(own)}, {PublicKey, ownKey}, {Signature, signature}});
    state = 6;
    return {tlv8::Encode(
                {tlv8::Byte(State, state), {Encrypted, secure::Seal(key, "PS-Msg06", answer)}}),
            true};
}

}  // namespace tarnwel::pair
