#include "homekit/pair/setup.h"

#include <algorithm>
#include <utility>

namespace tarnwel::pair {

Setup::Setup(Store& store, std::string code, crypto::Random& random)
    : store(store), code(std::move(code)), random(random) {}

Setup::Step Setup::refuse(uint8_t answerState, Code reason) const {
    return {Reply(answerState, reason), true};
}

Setup::Step Setup::Handle(ByteView request) {
    const auto decoded = tlv8::Decode(request);
    if (!decoded) return refuse(state + 2, Code::Generic);
    const auto received = numberOf(*decoded, State);
    if (received == 1 && state == 0) return start(*decoded);
    if (received == 3 && state == 2) return prove(*decoded);
    if (received == 5 && state == 4) return exchange(*decoded);
    const uint8_t last = std::max<uint8_t>(received.value_or(1), 1);
    return refuse(static_cast<uint8_t>(last + 1), Code::Generic);
}

Setup::Step Setup::start(const items& request) {
    const auto method = numberOf(request, Method);
    if (!method || *method > 1) return refuse(2, Code::Generic);
    const Bytes salt = random.Octets(16);
    auto made =
        srp::Server::New("Pair-Setup", salt, srp::Verifier(salt, "Pair-Setup", code), random);
    if (!made) return refuse(2, Code::Generic);
    session = std::move(*made);
    state = 2;
    return {tlv8::Writer()
                .Add(State, state)
                .Add(Salt, session->Salt())
                .Add(PublicKey, session->PublicKey())
                .Octets(),
            false};
}

Setup::Step Setup::prove(const items& request) {
    if (!session->SetClientKey(valueOf(request, PublicKey))) {
        return refuse(4, Code::Authentication);
    }
    const auto proof = session->Verify(valueOf(request, Proof));
    if (!proof) {
        failed = true;
        return refuse(4, Code::Authentication);
    }
    key = secure::Key(session->SessionKey(), "Pair-Setup-Encrypt-Salt", "Pair-Setup-Encrypt-Info");
    state = 4;
    return {tlv8::Writer().Add(State, state).Add(Proof, *proof).Octets(), false};
}

// Both sides show their long-term keys, each signed together with a key that only the two have.
Setup::Step Setup::exchange(const items& request) {
    const auto opened = secure::Open(key, "PS-Msg05", valueOf(request, Encrypted));
    if (!opened) return refuse(6, Code::Authentication);
    const auto inner = tlv8::Decode(*opened);
    if (!inner) return refuse(6, Code::Authentication);

    const std::string controller = textOf(*inner, Identifier);
    const auto controllerKey = keyOf(*inner, PublicKey);
    if (controller.empty() || !controllerKey) return refuse(6, Code::Authentication);
    const auto controllerShare =
        secure::Key(session->SessionKey(), "Pair-Setup-Controller-Sign-Salt",
                    "Pair-Setup-Controller-Sign-Info");
    const Bytes claimed = joined({controllerShare, AsBytes(controller), *controllerKey});
    if (!crypto::VerifyEd25519(*controllerKey, claimed, valueOf(*inner, Signature))) {
        return refuse(6, Code::Authentication);
    }
    const Pairing added{controller, *controllerKey, true};
    if (!store.AddPairing(added)) return refuse(6, Code::MaxPeers);
    paired = added;

    const auto ownShare = secure::Key(session->SessionKey(), "Pair-Setup-Accessory-Sign-Salt",
                                      "Pair-Setup-Accessory-Sign-Info");
    const std::string own = store.AccessoryID();
    const auto ownKey = crypto::Ed25519Public(store.PrivateKey());
    const auto signature =
        crypto::SignEd25519(store.PrivateKey(), joined({ownShare, AsBytes(own), ownKey}));
    const auto answer = tlv8::Writer()
                            .Add(Identifier, AsBytes(own))
                            .Add(PublicKey, ownKey)
                            .Add(Signature, signature)
                            .Octets();
    state = 6;
    return {tlv8::Writer()
                .Add(State, state)
                .Add(Encrypted, secure::Seal(key, "PS-Msg06", answer))
                .Octets(),
            true};
}

}  // namespace tarnwel::pair
