/*
 * Computes the hash and the session keys that both sides must get alike, and builds the errors and
 * replies for a handshake that fails.
 */
#include "matter/pase/context.h"

#include "base/text.h"
#include "platform/crypto/secret.h"

namespace tarnwel::pase {

// The request always comes first, whoever calls; another order gives another hash, and the
// confirmation fails.
crypto::Sha256Sum contextOf(ByteView request, ByteView response) {
    return crypto::Sha256({AsBytes("CHIP PAKE V1 Commissioning"), request, response});
}

Result<message::SessionKeys> sessionKeys(const spake2p::Session& exchange) {
    TRY(auto key, exchange.Key());
    // Clears the shared key on return, even if the derivation fails.
    const crypto::Wiper wiper(key);
    return message::DeriveSessionKeys(key, {}, "SessionKeys");
}

Outcome failed(const Error& error) { return {FailureReply(InvalidParameter), error}; }

Error notEstablished(const Error& why) {
    return {Format("{}: {}", ErrFailed.Text, why), why, ErrFailed};
}

Error notEstablished(const StatusReport& report) { return notEstablished(Error(report.Text())); }

Error wrongOpcode(uint8_t opcode) {
    return {Format("{}: opcode {:#04x}", ErrUnexpected.Text, opcode), ErrUnexpected};
}

}  // namespace tarnwel::pase
