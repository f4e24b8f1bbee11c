#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "base/clock.h"
#include "matter/pase/reply.h"
#include "matter/pase/session.h"
#include "matter/sigma/fabric.h"
#include "matter/sigma/resumption.h"

// CASE: two nodes of one fabric open a secure session with their certificates, or with the record
// of an earlier session.
namespace tarnwel::sigma {

inline constexpr ErrorKind ErrMalformed{"sigma: malformed message"};
inline constexpr ErrorKind ErrUnexpected{"sigma: unexpected message"};
inline constexpr ErrorKind ErrNoFabric{"sigma: no fabric matches the destination"};
inline constexpr ErrorKind ErrFailed{"sigma: session establishment failed"};

// Opcodes of the secure channel protocol.
inline constexpr uint8_t Sigma1Opcode = 0x30;
inline constexpr uint8_t Sigma2Opcode = 0x31;
inline constexpr uint8_t Sigma3Opcode = 0x32;
inline constexpr uint8_t Sigma2ResumeOpcode = 0x33;

// The result of a finished handshake.
struct Session : pase::Session {
    std::shared_ptr<const sigma::Fabric> Fabric;
    uint64_t PeerNodeID = 0;
    std::vector<uint32_t> PeerCATs;  // the peer's authenticated tags, which name groups of nodes
    bool Resumed = false;
    sigma::Resumption Resumption;  // for the next session with this peer
};

// The side that is called. It is given each message of the exchange, beginning with Sigma1. It
// doesn't send messages or run timers itself. Only one thread at a time may use it.
class Responder {
public:
    struct Config {
        FabricList Fabrics;
        uint16_t SessionID = 0;  // the new session's ID; not 0
        pase::SessionParams Params = pase::DefaultParams;
        std::optional<WallTime> Now;  // without it validity dates are not checked
        // Finds a saved record; may be empty.
        std::function<std::optional<Resumption>(const ResumptionID& id)> Resume;
    };

    Responder(Config config, crypto::Random& random);  // `random` must outlive it
    Responder(Responder&&) noexcept;
    ~Responder();

    pase::Outcome Handle(uint8_t opcode, ByteView payload);

    // The session after a successful handshake, otherwise nullptr. Its keys are wiped with the
    // handshake.
    const sigma::Session* Session() const;

private:
    struct state;
    std::unique_ptr<state> now;
};

// The side that calls.
class Initiator {
public:
    struct Config {
        std::shared_ptr<const sigma::Fabric> Fabric;
        uint64_t PeerNodeID = 0;
        uint16_t SessionID = 0;
        pase::SessionParams Params = pase::DefaultParams;
        std::optional<WallTime> Now;
        std::optional<Resumption> Resume;  // saved from an earlier session with this peer
    };

    Initiator(Config config, crypto::Random& random);
    Initiator(Initiator&&) noexcept;
    ~Initiator();

    Result<pase::Reply> Start();  // the first message
    pase::Outcome Handle(uint8_t opcode, ByteView payload);
    const sigma::Session* Session() const;

private:
    struct state;
    std::unique_ptr<state> now;
};

}  // namespace tarnwel::sigma
