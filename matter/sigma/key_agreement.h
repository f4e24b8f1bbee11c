#pragma once

#include <initializer_list>
#include <string_view>

#include "matter/cert/cert.h"
#include "matter/sigma/message.h"
#include "matter/sigma/sigma.h"
#include "platform/crypto/hash.h"

// Inside this package only.

namespace tarnwel::sigma {

// What sets the two sealed identities apart.
struct direction {
    std::string_view Name;
    std::string_view Nonce;
    bool NamesResumption;  // tells the ID with which the session can be resumed
};
inline constexpr direction FromResponder{"Sigma2", "NCASE_Sigma2N", true};
inline constexpr direction FromInitiator{"Sigma3", "NCASE_Sigma3N", false};

// One handshake with certificates, seen from either side: each makes a key for this time only, both
// get the same secret out of them, and each proves who it is by signing the two keys.
class keyAgreement {
public:
    explicit keyAgreement(crypto::Random& random);
    ~keyAgreement();

    const crypto::PointOctets& OwnKey() const { return own.Public(); }
    Result<void> Agree(const crypto::PointOctets& peerKey);

    // To be called with every message, sent or received, in their order: the keys depend on them.
    void AddToTranscript(ByteView message) { transcript.Add(message); }

    using Salt = std::initializer_list<ByteView>;

    // Our identity on the fabric, sealed for the peer: TBEData2 of a responder, TBEData3 of an
    // initiator.
    Result<Bytes> SealIdentity(const Fabric& fabric, const direction& to,
                               const std::optional<ResumptionID>& resume, Salt extra = {}) const;

    struct Peer {
        cert::Cert NOC;
        std::optional<ResumptionID> Resume;
    };
    // The peer's identity, once it has proved that it belongs to the fabric and, if one is wanted,
    // that it is this node.
    Result<Peer> OpenIdentity(const Fabric& fabric, const direction& from, ByteView sealed,
                              std::optional<WallTime> now, std::optional<uint64_t> wanted,
                              Salt extra = {}) const;

    // Gives the session its keys and what is needed to resume it. The secret is wiped.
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

}  // namespace tarnwel::sigma
