#pragma once

#include <memory>
#include <optional>

#include "matter/pase/reply.h"
#include "matter/pase/session.h"
#include "matter/spake2p/spake2p.h"

// PASE: a commissioner and a device use the setup passcode to open their first secure session.
namespace tarnwel::pase {

inline constexpr ErrorKind ErrUnexpected{"pase: unexpected message"};
inline constexpr ErrorKind ErrFailed{"pase: session establishment failed"};

// Opcodes of the secure channel protocol.
inline constexpr uint8_t PBKDFParamRequestOpcode = 0x20;
inline constexpr uint8_t PBKDFParamResponseOpcode = 0x21;
inline constexpr uint8_t Pake1Opcode = 0x22;
inline constexpr uint8_t Pake2Opcode = 0x23;
inline constexpr uint8_t Pake3Opcode = 0x24;

// The device's side of one handshake. It is given each message of the exchange, beginning with the
// PBKDFParamRequest. It doesn't send messages or run timers itself. Only one thread at a time may
// use it.
class Responder {
public:
    struct Config {
        spake2p::Verifier Verifier;
        Bytes Salt;  // the salt of the verifier
        uint32_t Iterations = 0;
        uint16_t SessionID = 0;  // the new session's ID; not 0
        SessionParams Params = DefaultParams;
    };

    Responder(Config config, crypto::Random& random);  // `random` must outlive it
    Responder(Responder&&) noexcept;
    ~Responder();

    Outcome Handle(uint8_t opcode, ByteView payload);

    // The session after a successful handshake, otherwise nullptr. Its keys are wiped with the
    // handshake.
    const pase::Session* Session() const;

    // Whether the commissioner has received enough to know if its passcode was right. If the
    // handshake fails after that, it counts as a guess.
    bool Guessed() const;

private:
    struct state;
    std::unique_ptr<state> now;
};

// The commissioner's side.
class Initiator {
public:
    struct Config {
        uint32_t Passcode = 0;
        uint16_t SessionID = 0;
        SessionParams Params = DefaultParams;
    };

    Initiator(Config config, crypto::Random& random);
    Initiator(Initiator&&) noexcept;
    ~Initiator();

    Result<Reply> Start();  // the first message
    Outcome Handle(uint8_t opcode, ByteView payload);
    const pase::Session* Session() const;

private:
    struct state;
    std::unique_ptr<state> now;
};

}  // namespace tarnwel::pase
