#pragma once

#include <string_view>

#include "matter/message/cipher.h"
#include "matter/sigma/message.h"

// Inside this package only: proofs that both sides remember their earlier session.

namespace tarnwel::sigma {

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
