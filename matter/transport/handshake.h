#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "matter/pase/pase.h"
#include "matter/sigma/sigma.h"

namespace tarnwel::transport {

// The result of a finished handshake.
struct established {
    uint16_t peerID = 0;
    const message::SessionKeys* keys = nullptr;  // owned by the handshake and wiped with it
    bool initiator = false;
    std::optional<pase::SessionParams> params;

    // The rest is only set with CASE.
    std::shared_ptr<const sigma::Fabric> fabric;
    uint64_t peerNode = 0;
    std::vector<uint32_t> peerCATs;
    bool resumed = false;
    const sigma::Resumption* resumption = nullptr;  // valid as long as the keys
};

// One handshake of either kind, for either side. It is given each message and returns the next one
// to send. Its owner runs the exchange, the timers and the repetitions.
class handshake {
public:
    virtual ~handshake() = default;

    virtual const char* name() const = 0;     // "PASE" or "CASE"
    virtual Result<pase::Reply> start() = 0;  // the first message of the side that begins
    virtual pase::Outcome handle(uint8_t opcode, ByteView payload) = 0;
    virtual std::optional<established> result() const = 0;  // set after a success

    // Whether the peer has received enough to know if the passcode that it tried was right.
    virtual bool guessed() const { return false; }
};

std::unique_ptr<handshake> run(pase::Initiator machine);
std::unique_ptr<handshake> run(pase::Responder machine);
std::unique_ptr<handshake> run(sigma::Initiator machine);
std::unique_ptr<handshake> run(sigma::Responder machine);

// Makes handshakes to answer other nodes.
class answerer {
public:
    virtual ~answerer() = default;
    // Whether this node currently answers an exchange that begins with this message.
    virtual bool answers(uint8_t opcode) const = 0;
    // `sessionID` is for the new session.
    virtual std::unique_ptr<handshake> answer(uint8_t opcode, uint16_t sessionID) = 0;
};

}  // namespace tarnwel::transport
