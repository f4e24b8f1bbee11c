#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "matter/message/cipher.h"
#include "matter/tlv/encoding.h"
#include "matter/tlv/node.h"

// Shared by both kinds of handshake: with a passcode (PASE) and with certificates (CASE).
namespace tarnwel::pase {

inline constexpr ErrorKind ErrMalformed{"pase: malformed message"};

// Session parameters that each side of a new session tells the other. Zero means that one isn't
// given.
struct SessionParams {
    uint32_t IdleInterval = 0;     // ms between retransmissions to a node that may sleep
    uint32_t ActiveInterval = 0;   // ms, to one that is awake
    uint16_t ActiveThreshold = 0;  // ms for which it stays awake after a message
    uint16_t DataModelRevision = 0;
    uint16_t InteractionModelRevision = 0;
    uint32_t SpecificationVersion = 0;
    uint16_t MaxPathsPerInvoke = 0;

    bool operator==(const SessionParams&) const = default;
    void Write(tlv::Writer& to, tlv::Tag tag) const;
};

// The parameters of this node.
inline constexpr SessionParams DefaultParams{
    .IdleInterval = 500,
    .ActiveInterval = 300,
    .ActiveThreshold = 4000,
    .DataModelRevision = 22,
    .InteractionModelRevision = 12,
    .SpecificationVersion = 0x01070000,
    .MaxPathsPerInvoke = 1,
};

// Absent ones are zero.
Result<SessionParams> ParseSessionParams(const tlv::Node& structure);

// A message to be sent on the handshake's exchange.
struct Reply {
    uint8_t Opcode = 0;  // 0: send nothing
    Bytes Payload;
};

// The result of one step of a handshake. Send the reply first, even if the step failed; a failure
// ends the handshake.
struct Outcome {
    pase::Reply Reply;
    std::optional<Error> Failure;
};

// The message that ends a handshake.
//
//     general code 2 | protocol 4 | protocol's code 2 | data
struct StatusReport {
    static constexpr uint8_t Opcode = 0x40;

    uint16_t GeneralCode = 0;
    uint32_t ProtocolID = 0;
    uint16_t ProtocolCode = 0;
    Bytes Data;

    bool Success() const { return GeneralCode == 0 && ProtocolID == 0 && ProtocolCode == 0; }
    std::string Text() const;
    pase::Reply Reply() const { return {Opcode, Marshal()}; }

    Bytes Marshal() const;
    static Result<StatusReport> Unmarshal(ByteView payload);
};

// Codes of the secure channel protocol for a StatusReport.
inline constexpr uint16_t NoSharedRoot = 1;
inline constexpr uint16_t InvalidParameter = 2;
inline constexpr uint16_t CloseSession = 3;

Reply SuccessReply();
Reply FailureReply(uint16_t code);

// The result of a finished handshake.
struct Session {
    virtual ~Session() = default;

    uint16_t LocalSessionID = 0;
    uint16_t PeerSessionID = 0;
    message::SessionKeys Keys{};
    std::optional<SessionParams> PeerParams;
    bool Initiator = false;

    const message::Key& SendKey() const { return Initiator ? Keys.I2R : Keys.R2I; }
    const message::Key& ReceiveKey() const { return Initiator ? Keys.R2I : Keys.I2R; }
};

// One side of a handshake. It is given each message of the exchange and returns the next one to
// send. It doesn't send messages or run timers itself. Only one thread at a time may use it.
class Handshake {
public:
    virtual ~Handshake() = default;

    virtual const char* Name() const = 0;  // "PASE" or "CASE"

    // The first message of the side that begins. The other side waits for it.
    virtual Result<Reply> Start() { return Reply(); }
    virtual Outcome Handle(uint8_t opcode, ByteView payload);

    // The session after a successful handshake, otherwise nullptr. Its keys are wiped with the
    // handshake.
    virtual const pase::Session* Session() const = 0;

    // Whether the peer has received enough to know if the passcode that it tried was right. If the
    // handshake fails after that, it counts as a guess.
    virtual bool Guessed() const { return false; }

protected:
    // `unexpected` is the failure for messages when none may come.
    explicit Handshake(const ErrorKind& unexpected, uint8_t awaited = 0)
        : awaited(awaited), unexpected(unexpected) {}

    // Handles a message. A failure ends the handshake.
    virtual Result<Reply> step(uint8_t opcode, ByteView payload) = 0;
    // The code that tells the peer about the failure of a step.
    virtual uint16_t codeOf(const Error&) const { return InvalidParameter; }

    // Ends the handshake well.
    Reply finish(Reply last = {});

    uint8_t awaited;  // the opcode of the next message; 0 before the start and after the end
    bool done = false;

private:
    const ErrorKind& unexpected;
};

}  // namespace tarnwel::pase
