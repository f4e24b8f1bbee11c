#pragma once

#include <initializer_list>
#include <string_view>

#include "matter/cert/cert.h"
#include "matter/sigma/message.h"
#include "matter/sigma/sigma.h"
#include "platform/crypto/hash.h"

// Inside this package only.

namespace tarnwel::sigma {

// The differences between the two sealed identities.
struct direction {
    std::string_view Name;
    std::string_view Nonce;
    bool NamesResumption;  // contains the ID for resuming the session
};
inline constexpr direction FromResponder{"Sigma2", "NCASE_Sigma2N", true};
inline constexpr direction FromInitiator{"Sigma3", "NCASE_Sigma3N", false};

// One handshake with certificates, for either side. Each side makes a temporary key, both derive
// the same secret from the two keys, and each signs both keys to prove its identity.
class keyAgreement {
public:
    explicit keyAgreement(crypto::Random& random);
    ~keyAgreement();

    const crypto::PointOctets& OwnKey() const { return own.Public(); }
    Result<void> Agree(const crypto::PointOctets& peerKey);

    // Call it with every message, sent or received, in order: the session keys depend on them.
    void AddToTranscript(ByteView message) { transcript.Add(message); }

    using Salt = std::initializer_list<ByteView>;

    // Seals our identity on the fabric for the peer: TBEData2 from a responder, TBEData3 from an
    // initiator.
    Result<Bytes> SealIdentity(const Fabric& fabric, const direction& to,
                               const std::optional<ResumptionID>& resume, Salt extra = {}) const;

    struct Peer {
        cert::Cert NOC;
        std::optional<ResumptionID> Resume;
    };
    // Opens the peer's identity. Checks that the peer belongs to the fabric and, if `wanted` is
    // given, that it is this node.
    Result<Peer> OpenIdentity(const Fabric& fabric, const direction& from, ByteView sealed,
                              std::optional<WallTime> now, std::optional<uint64_t> wanted,
                              Salt extra = {}) const;

    // Gives the session its keys and its resumption record. The secret is wiped.
    void Complete(sigma::Session& session, const ResumptionID& resume);

private:
    Bytes salt(const Fabric& fabric, Salt extra) const;
    // S2K for the responder's identity, S3K for the initiator's.
    Bytes sealingKey(const Fabric& fabric, const direction& way, Salt extra) const;

    const crypto::P256Key own;
    crypto::PointOctets peer{};
    crypto::Scalar secret{};
    crypto::Sha256Stream transcript;
};

// Proves that a side remembers the earlier session.
struct resumeProof {
    std::string_view Name;
    std::string_view Nonce;

    mac Make(const Resumption& record, const nonce& initiatorRandom, const ResumptionID& id) const;
};
// The initiator's proof covers the shared ID, the responder's covers the next one.
inline constexpr resumeProof OfInitiator{"Sigma1_Resume", "NCASE_SigmaS1"};
inline constexpr resumeProof OfResponder{"Sigma2_Resume", "NCASE_SigmaS2"};

// `record` is the shared one, with the ID that the initiator sent.
message::SessionKeys resumedKeys(const Resumption& record, const nonce& initiatorRandom);

}  // namespace tarnwel::sigma
