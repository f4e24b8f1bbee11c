#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "matter/pase/pase.h"
#include "matter/sigma/sigma.h"

namespace tarnwel::transport {

// What a finished handshake has agreed on.
struct established {
    uint16_t peerID = 0;
    const message::SessionKeys* keys = nullptr;  // they live and are wiped with the handshake
    bool initiator = false;
    std::optional<pase::SessionParams> params;

    // Only with CASE.
    std::shared_ptr<const sigma::Fabric> fabric;
    uint64_t peerNode = 0;
    std::vector<uint32_t> peerCATs;
    bool resumed = false;
    const sigma::Resumption* resumption = nullptr;  // lives as long as the keys
};

// One handshake of either kind and side. It is given each message and says what to send; the
// exchange, the time and the resending are its owner's.
class handshake {
public:
    virtual ~handshake() = default;

    virtual const char* name() const = 0;     // "PASE" or "CASE"
    virtual Result<pase::Reply> start() = 0;  // the first message of the side that begins
    virtual pase::Outcome handle(uint8_t opcode, ByteView payload) = 0;
    virtual std::optional<established> result() const = 0;  // once it has succeeded

    // Whether the peer has been told enough to know if the passcode that it tried was right.
    virtual bool guessed() const { return false; }
};

std::unique_ptr<handshake> run(pase::Initiator machine);
std::unique_ptr<handshake> run(pase::Responder machine);
std::unique_ptr<handshake> run(sigma::Initiator machine);
std::unique_ptr<handshake> run(sigma::Responder machine);

// Makes the handshakes with which this node answers others.
class answerer {
public:
    virtual ~answerer() = default;
    // Whether an exchange that begins with this message is answered now.
    virtual bool answers(uint8_t opcode) const = 0;
    // `sessionID` is for the session that it shall lead to.
    virtual std::unique_ptr<handshake> answer(uint8_t opcode, uint16_t sessionID) = 0;
};

}  // namespace tarnwel::transport
