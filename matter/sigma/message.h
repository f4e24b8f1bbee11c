#pragma once

#include <array>
#include <optional>

#include "matter/pase/handshake.h"
#include "matter/sigma/fabric.h"
#include "platform/crypto/p256.h"

// Inside this package only: the messages of the handshake.

namespace tarnwel::sigma {

using nonce = std::array<uint8_t, 32>;
using mac = std::array<uint8_t, 16>;

// Only the node behind the destination can tell that it is meant.
struct sigma1 {
    nonce InitiatorRandom{};
    uint16_t InitiatorSessionID = 0;
    std::array<uint8_t, 32> Destination{};
    crypto::PointOctets InitiatorKey{};  // made for this handshake
    std::optional<pase::SessionParams> Params;
    std::optional<ResumptionID> Resume;  // both are set, or neither
    std::optional<mac> ResumeMac;

    Result<Bytes> Marshal() const;
    static Result<sigma1> Unmarshal(ByteView payload);
};

struct sigma2 {
    nonce ResponderRandom{};
    uint16_t ResponderSessionID = 0;
    crypto::PointOctets ResponderKey{};
    Bytes Sealed;  // an identity
    std::optional<pase::SessionParams> Params;

    Result<Bytes> Marshal() const;
    static Result<sigma2> Unmarshal(ByteView payload);
};

struct sigma3 {
    Bytes Sealed;  // an identity

    Result<Bytes> Marshal() const;
    static Result<sigma3> Unmarshal(ByteView payload);
};

// Replaces Sigma2 when the responder remembers the earlier session.
struct sigma2Resume {
    ResumptionID ID{};  // for the next time
    mac Mac{};
    uint16_t ResponderSessionID = 0;
    std::optional<pase::SessionParams> Params;

    Result<Bytes> Marshal() const;
    static Result<sigma2Resume> Unmarshal(ByteView payload);
};

// A side's proof of its identity, sealed for the other one: TBEData2 and TBEData3.
struct identity {
    Bytes NOC;
    Bytes ICAC;                          // empty when there is none
    crypto::RawSignature Signature{};    // over SignedText
    std::optional<ResumptionID> Resume;  // the responder's, for the next time

    Result<Bytes> Marshal() const;
    static Result<identity> Unmarshal(ByteView plain);

    // TBSData2 or TBSData3: the certificates and both sides' temporary keys.
    Result<Bytes> SignedText(const crypto::PointOctets& ownKey,
                             const crypto::PointOctets& otherKey) const;
};

}  // namespace tarnwel::sigma
