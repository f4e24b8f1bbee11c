#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/bytes.h"
#include "base/result.h"

// Shared by both kinds of handshake: with a passcode (PASE) and with certificates (CASE).
namespace tarnwel::pase {

inline constexpr ErrorKind ErrMalformed{"pase: malformed message"};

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

pase::Reply SuccessReply();
pase::Reply FailureReply(uint16_t code);

}  // namespace tarnwel::pase
