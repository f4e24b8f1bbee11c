#pragma once

#include <array>
#include <optional>

#include "matter/pase/handshake.h"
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

// The device's side. Its first message is the PBKDFParamRequest.
class Responder : public Handshake {
public:
    struct Config {
        spake2p::Verifier Verifier;
        Bytes Salt;  // the salt of the verifier
        uint32_t Iterations = 0;
        uint16_t SessionID = 0;  // the new session's ID; not 0
        SessionParams Params = DefaultParams;
    };

    Responder(Config config, crypto::Random& random);  // `random` must outlive it

    const char* Name() const override { return "PASE"; }
    const pase::Session* Session() const override { return done ? &agreed : nullptr; }
    bool Guessed() const override { return guessed; }

private:
    Result<Reply> step(uint8_t opcode, ByteView payload) override;
    Result<Reply> onRequest(ByteView payload);
    Result<Reply> onPake1(ByteView payload);
    Result<Reply> onPake3(ByteView payload);

    const Config given;
    crypto::Random& random;
    bool guessed = false;
    std::optional<spake2p::Session> exchange;
    pase::Session agreed;
};

// The commissioner's side.
class Initiator final : public Handshake {
public:
    struct Config {
        uint32_t Passcode = 0;
        uint16_t SessionID = 0;
        SessionParams Params = DefaultParams;
    };

    Initiator(Config config, crypto::Random& random);

    const char* Name() const override { return "PASE"; }
    Result<Reply> Start() override;
    const pase::Session* Session() const override { return done ? &agreed : nullptr; }

private:
    Result<Reply> step(uint8_t opcode, ByteView payload) override;
    Result<Reply> onReport(ByteView payload);
    Result<Reply> onResponse(ByteView payload);
    Result<Reply> onPake2(ByteView payload);

    const Config given;
    crypto::Random& random;
    std::array<uint8_t, 32> asked{};  // the random octets of our request
    Bytes request;
    std::optional<spake2p::Session> exchange;
    pase::Session agreed;
};

}  // namespace tarnwel::pase
