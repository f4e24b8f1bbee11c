/*
 * Runs the accessory's side of pairing: setup with a code, verification of a stored controller,
 * and an administrator's requests to add, remove and list pairings. Setup and Verify are state
 * machines that take one message per call to Handle; state holds the number of the last good
 * answer and decides which message may come next. Values that later messages need, such as the
 * session and the sealing key, are set before state moves on, so the later methods use them
 * unchecked. A refusal is an ordinary answer with an error code and ends the exchange.
 */
#include "homekit/pair/pairing.h"

#include <algorithm>
#include <utility>

#include "base/text.h"
#include "platform/crypto/secret.h"

namespace tarnwel::pair {
namespace {

std::optional<crypto::Key25519> keyOf(const tlv8::Items& message) {
    const auto value = message.GetOrEmpty(PublicKey);
    crypto::Key25519 key;
    if (value.size() != key.size()) return {};
    std::copy(value.begin(), value.end(), key.begin());
    return key;
}

std::string identifierOf(const tlv8::Items& message) {
    return std::string(AsText(message.GetOrEmpty(Identifier)));
}

// Whether a controller may be stored under this id.
bool isValidID(std::string_view id) {
    // The limit counts octets, not characters: 100 characters of three octets each are 300 and too
    // long.
    constexpr size_t maxLength = 256;
    return !id.empty() && id.size() <= maxLength && IsUtf8(id);
}

// Decrypts the items inside the message.
Result<tlv8::Items> openInner(const tlv8::Items& message, const secure::SessionKey& key,
                              std::string_view label) {
    // A wrong key or label ends here with an error, and so does content that opens but isn't a
    // list of items. The callers answer both alike.
    TRY(const auto opened, secure::Open(key, label, message.GetOrEmpty(Encrypted)));
    return tlv8::Decode(opened);
}

Bytes replyOutOfOrder(const tlv8::Items& message) {
    // State 255 gives 256, which the cast turns into 0.
    return Reply(static_cast<uint8_t>(std::max(message.Byte(State), 1) + 1), Code::Generic);
}

// Nothing marks where a part ends, so signer and verifier must join the same parts in the same
// order.
Bytes joined(std::initializer_list<ByteView> parts) {
    Bytes all;
    for (const auto part : parts) Append(all, part);
    return all;
}

constexpr int addMethod = 3;
constexpr int removeMethod = 4;
constexpr int listMethod = 5;

// These requests are a single message with state 1, so each answer has state 2.
Administered deny(Code code) { return {Reply(2, code), {}}; }

Bytes done() { return tlv8::Encode({tlv8::Byte(State, 2)}); }

Administered add(Store& store, const tlv8::Items& request) {
    const std::string id = identifierOf(request);
    const auto key = keyOf(request);
    const int rights = request.Byte(Rights);
    // Negative rights mean that the item is missing or unusable.
    if (!isValidID(id) || !key || rights < 0) return deny(Code::Generic);
    const auto known = store.Pairing(id);
    // A known name keeps its key. Adding it again can change only its rights; otherwise a request
    // could put another key under an existing name.
    if (known && known->PublicKey != *key) return deny(Code::Generic);
    // Only 1 makes an administrator; other rights, such as 2, store an ordinary controller.
    if (const auto stored = store.AddPairing({id, *key, rights == 1}); !stored) {
        return {Reply(2, Code::MaxPeers), {}, stored.error()};
    }
    return {done(), {}};
}

// Without an administrator nobody could change anything again. So all pairings go with the last
// administrator.
Administered remove(Store& store, const tlv8::Items& request, const auto& cutOff) {
    const std::string id = identifierOf(request);
    auto others = store.Pairings();
    std::erase_if(others, [&](const Pairing& one) { return one.ID == id; });
    std::vector<std::string> removed;
    // With a as the only administrator beside b, removing a leaves b alone, so b is listed as well
    // and the result is b, a. If an administrator remains, only the requested name is listed, even
    // when it isn't stored.
    if (std::none_of(others.begin(), others.end(), [](const Pairing& one) { return one.Admin; })) {
        for (const auto& one : others) removed.push_back(one.ID);
    }
    removed.push_back(id);

    // The callback gets the names before the store is changed. They are also returned when saving
    // fails, since the callback has already acted on them.
    cutOff(removed);
    const auto saved = store.RemovePairings(removed);
    if (!saved) return {Reply(2, Code::Generic), std::move(removed), saved.error()};
    return {done(), std::move(removed)};
}

Administered list(const Store& store) {
    tlv8::Items answer = {tlv8::Byte(State, 2)};
    for (const auto& pairing : store.Pairings()) {
        // The state is the first item, so a size above 1 means that a pairing came before. The
        // separator thus stands only between pairings.
        if (answer.size() > 1) answer.push_back({Separator, {}});
        answer.push_back({Identifier, AsBytes(pairing.ID)});
        answer.push_back({PublicKey, pairing.PublicKey});
        answer.push_back(tlv8::Byte(Rights, pairing.Admin ? 1 : 0));
    }
    return {tlv8::Encode(answer), {}};
}

constexpr const char* user = "Pair-Setup";
constexpr size_t saltLength = 16;

Step refuse(uint8_t state, Code code) { return {Reply(state, code), true}; }

}  // namespace

Bytes Reply(uint8_t state, Code code) {
    return tlv8::Encode(
        {tlv8::Byte(State, state), tlv8::Byte(Failure, static_cast<uint8_t>(code))});
}

Administered Pairings(Store& store, const std::optional<Pairing>& caller, ByteView request,
                      const std::function<void(const std::vector<std::string>& ids)>& cutOff) {
    const auto decoded = tlv8::Decode(request);
    if (!decoded || decoded->Byte(State) != 1) return deny(Code::Generic);
    // The rights are checked before the method, so a caller who is no administrator gets the same
    // error for any method.
    if (!caller || !caller->Admin) return deny(Code::Authentication);
    switch (decoded->Byte(Method)) {
        case addMethod: return add(store, *decoded);
        case removeMethod: return remove(store, *decoded, cutOff);
        case listMethod: return list(store);
        default: return deny(Code::Generic);
    }
}

// Looks at the method alone; neither the state nor the caller's rights are checked here. Octets
// that can't be decoded are no listing.
bool IsListing(ByteView request) {
    const auto decoded = tlv8::Decode(request);
    return decoded && decoded->Byte(Method) == listMethod;
}

Setup::Setup(Store& store, std::string code, crypto::Random& random)
    : store(store), code(std::move(code)), random(random) {}

Step Setup::Handle(ByteView request) {
    const auto decoded = tlv8::Decode(request);
    // Without a readable state the answer takes the number that would be next: 2 at the beginning,
    // 4 after the first answer.
    if (!decoded) return refuse(state + 2, Code::Generic);
    const int received = decoded->Byte(State);
    // Each message is accepted only right after the answer before it. This keeps prove and
    // exchange from running without a session or key.
    if (received == 1 && state == 0) return start(*decoded);
    if (received == 3 && state == 2) return prove(*decoded);
    if (received == 5 && state == 4) return exchange(*decoded);
    return {replyOutOfOrder(*decoded), true};
}

Step Setup::start(const tlv8::Items& request) {
    const int method = request.Byte(Method);
    if (method != 0 && method != 1) return refuse(2, Code::Generic);
    const Bytes salt = random.Octets(saltLength);
    // The verifier is computed from the code with a new salt each time, and the last argument is
    // the server's random secret.
    auto made = srp::Server::New(user, salt, srp::Verifier(salt, user, code), random.Octets(32));
    if (!made) return refuse(2, Code::Generic);
    session = std::move(*made);
    state = 2;
    return {tlv8::Encode(
        {tlv8::Byte(State, state), {Salt, session->Salt()}, {PublicKey, session->PublicKey()}})};
}

Step Setup::prove(const tlv8::Items& request) {
    // The client's key must be set before its proof can be verified. A key that is refused, such
    // as zero, doesn't count as a failed attempt.
    if (!session->SetClientKey(request.GetOrEmpty(PublicKey))) {
        return refuse(4, Code::Authentication);
    }
    const auto proof = session->Verify(request.GetOrEmpty(Proof));
    if (!proof) {
        // Set only for a wrong proof, which is what a wrong code leads to.
        failed = true;
        return refuse(4, Code::Authentication);
    }
    // This key opens the fifth message and seals the sixth.
    key = secure::Key(session->SessionKey(), "Pair-Setup-Encrypt-Salt", "Pair-Setup-Encrypt-Info");
    state = 4;
    return {tlv8::Encode({tlv8::Byte(State, state), {Proof, *proof}})};
}

// Both sides send their long-term public keys, signed together with a key from the SRP secret.
Step Setup::exchange(const tlv8::Items& request) {
    const auto inner = openInner(request, key, "PS-Msg05");
    if (!inner) return refuse(6, Code::Authentication);

    const std::string controller = identifierOf(*inner);
    const auto controllerKey = keyOf(*inner);
    if (!isValidID(controller) || !controllerKey) return refuse(6, Code::Authentication);
    const auto controllerShare =
        secure::Key(session->SessionKey(), "Pair-Setup-Controller-Sign-Salt",
                    "Pair-Setup-Controller-Sign-Info");
    const Bytes claimed = joined({controllerShare, AsBytes(controller), *controllerKey});
    // The signature is checked with the key that the message itself brings, which proves that the
    // sender holds the private half. The share from the SRP secret ties it to this session, so a
    // signature from another one doesn't fit.
    if (!crypto::VerifyEd25519(*controllerKey, claimed, inner->GetOrEmpty(Signature))) {
        return refuse(6, Code::Authentication);
    }
    // A controller that knows the code becomes an administrator.
    const Pairing added{controller, *controllerKey, true};
    if (const auto stored = store.AddPairing(added); !stored) {
        return {Reply(6, Code::MaxPeers), true, {}, stored.error()};
    }
    // Set only after the store has accepted the pairing, so a full store never looks like a
    // finished setup.
    paired = added;
    return introduce();
}

Step Setup::introduce() {
    // The names differ from those of the controller's share, so neither side's signature can stand
    // in for the other's.
    const auto ownShare = secure::Key(session->SessionKey(), "Pair-Setup-Accessory-Sign-Salt",
                                      "Pair-Setup-Accessory-Sign-Info");
    const std::string own = store.AccessoryID();
    const auto ownKey = crypto::Ed25519Public(store.PrivateKey());
    const auto signature =
        crypto::SignEd25519(store.PrivateKey(), joined({ownShare, AsBytes(own), ownKey}));
    const auto answer =
        tlv8::Encode({{Identifier, AsBytes(own)}, {PublicKey, ownKey}, {Signature, signature}});
    state = 6;
    // The key is that of the fifth message; the label tells the two apart.
    return {tlv8::Encode(
                {tlv8::Byte(State, state), {Encrypted, secure::Seal(key, "PS-Msg06", answer)}}),
            true};
}

// The names are from the controller's view: we read what it writes.
Directions SessionKeys(ByteView shared) {
    // Both directions come from the same secret and salt, and only the last name makes the keys
    // differ. Swapping the two would leave each side unable to read the other.
    return {secure::Key(shared, "Control-Salt", "Control-Write-Encryption-Key"),
            secure::Key(shared, "Control-Salt", "Control-Read-Encryption-Key")};
}

Verify::Verify(Store& store, crypto::Random& random) : store(store), random(random) {}

Step Verify::Handle(ByteView request) {
    const auto decoded = tlv8::Decode(request);
    if (!decoded) return refuse(2, Code::Generic);
    const int received = decoded->Byte(State);
    if (received == 1) return start(*decoded);  // starts again, even in the middle of an exchange
    if (received == 3 && state == 2) return finish(*decoded);
    return {replyOutOfOrder(*decoded), true};
}

Step Verify::start(const tlv8::Items& request) {
    const auto theirs = keyOf(request);
    if (!theirs) return refuse(2, Code::Authentication);
    crypto::Key25519 secret;
    const crypto::Wiper wiper(secret);
    random.Fill(secret);
    // Fails for a public key such as zero. The members are assigned only after this, so a refused
    // first message leaves an exchange already under way as it was.
    const auto agreed = crypto::X25519(secret, *theirs);
    if (!agreed) return refuse(2, Code::Authentication);
    ownKey = crypto::X25519Public(secret);
    controllerKey = *theirs;
    shared = *agreed;
    key = secure::Key(shared, "Pair-Verify-Encrypt-Salt", "Pair-Verify-Encrypt-Info");

    const std::string own = store.AccessoryID();
    // Our key stands first here and the controller's first in its own signature, so the two sides
    // sign different octets.
    const auto signature =
        crypto::SignEd25519(store.PrivateKey(), joined({ownKey, AsBytes(own), controllerKey}));
    const auto sealed = tlv8::Encode({{Identifier, AsBytes(own)}, {Signature, signature}});
    state = 2;
    return {tlv8::Encode({tlv8::Byte(State, state),
                          {PublicKey, ownKey},
                          {Encrypted, secure::Seal(key, "PV-Msg02", sealed)}})};
}

Step Verify::finish(const tlv8::Items& request) {
    const auto inner = openInner(request, key, "PV-Msg03");
    if (!inner) return refuse(4, Code::Authentication);
    const std::string id = identifierOf(*inner);
    // Looked up now and not at the first message, so a pairing removed in between no longer
    // counts.
    auto controller = store.Pairing(id);
    if (!controller) return refuse(4, Code::Authentication);
    // The key comes from the store, not from the message. An unknown name and a wrong signature
    // get the same answer.
    if (!crypto::VerifyEd25519(controller->PublicKey, joined({controllerKey, AsBytes(id), ownKey}),
                               inner->GetOrEmpty(Signature))) {
        return refuse(4, Code::Authentication);
    }
    // Moving on from 2 means that a repeated third message is out of order, and new keys need a
    // new first message.
    state = 4;
    return {tlv8::Encode({tlv8::Byte(State, state)}), true,
            Keys{SessionKeys(shared), std::move(*controller), shared}};
}

}  // namespace tarnwel::pair
