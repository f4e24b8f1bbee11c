/*
 * Converts the status report of a handshake to and from its little-endian bytes, and builds the
 * success and failure replies from it.
 */
#include "matter/pase/reply.h"

#include "base/text.h"

namespace tarnwel::pase {

std::string StatusReport::Text() const {
    return Format("pase: status general={} protocol={:#x} code={:#06x}", GeneralCode, ProtocolID,
                  ProtocolCode);
}

Bytes StatusReport::Marshal() const {
    Bytes payload;
    AppendLittle(payload, GeneralCode);
    AppendLittle(payload, ProtocolID);
    AppendLittle(payload, ProtocolCode);
    Append(payload, Data);
    return payload;
}

Result<StatusReport> StatusReport::Unmarshal(ByteView payload) {
    // The fixed fields take 2 + 4 + 2 = 8 bytes, so the reads below stay in bounds; a payload of
    // exactly 8 gives empty Data.
    if (payload.size() < 8) return ErrMalformed;
    return StatusReport{
        .GeneralCode = ReadLittle<uint16_t>(payload),
        .ProtocolID = ReadLittle<uint32_t>(payload.subspan(2)),
        .ProtocolCode = ReadLittle<uint16_t>(payload.subspan(6)),
        .Data = Copy(payload.subspan(8)),
    };
}

Reply SuccessReply() { return StatusReport{}.Reply(); }

Reply FailureReply(uint16_t code) {
    // General code 1 alone makes Success() false, whatever `code` is.
    return StatusReport{.GeneralCode = 1, .ProtocolCode = code}.Reply();
}

}  // namespace tarnwel::pase
