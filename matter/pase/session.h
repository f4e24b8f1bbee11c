/*
 * Describes a finished handshake from one side's view, and picks the key for each direction.
 */
#pragma once

#include <cstdint>
#include <optional>

#include "matter/message/cipher.h"
#include "matter/pase/params.h"

namespace tarnwel::pase {

// The result of a finished handshake.
struct Session {
    uint16_t LocalSessionID = 0;
    uint16_t PeerSessionID = 0;
    message::SessionKeys Keys{};
    std::optional<SessionParams> PeerParams;
    bool Initiator = false;

    // Both sides hold the same Keys: the initiator sends with I2R, which the responder picks in
    // ReceiveKey.
    const message::Key& SendKey() const { return Initiator ? Keys.I2R : Keys.R2I; }
    const message::Key& ReceiveKey() const { return Initiator ? Keys.R2I : Keys.I2R; }
};

}  // namespace tarnwel::pase
