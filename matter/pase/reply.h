#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/bytes.h"
#include "base/result.h"

// What the handshakes of both kinds, with a passcode (PASE) and with certificates (CASE), share.
namespace tarnwel::pase {

inline constexpr ErrorKind ErrMalformed{"pase: malformed message"};

// A message to be sent on the handshake's exchange.
struct Reply {
    uint8_t Opcode = 0;  // 0: nothing is to be sent
    Bytes Payload;
};

// How one step of a handshake went. The reply is sent first, also when the step failed; a failure
// ends the handshake.
struct Outcome {
    pase::Reply Reply;
    std::optional<Error> Failure;
};

// How either side ends a handshake.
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
