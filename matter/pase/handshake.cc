/*
 * Holds the parts that PASE and CASE share: the encoding of session parameters and status reports,
 * and the control of a handshake's steps. Handle passes each message to the derived class's step
 * and ends the handshake when that fails; finish ends it after a success. Both set awaited to 0,
 * after which no message is accepted.
 */
#include "matter/pase/handshake.h"

#include "base/text.h"
#include "matter/tlv/fields.h"

namespace tarnwel::pase {
namespace {

// Calls visit(tag, member) for each, in the order of their tags.
template <class Params, class Visit>
void eachField(Params& params, Visit visit) {
    visit(1, params.IdleInterval);
    visit(2, params.ActiveInterval);
    visit(3, params.ActiveThreshold);
    visit(4, params.DataModelRevision);
    visit(5, params.InteractionModelRevision);
    visit(6, params.SpecificationVersion);
    visit(7, params.MaxPathsPerInvoke);
}

}  // namespace

void SessionParams::Write(tlv::Writer& to, tlv::Tag tag) const {
    to.StartStruct(tag);
    eachField(*this, [&](uint8_t number, uint64_t value) {
        // Zero means "not given" and is left out. The parser leaves absent fields at zero, so the
        // parameters survive the way there and back.
        if (value != 0) to.Uint(number, value);
    });
    to.End();
}

Result<SessionParams> ParseSessionParams(const tlv::Node& structure) {
    if (structure->Type != tlv::Type::Struct) return ErrMalformed;
    tlv::Fields from(structure);
    SessionParams params;
    eachField(params, [&](uint8_t tag, auto& into) {
        if (from.Has(tag)) from.Read(tag, into);
    });
    // Faults of the reads collect in from, so one check after the loop is enough.
    if (from.Failed()) return Error("pase: " + from.Fault());
    return params;
}

std::string StatusReport::Text() const {
    return Format("pase: status general={} protocol={:#x} code={:#06x}", GeneralCode, ProtocolID,
                  ProtocolCode);
}

// Each number is written with the width of its field, lowest octet first: FailureReply(2) gives 01
// 00, 00 00 00 00, 02 00.
Bytes StatusReport::Marshal() const {
    Bytes payload;
    AppendLittle(payload, GeneralCode);
    AppendLittle(payload, ProtocolID);
    AppendLittle(payload, ProtocolCode);
    Append(payload, Data);
    return payload;
}

Result<StatusReport> StatusReport::Unmarshal(ByteView payload) {
    // The fixed part is 2 + 4 + 2 octets; Data may be empty.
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
    return StatusReport{.GeneralCode = 1, .ProtocolCode = code}.Reply();
}

// The opcode isn't compared with awaited here; that is left to step, which also has to set the
// next one.
Outcome Handshake::Handle(uint8_t opcode, ByteView payload) {
    if (awaited == 0) return {{}, unexpected};
    auto reply = step(opcode, payload);
    if (reply) return {*std::move(reply), {}};
    // Set before any return, so a failed handshake can't be continued.
    awaited = 0;
    if (opcode == StatusReport::Opcode) return {{}, reply.error()};  // the peer has ended it
    return {FailureReply(codeOf(reply.error())), reply.error()};
}

Reply Handshake::finish(Reply last) {
    awaited = 0;
    done = true;
    return last;
}

}  // namespace tarnwel::pase
