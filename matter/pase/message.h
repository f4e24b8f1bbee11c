/*
 * Holds the five messages of the handshake, each able to write itself as TLV and to be rebuilt
 * from a received payload. Unmarshal judges the form; whether the values suit the handshake is for
 * Responder and Initiator to decide. Members are set by position or by designated initializers, so
 * their order can't be changed freely.
 */
#pragma once

#include <array>
#include <optional>

#include "matter/pase/handshake.h"
#include "matter/spake2p/spake2p.h"

// Inside this package only: the messages of the handshake, in their order.

namespace tarnwel::pase {

using nonce = std::array<uint8_t, 32>;

struct pbkdfParamRequest {
    nonce InitiatorRandom{};
    uint16_t InitiatorSessionID = 0;
    // Responder refuses a value other than 0.
    uint16_t PasscodeID = 0;
    bool HasPBKDFParameters = false;  // the commissioner knows them from an earlier attempt
    std::optional<SessionParams> Params;

    Result<Bytes> Marshal() const;
    static Result<pbkdfParamRequest> Unmarshal(ByteView payload);
};

struct pbkdfParamResponse {
    struct pbkdf {
        uint32_t Iterations = 0;
        Bytes Salt;
    };

    nonce InitiatorRandom{};
    nonce ResponderRandom{};
    uint16_t ResponderSessionID = 0;
    // Left out when the request says that the commissioner has the parameters.
    std::optional<pbkdf> Pbkdf;
    std::optional<SessionParams> Params;

    Result<Bytes> Marshal() const;
    static Result<pbkdfParamResponse> Unmarshal(ByteView payload);
};

struct pake1 {
    crypto::PointOctets ProverShare;

    Result<Bytes> Marshal() const;
    static Result<pake1> Unmarshal(ByteView payload);
};

struct pake2 {
    crypto::PointOctets VerifierShare;
    spake2p::Mac VerifierMac;

    Result<Bytes> Marshal() const;
    static Result<pake2> Unmarshal(ByteView payload);
};

struct pake3 {
    spake2p::Mac ProverMac;

    Result<Bytes> Marshal() const;
    static Result<pake3> Unmarshal(ByteView payload);
};

}  // namespace tarnwel::pase
