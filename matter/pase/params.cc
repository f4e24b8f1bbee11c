/*
 * Writes and parses the session parameters through one list of tags and members, eachField, so
 * that both directions agree on the numbering.
 */
#include "matter/pase/params.h"

#include "matter/pase/reply.h"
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
        // Zero stands for a parameter that isn't given, and parsing leaves an absent one at zero,
        // so leaving it out loses nothing.
        if (value != 0) to.Uint(number, value);
    });
    to.End();
}

Result<SessionParams> ParseSessionParams(const tlv::Node& structure) {
    if (structure->Type != tlv::Type::Struct) return ErrMalformed;
    tlv::Fields from(structure);
    SessionParams params;
    // `into` keeps the member's own type, which sets the range: 65536 is refused for field 3, a
    // uint16_t.
    eachField(params, [&](uint8_t tag, auto& into) {
        // Read takes a missing field for a fault, so Has must come first.
        if (from.Has(tag)) from.Read(tag, into);
    });
    if (from.Failed()) return Error("pase: " + from.Fault());
    return params;
}

}  // namespace tarnwel::pase
