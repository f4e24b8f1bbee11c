/*
 * Computes the proofs and session keys for resuming an earlier session, from the secret in the
 * stored record and a salt of the initiator's random and an ID.
 */
#include "matter/sigma/resume.h"

#include <algorithm>

#include "platform/crypto/cipher.h"
#include "platform/crypto/hash.h"
#include "platform/crypto/secret.h"

namespace tarnwel::sigma {
namespace {

Bytes saltOf(const nonce& initiatorRandom, const ResumptionID& id) {
    Bytes salt = Copy(initiatorRandom);
    Append(salt, id);
    return salt;
}

}  // namespace

// The proof is the tag of a sealed empty text.
mac resumeProof::Make(const Resumption& record, const nonce& initiatorRandom,
                      const ResumptionID& id) const {
    mac result;
    // Name goes into the key, so the initiator's proof and the responder's differ even for the
    // same ID.
    Bytes key = crypto::HkdfSha256(record.Secret, saltOf(initiatorRandom, id), AsBytes(Name),
                                   sizeof result);
    const crypto::Wiper wiper(key);
    const Bytes tag = *crypto::SealCcm(key, AsBytes(Nonce), {}, {}, sizeof result);
    std::copy(tag.begin(), tag.end(), result.begin());
    return result;
}

// Both sides pass the record as it was before this handshake; with the next ID in it the keys
// would differ.
message::SessionKeys resumedKeys(const Resumption& record, const nonce& initiatorRandom) {
    return message::DeriveSessionKeys(record.Secret, saltOf(initiatorRandom, record.ID),
                                      "SessionResumptionKeys");
}

}  // namespace tarnwel::sigma
