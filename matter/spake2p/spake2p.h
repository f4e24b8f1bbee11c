#pragma once

#include <array>
#include <optional>

#include "base/bytes.h"
#include "base/result.h"
#include "platform/crypto/hash.h"
#include "platform/crypto/p256.h"

// SPAKE2+ (RFC 9383) over P-256 with Matter's key schedule. Two sides prove to each other that they
// know the same passcode, and agree on a key. Neither a listener nor somebody with a wrong guess
// learns anything that helps to try out passcodes later. The prover knows the passcode; the
// verifier only has values that were computed from it.
namespace tarnwel::spake2p {

inline constexpr ErrorKind ErrConfirmation{"spake2p: key confirmation failed"};
inline constexpr ErrorKind ErrOrder{"spake2p: call out of order"};

inline constexpr size_t MinSalt = 16;
inline constexpr size_t MaxSalt = 32;
inline constexpr uint32_t MinIterations = 1000;
inline constexpr uint32_t MaxIterations = 100000;

using Key = std::array<uint8_t, 16>;
using Mac = crypto::Sha256Sum;

// The prover's form of the passcode. It is wiped when destroyed.
struct Secrets {
    crypto::Scalar W0;
    crypto::Scalar W1;

    ~Secrets();
};
Result<Secrets> ComputeW0W1(uint32_t passcode, ByteView salt, uint32_t iterations);

// Stored on a device in place of the passcode.
struct Verifier {
    crypto::Scalar W0;
    crypto::PointOctets L;

    Bytes MarshalBinary() const;  // W0 and L, 97 octets
    static Result<Verifier> UnmarshalBinary(ByteView octets);
};
Result<Verifier> NewVerifier(uint32_t passcode, ByteView salt, uint32_t iterations);

// One exchange, for either side: call Share, Finish, Confirm, then Key. `context` is the hash of
// both sides' earlier messages. Drop the exchange after a failure.
class Session {
public:
    static Result<Session> NewProver(ByteView context, const Secrets& secrets);
    static Result<Session> NewVerifier(ByteView context, const Verifier& verifier);
    Session(Session&&) noexcept = default;
    Session& operator=(Session&&) = delete;
    ~Session();

    Result<crypto::PointOctets> Share(crypto::Random& random);  // send it to the peer
    Result<Mac> Finish(ByteView peerShare);  // our confirmation; send it to the peer
    Result<void> Confirm(ByteView peerMac);
    Result<spake2p::Key> Key() const;  // the caller must wipe it

private:
    enum class role : uint8_t { Prover, Verifier };
    enum class state : uint8_t { New, Shared, Finished, Confirmed };

    Session(role own, ByteView context, const crypto::Scalar& w0);
    void absorb(ByteView item);
    Result<crypto::Point> unmask(ByteView peerShare) const;
    void deriveKeys(const crypto::PointOctets& proverShare,
                    const crypto::PointOctets& verifierShare);

    role own;
    state reached = state::New;
    crypto::Sha256Stream transcript;
    crypto::Scalar w0;
    crypto::Scalar w1{};             // the prover's
    std::optional<crypto::Point> l;  // the verifier's
    crypto::Scalar ephemeral{};
    crypto::PointOctets share{};
    spake2p::Key key{};
    Mac proverMac{};
    Mac verifierMac{};
};

}  // namespace tarnwel::spake2p
