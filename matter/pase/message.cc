/*
 * Turns the handshake's messages into TLV structures and back. Each Marshal writes one anonymous
 * structure whose fields have ascending context tags. Each Unmarshal goes through decode, which
 * makes sure that the payload is exactly one complete structure without repeated fields, then
 * through read, which fills the required members by position; the optional parts under the tags 4
 * and 5 come last. Unknown fields are passed over, so a message that is read and marshalled again
 * may differ from the octets that came in.
 */
#include "matter/pase/message.h"

#include <bitset>
#include <initializer_list>

#include "base/text.h"
#include "matter/tlv/encoding.h"
#include "matter/tlv/fields.h"

namespace tarnwel::pase {
namespace {

// A structure of octet strings with the tags 1, 2, …
Result<Bytes> marshalOctets(std::initializer_list<ByteView> strings) {
    tlv::Writer to;
    to.StartStruct();
    uint8_t tag = 1;
    for (const ByteView octets : strings) to.OctetString(tag++, octets);
    to.End();
    return to.Finish();
}

// Fails unless it is a structure whose fields occur only once.
Result<void> check(const tlv::Node& structure) {
    if (structure->Type != tlv::Type::Struct) return ErrMalformed;
    // A context tag's number is a single octet in TLV, so 256 bits have room for each. Only direct
    // children are looked at; pbkdfIn and paramsIn call check again for their nested structures.
    std::bitset<256> seen;
    for (const tlv::Node& field : structure.Kids()) {
        if (field->Tag.Kind != tlv::TagKind::Context) continue;
        const uint32_t number = field->Tag.Number;
        if (seen.test(number)) return Errorf("pase: field {} repeated", number);
        seen.set(number);
    }
    return {};
}

// Stricter than tlv::DecodeStruct, and with errors of its own.
Result<tlv::Node> decode(ByteView payload) {
    // The walk with the reader comes first and finds a missing end or octets behind it;
    // repetitions are looked for afterwards. So a message with field 2 twice and no end is
    // reported as cut short, not as repeated.
    tlv::Reader reader(payload);
    auto element = reader.Next();
    // Judged before the walk goes on: 35 01 without an end is malformed because of its tag, not
    // cut short.
    if (element && (element->Type != tlv::Type::Struct || element->Tag != tlv::Anonymous)) {
        return ErrMalformed;
    }
    while (element && reader.Depth() > 0) element = reader.Next();
    if (!element) return Wrap("pase", element.error());
    if (!reader.AtEnd()) return Error("pase: data after the message structure");
    auto message = tlv::Decode(payload);
    if (!message) return Wrap("pase", message.error());
    TRY(check(*message));
    return message;
}

// Reads a message's required fields, with the tags 1, 2, …
template <class... Members>
Result<void> read(const tlv::Node& message, Members&... members) {
    tlv::Fields from(message);
    // The fold over the comma runs from left to right, so callers must pass the members in tag
    // order: the third one is read from field 3. A fault stays in `from` and is looked at once, at
    // the end.
    uint8_t tag = 1;
    (from.Read(tag++, members), ...);
    if (from.Failed()) return Error("pase: " + from.Fault());
    return {};
}

Result<std::optional<SessionParams>> paramsIn(const tlv::Node& message) {
    // An absent field 5 gives an empty optional. That differs from an empty structure, which gives
    // parameters that are all zero.
    const auto found = message.Field(5);
    if (!found) return std::optional<SessionParams>();
    TRY(check(*found));
    TRY(const auto params, ParseSessionParams(*found));
    return params;
}

Result<std::optional<pbkdfParamResponse::pbkdf>> pbkdfIn(const tlv::Node& message) {
    const auto found = message.Field(4);
    if (!found) return std::optional<pbkdfParamResponse::pbkdf>();
    TRY(check(*found));
    pbkdfParamResponse::pbkdf pbkdf;
    TRY(read(*found, pbkdf.Iterations));
    // The salt has no fixed length, so it is taken from the node itself and not through read. Here
    // check has already ruled out a second field 2.
    const auto* const salt = found->Find(2);
    if (salt == nullptr || salt->Type != tlv::Type::Octets) return ErrMalformed;
    pbkdf.Salt = Copy(salt->Data);
    return pbkdf;
}

}  // namespace

Result<Bytes> pbkdfParamRequest::Marshal() const {
    tlv::Writer to;
    to.StartStruct();
    to.OctetString(1, InitiatorRandom);
    to.Uint(2, InitiatorSessionID);
    to.Uint(3, PasscodeID);
    // Written even when false, because Unmarshal requires field 4.
    to.Bool(4, HasPBKDFParameters);
    if (Params) Params->Write(to, 5);
    to.End();
    return to.Finish();
}

Result<pbkdfParamRequest> pbkdfParamRequest::Unmarshal(ByteView payload) {
    TRY(const auto message, decode(payload));
    pbkdfParamRequest request;
    TRY(read(message, request.InitiatorRandom, request.InitiatorSessionID, request.PasscodeID,
             request.HasPBKDFParameters));
    TRY(request.Params, paramsIn(message));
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
    TRY(const auto message, decode(payload));
    pbkdfParamResponse response;
    // A session ID of 0 passes here; Initiator::onResponse refuses it.
    TRY(read(message, response.InitiatorRandom, response.ResponderRandom,
             response.ResponderSessionID));
    TRY(response.Pbkdf, pbkdfIn(message));
    TRY(response.Params, paramsIn(message));
    return response;
}

Result<Bytes> pake1::Marshal() const { return marshalOctets({ProverShare}); }

Result<pake1> pake1::Unmarshal(ByteView payload) {
    TRY(const auto message, decode(payload));
    pake1 pake;
    // Only the encoding is judged here. The share goes on to spake2p::Session::Finish, which can
    // still fail.
    TRY(read(message, pake.ProverShare));
    return pake;
}

Result<Bytes> pake2::Marshal() const { return marshalOctets({VerifierShare, VerifierMac}); }

Result<pake2> pake2::Unmarshal(ByteView payload) {
    TRY(const auto message, decode(payload));
    pake2 pake;
    TRY(read(message, pake.VerifierShare, pake.VerifierMac));
    return pake;
}

Result<Bytes> pake3::Marshal() const { return marshalOctets({ProverMac}); }

Result<pake3> pake3::Unmarshal(ByteView payload) {
    TRY(const auto message, decode(payload));
    pake3 pake;
    TRY(read(message, pake.ProverMac));
    return pake;
}

}  // namespace tarnwel::pase
