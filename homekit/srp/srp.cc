/*
 * Computes the accessory's half of the exchange with big-number arithmetic modulo one fixed prime.
 * New derives the public key from the stored verifier and the private key. SetClientKey then turns
 * the client's public key into the session key and the proof to expect, and Verify compares that
 * proof and answers with one of its own. The order matters: without an accepted client key there
 * is no proof to match, and Verify refuses everything.
 */
#include "homekit/srp/srp.h"

#include <algorithm>
#include <initializer_list>
#include <utility>

#include "base/text.h"
#include "platform/crypto/bignum.h"
#include "platform/crypto/hash.h"
#include "platform/crypto/secret.h"

namespace tarnwel::srp {

namespace {

constexpr size_t width = 384;  // octets of a number of the group

constexpr std::string_view primeDigits =
    "FFFFFFFFFFFFFFFFC90FDAA22168C234C4C6628B80DC1CD129024E088A67CC74"
    "020BBEA63B139B22514A08798E3404DDEF9519B3CD3A431B302B0A6DF25F1437"
    "4FE1356D6D51C245E485B576625E7EC6F44C42E9A637ED6B0BFF5CB6F406B7ED"
    "EE386BFB5A899FA5AE9F24117C4B1FE649286651ECE45B3DC2007CB8A163BF05"
    "98DA48361C55D39A69163FA8FD24CF5F83655D23DCA3AD961C62F356208552BB"
    "9ED529077096966D670C354E4ABC9804F1746C08CA18217C32905E462E36CE3B"
    "E39E772C180E86039B2783A2EC07A28FB5C55DF06F4C52C9DE2BCBF695581718"
    "3995497CEA956AE515D2261898FA051015728E5A8AAAC42DAD33170D04507A33"
    "A85521ABDF1CBA64ECFB850458DBEF0A8AEA71575D060C7DB3970F85A6E1E4C7"
    "ABF5AE8CDB0933D71E8C94E04A25619DCEE3D2261AD2EE6BF12FFA06D98A0864"
    "D87602733EC86A64521F2B18177B200CBBE117577A615D6C770988C0BAD946E2"
    "08E24FA074E5AB3143DB5BFCE0FD108E4B82D120A93AD2CAFFFFFFFFFFFFFFFF";

const Bytes& prime() {
    static const Bytes octets = ParseHex(primeDigits).value();
    return octets;
}

const Bytes generator = {5};

// Puts zeros in front up to 384 octets. The number must not be longer than that, since the
// unsigned subtraction would wrap round; SetClientKey therefore checks the length first.
Bytes pad(ByteView number) {
    Bytes padded(width - number.size());
    Append(padded, number);
    return padded;
}

Bytes hash(std::initializer_list<ByteView> parts) {
    const auto sum = crypto::Sha512(parts);
    return {sum.begin(), sum.end()};
}

bool isZero(ByteView number) {
    return std::all_of(number.begin(), number.end(), [](uint8_t octet) { return octet == 0; });
}

}  // namespace

// x = H(salt | H(user ":" password)), and the verifier is 5^x modulo the prime. Both hashes would
// do for testing guesses at the password, so they are wiped on return.
Bytes Verifier(ByteView salt, std::string_view user, std::string_view password) {
    auto inner = hash({AsBytes(user), AsBytes(":"), AsBytes(password)});
    auto x = hash({salt, inner});
    const crypto::Wiper wipeInner(inner);
    const crypto::Wiper wipeX(x);
    return crypto::ModPower(generator, x, prime());
}

Result<Server> Server::New(std::string user, Bytes salt, Bytes verifier, Bytes privateKey) {
    if (verifier.size() > width || privateKey.size() > width) return ErrKeyTooLong;
    const Bytes& n = prime();
    const Bytes k = hash({n, pad(generator)});
    Server server;
    // B = k·v + 5^b, where k hashes the prime and the padded generator. The client knows k and v
    // and can take the first term off again.
    server.publicKey = crypto::ModAdd(crypto::ModMultiply(k, verifier, n),
                                      crypto::ModPower(generator, privateKey, n), n);
    server.user = std::move(user);
    server.salt = std::move(salt);
    server.verifier = std::move(verifier);
    server.privateKey = std::move(privateKey);
    return server;
}

Server::~Server() {
    crypto::Wipe(privateKey);
    crypto::Wipe(sessionKey);
}

Result<void> Server::SetClientKey(ByteView key) {
    const Bytes& n = prime();
    // Multiplying by 1 reduces the key modulo the prime, so the prime itself counts as zero too.
    // With such a key the secret would be zero whatever the password. A refused key changes no
    // state.
    if (key.empty() || key.size() > width || isZero(crypto::ModMultiply(key, Bytes{1}, n))) {
        return ErrBadPublicKey;
    }
    const Bytes u = hash({pad(key), publicKey});
    // S = (A · v^u)^b. The client gets the same number from its own secret and the password.
    auto secret = crypto::ModPower(crypto::ModMultiply(key, crypto::ModPower(verifier, u, n), n),
                                   privateKey, n);
    const crypto::Wiper wipeSecret(secret);
    crypto::Wipe(sessionKey);
    sessionKey = hash({secret});
    clientKey = Copy(key);

    Bytes group = hash({n});
    const Bytes generatorSum = hash({generator});  // of a single octet, not padded
    for (size_t i = 0; i < group.size(); i++) group[i] ^= generatorSum[i];
    // M = H(H(N) xor H(g) | H(user) | salt | A | B | K). The client hashes the same parts in the
    // same order, so any change here breaks pairing.
    clientProof = hash({group, hash({AsBytes(user)}), salt, clientKey, publicKey, sessionKey});
    return {};
}

Result<Bytes> Server::Verify(ByteView proof) const {
    // The first check matters before SetClientKey: an empty proof would otherwise equal the empty
    // expected one.
    if (clientProof.empty() || !crypto::SameSecret(proof, clientProof)) return ErrWrongProof;
    return hash({clientKey, proof, sessionKey});
}

}  // namespace tarnwel::srp
