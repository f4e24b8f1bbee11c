#include "matter/pase/message.h"

#include <initializer_list>

#include "matter/pase/fields.h"

namespace tarnwel::pase {
namespace {

constexpr uint64_t maxUint16 = 0xFFFF;
constexpr uint64_t maxUint32 = 0xFFFFFFFF;

// A structure of octet strings with the tags 1, 2, …
Result<Bytes> marshalOctets(std::initializer_list<ByteView> strings) {
    tlv::Writer to;
    to.StartStruct();
    uint8_t tag = 1;
    for (const ByteView octets : strings) to.OctetString(tag++, octets);
    to.End();
    return to.Finish();
}

Result<std::optional<SessionParams>> paramsIn(const fields& members) {
    const auto* const found = members.Find(5);
    if (found == nullptr) return std::optional<SessionParams>();
    TRY(const auto inner, fields::Of(*found));
    TRY(const auto params, readParams(inner));
    return params;
}

Result<std::optional<pbkdfParamResponse::pbkdf>> pbkdfIn(const fields& members) {
    const auto* const found = members.Find(4);
    if (found == nullptr) return std::optional<pbkdfParamResponse::pbkdf>();
    TRY(const auto inner, fields::Of(*found));
    TRY(const auto iterations, inner.NeedUint(1, maxUint32));
    const auto* const salt = inner.Find(2);
    if (salt == nullptr || salt->Element.Type != tlv::Type::Octets) return ErrMalformed;
    return pbkdfParamResponse::pbkdf{static_cast<uint32_t>(iterations), Copy(salt->Element.Data)};
}

}  // namespace

Result<Bytes> pbkdfParamRequest::Marshal() const {
    tlv::Writer to;
    to.StartStruct();
    to.OctetString(1, InitiatorRandom);
    to.Uint(2, InitiatorSessionID);
    to.Uint(3, PasscodeID);
    to.Bool(4, HasPBKDFParameters);
    if (Params) Params->Write(to, 5);
    to.End();
    return to.Finish();
}

Result<pbkdfParamRequest> pbkdfParamRequest::Unmarshal(ByteView payload) {
    TRY(const auto members, fields::OfMessage(payload));
    pbkdfParamRequest request;
    TRY(request.InitiatorRandom, members.NeedOctets<32>(1));
    TRY(request.InitiatorSessionID, members.NeedUint(2, maxUint16));
    TRY(request.PasscodeID, members.NeedUint(3, maxUint16));
    TRY(request.HasPBKDFParameters, members.NeedBool(4));
    TRY(request.Params, paramsIn(members));
    return request;
}

Result<Bytes> pbkdfParamResponse::Marshal() const {
    tlv::Writer to;
    to.StartStruct();
    to.OctetString(1, InitiatorRandom);
    to.OctetString(2, ResponderRandom);
    to.Uint(3, ResponderSessionID);
    if (Pbkdf) {
        to.StartStruct(4);
        to.Uint(1, Pbkdf->Iterations);
        to.OctetString(2, Pbkdf->Salt);
        to.End();
    }
    if (Params) Params->Write(to, 5);
    to.End();
    return to.Finish();
}

Result<pbkdfParamResponse> pbkdfParamResponse::Unmarshal(ByteView payload) {
    TRY(const auto members, fields::OfMessage(payload));
    pbkdfParamResponse response;
    TRY(response.InitiatorRandom, members.NeedOctets<32>(1));
    TRY(response.ResponderRandom, members.NeedOctets<32>(2));
    TRY(response.ResponderSessionID, members.NeedUint(3, maxUint16));
    TRY(response.Pbkdf, pbkdfIn(members));
    TRY(response.Params, paramsIn(members));
    return response;
}

Result<Bytes> pake1::Marshal() const { return marshalOctets({ProverShare}); }

Result<pake1> pake1::Unmarshal(ByteView payload) {
    TRY(const auto members, fields::OfMessage(payload));
    TRY(const auto share, members.NeedOctets<65>(1));
    return pake1{share};
}

Result<Bytes> pake2::Marshal() const { return marshalOctets({VerifierShare, VerifierMac}); }

Result<pake2> pake2::Unmarshal(ByteView payload) {
    TRY(const auto members, fields::OfMessage(payload));
    TRY(const auto share, members.NeedOctets<65>(1));
    TRY(const auto mac, members.NeedOctets<32>(2));
    return pake2{share, mac};
}

Result<Bytes> pake3::Marshal() const { return marshalOctets({ProverMac}); }

Result<pake3> pake3::Unmarshal(ByteView payload) {
    TRY(const auto members, fields::OfMessage(payload));
    TRY(const auto mac, members.NeedOctets<32>(1));
    return pake3{mac};
}

}  // namespace tarnwel::pase
