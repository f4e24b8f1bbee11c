#include "matter/pase/params.h"

#include <limits>

#include "matter/pase/fields.h"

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

template <class Structure>
Result<SessionParams> paramsOf(const Structure& members) {
    SessionParams params;
    std::optional<Error> fault;
    eachField(params, [&]<class Number>(uint8_t tag, Number& into) {
        const auto value = members.Uint(tag, std::numeric_limits<Number>::max());
        if (value) {
            into = static_cast<Number>(value->value_or(0));
        } else if (!fault) {
            fault = value.error();
        }
    });
    if (fault) return *fault;
    return params;
}

}  // namespace

void SessionParams::Write(tlv::Writer& to, tlv::Tag tag) const {
    to.StartStruct(tag);
    eachField(*this, [&](uint8_t number, uint64_t value) {
        if (value != 0) to.Uint(number, value);
    });
    to.End();
}

Result<SessionParams> readParams(const fields& members) { return paramsOf(members); }

Result<SessionParams> ParseSessionParams(const tlv::Node& structure) {
    auto params = paramsOf(structure);
    if (structure->Type != tlv::Type::Struct || !params) return ErrMalformed;
    return params;
}

}  // namespace tarnwel::pase
