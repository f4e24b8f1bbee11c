/*
 * Runs one side of a key exchange in which both sides prove knowledge of values derived from a
 * passcode, without sending them. A Session goes strictly through Share, Finish, Confirm and Key,
 * and `reached` refuses any other order. The transcript collects the context, the constants, both
 * shares and the shared points, and its digest yields both the confirmation MACs and the key. The
 * prover holds w0 and w1, while the verifier holds w0 and the point L made from w1. ComputeW0W1
 * and NewVerifier prepare these from the passcode.
 */
#include "matter/spake2p/spake2p.h"

#include <algorithm>

#include "base/text.h"
#include "platform/crypto/secret.h"

namespace tarnwel::spake2p {

namespace {

// The constants M and N of RFC 9383 for P-256. Nobody knows their logarithms. Each side masks its
// share with its own constant, multiplied by w0.
const crypto::Point& proverMask() {
    static const crypto::Point m = *crypto::Point::Parse(
        Bytes{0x02, 0x88, 0x6e, 0x2f, 0x97, 0xac, 0xe4, 0x6e, 0x55, 0xba, 0x9d,
              0xd7, 0x24, 0x25, 0x79, 0xf2, 0x99, 0x3b, 0x64, 0xe1, 0x6e, 0xf3,
              0xdc, 0xab, 0x95, 0xaf, 0xd4, 0x97, 0x33, 0x3d, 0x8f, 0xa1, 0x2f});
    return m;
}

const crypto::Point& verifierMask() {
    static const crypto::Point n = *crypto::Point::Parse(
        Bytes{0x03, 0xd8, 0xbb, 0xd6, 0xc6, 0x39, 0xc6, 0x29, 0x37, 0xb0, 0x4d,
              0x99, 0x7f, 0x38, 0xc3, 0x77, 0x07, 0x19, 0xc6, 0x29, 0xd7, 0x01,
              0x4d, 0x49, 0xa2, 0x4b, 0x4f, 0x98, 0xba, 0xa1, 0x29, 0x2b, 0x49});
    return n;
}

// Only a broken or scripted random source gives that many invalid ones in a row.
Result<crypto::Scalar> randomScalar(crypto::Random& random) {
    crypto::Scalar scalar;
    for (int draw = 0; draw < 64; draw++) {
        random.Fill(scalar);
        // An out-of-range draw is thrown away and not reduced, which keeps the result evenly
        // distributed. The limit makes sure that the loop ends.
        if (crypto::IsScalar(scalar)) return scalar;
    }
    return Error("spake2p: random source keeps giving out-of-range scalars");
}

Result<crypto::Point> parsePoint(ByteView octets) {
    // Point::Parse takes compressed points as well, as the constants above show. Finish copies a
    // peer's share into an array of fixed size and relies on this length check.
    if (octets.size() != 65 || octets[0] != 4) {
        return Error("spake2p: point must be 65 bytes, uncompressed");
    }
    return crypto::Point::Parse(octets);
}

// Gives the verifier's point L.
Result<crypto::Point> checkVerifier(const Verifier& verifier) {
    if (!crypto::IsScalar(verifier.W0)) return Error("spake2p: verifier w0 out of range");
    return parsePoint(verifier.L);
}

}  // namespace

// Both sides must absorb the same items in the same order, or their digests differ. An empty name
// still adds its length, eight zero octets.
Session::Session(role own, ByteView context, const crypto::Scalar& w0) : own(own), w0(w0) {
    absorb(context);
    absorb({});  // the names of both sides
    absorb({});
    absorb(proverMask().Octets());
    absorb(verifierMask().Octets());
}

Session::~Session() {
    crypto::Wipe(w0);
    crypto::Wipe(w1);
    crypto::Wipe(ephemeral);
    crypto::Wipe(key);
}

Result<Session> Session::NewProver(ByteView context, const Secrets& secrets) {
    if (!crypto::IsScalar(secrets.W0) || !crypto::IsScalar(secrets.W1)) {
        return Error("spake2p: w0 or w1 out of range");
    }
    Session session(role::Prover, context, secrets.W0);
    session.w1 = secrets.W1;
    return session;
}

Result<Session> Session::NewVerifier(ByteView context, const Verifier& verifier) {
    TRY(const auto l, checkVerifier(verifier));
    Session session(role::Verifier, context, verifier.W0);
    session.l = l;
    return session;
}

Result<crypto::PointOctets> Session::Share(crypto::Random& random) {
    // A session draws its ephemeral scalar and sends a share only once.
    if (reached != state::New) return ErrOrder;
    TRY(ephemeral, randomScalar(random));
    const auto& mask = own == role::Prover ? proverMask() : verifierMask();
    // With ephemeral x the share is x*G + w0*M for the prover, and with y it is y*G + w0*N for the
    // verifier.
    share = crypto::Point::Base().Times(ephemeral).Plus(mask.Times(w0)).Octets();
    reached = state::Shared;
    return share;
}

Result<Mac> Session::Finish(ByteView peerShare) {
    if (reached != state::Shared) return ErrOrder;
    TRY(const auto peer, unmask(peerShare));
    const auto z = peer.Times(ephemeral);
    // Both sides reach the same points by different ways. With x = 2, y = 3 and w1 = 5, z is 6*G
    // for both, and v is 5*(3*G) for the prover and 3*(5*G) for the verifier, so 15*G.
    const auto v = own == role::Prover ? peer.Times(w1) : l->Times(ephemeral);
    // The checks up to here come before the first absorb, so a failed call leaves the transcript
    // and the state as they were.
    if (z.IsInfinity() || v.IsInfinity()) return Error("spake2p: shared point is the identity");

    crypto::PointOctets other;
    std::ranges::copy(peerShare, other.begin());
    // The prover's share goes first on both sides, whoever is running this.
    const auto& proverShare = own == role::Prover ? share : other;
    const auto& verifierShare = own == role::Prover ? other : share;
    absorb(proverShare);
    absorb(verifierShare);
    // The loop variable is a copy, and the wiper clears it at the end of each round.
    for (auto secret : {z.Octets(), v.Octets()}) {
        const crypto::Wiper wiper(secret);
        absorb(secret);
    }
    absorb(w0);
    deriveKeys(proverShare, verifierShare);
    // Neither is needed after the keys are derived, so they do not wait for the destructor.
    crypto::Wipe(ephemeral);
    crypto::Wipe(w1);
    reached = state::Finished;
    return own == role::Prover ? proverMac : verifierMac;
}

Result<void> Session::Confirm(ByteView peerMac) {
    if (reached != state::Finished) return ErrOrder;
    // Each side expects the MAC of the other role, so its own MAC sent back to it does not pass.
    const Mac& expected = own == role::Prover ? verifierMac : proverMac;
    if (!crypto::SameSecret(expected, peerMac)) return ErrConfirmation;
    reached = state::Confirmed;
    return {};
}

Result<spake2p::Key> Session::Key() const {
    // The key stays locked until the peer has proved that it derived the same one.
    if (reached != state::Confirmed) return ErrOrder;
    return key;
}

void Session::absorb(ByteView item) {
    Bytes length;
    // The length in front, as eight little-endian octets, keeps items apart: "ab" then "c" would
    // otherwise give the same transcript as "a" then "bc".
    AppendLittle<uint64_t>(length, item.size());
    transcript.Add(length);
    transcript.Add(item);
}

Result<crypto::Point> Session::unmask(ByteView peerShare) const {
    TRY(const auto masked, parsePoint(peerShare));
    // The peer's constant, the opposite choice to the one in Share. If the peer used another w0,
    // the result is merely a different point, and the mismatch shows only in Confirm.
    const auto& mask = own == role::Prover ? verifierMask() : proverMask();
    const auto peer = masked.Minus(mask.Times(w0));
    if (peer.IsInfinity()) return Error("spake2p: peer share is degenerate");
    return peer;
}

// The first half of the digest is for confirmation, the second half is the shared key. Each side
// proves that it knows the first half with a MAC over the other's share.
void Session::deriveKeys(const crypto::PointOctets& proverShare,
                         const crypto::PointOctets& verifierShare) {
    auto digest = transcript.Sum();
    const crypto::Wiper wipeDigest(digest);
    const ByteView halves(digest);
    // 32 octets for two MAC keys: the first 16 are the prover's, the last 16 the verifier's.
    auto macKeys = crypto::HkdfSha256(halves.first(16), {}, AsBytes("ConfirmationKeys"), 32);
    const crypto::Wiper wipeMacKeys(macKeys);
    proverMac = crypto::HmacSha256(ByteView(macKeys).first(16), {verifierShare});
    verifierMac = crypto::HmacSha256(ByteView(macKeys).last(16), {proverShare});
    std::copy_n(halves.begin() + 16, key.size(), key.begin());
}

Secrets::~Secrets() {
    crypto::Wipe(W0);
    crypto::Wipe(W1);
}

Result<Secrets> ComputeW0W1(uint32_t passcode, ByteView salt, uint32_t iterations) {
    if (salt.size() < MinSalt || salt.size() > MaxSalt) {
        return Errorf("spake2p: salt is {} bytes, want {} to {}", salt.size(), MinSalt, MaxSalt);
    }
    if (iterations < MinIterations || iterations > MaxIterations) {
        return Errorf("spake2p: {} PBKDF2 iterations, want {} to {}", iterations, MinIterations,
                      MaxIterations);
    }
    // Uses many more octets than a scalar has, so that the remainder is evenly distributed.
    constexpr size_t wide = 40;
    Bytes password;
    // Four octets, little-endian: passcode 258 becomes 02 01 00 00.
    AppendLittle(password, passcode);
    // 80 octets in all: the first 40 are reduced to w0, the last 40 to w1.
    Bytes octets = crypto::Pbkdf2Sha256(password, salt, iterations, 2 * wide);
    const crypto::Wiper wiper(octets), wipePassword(password);
    return Secrets{crypto::ReduceScalar(ByteView(octets).first(wide)),
                   crypto::ReduceScalar(ByteView(octets).last(wide))};
}

Result<Verifier> NewVerifier(uint32_t passcode, ByteView salt, uint32_t iterations) {
    TRY(const auto secrets, ComputeW0W1(passcode, salt, iterations));
    // Keeps w1 only as the point w1*G, so a stored verifier does not contain what a prover needs.
    return Verifier{secrets.W0, crypto::Point::Base().Times(secrets.W1).Octets()};
}

Bytes Verifier::MarshalBinary() const {
    Bytes octets = Copy(W0);
    Append(octets, L);
    return octets;
}

Result<Verifier> Verifier::UnmarshalBinary(ByteView octets) {
    Verifier verifier;
    // 32 octets of w0 and 65 of L, 97 together, in the order that MarshalBinary writes.
    constexpr size_t length = sizeof verifier.W0 + sizeof verifier.L;
    if (octets.size() != length) {
        return Errorf("spake2p: verifier is {} bytes, want {}", octets.size(), length);
    }
    std::copy_n(octets.begin(), verifier.W0.size(), verifier.W0.begin());
    std::copy_n(octets.begin() + verifier.W0.size(), verifier.L.size(), verifier.L.begin());
    // The length says nothing about the contents, so a bad scalar or point is refused here, on
    // loading.
    TRY(checkVerifier(verifier));
    return verifier;
}

}  // namespace tarnwel::spake2p
