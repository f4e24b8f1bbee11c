/*
 * Turns the handshake messages and the sealed identity into TLV structures and back. The Marshal
 * functions write fields by tag number and leave out optional ones that are not set. Each
 * Unmarshal hands a field-reading function to one shared template, which decodes the structure,
 * lets the function fill a message and gives the same error for any failure. SignedText builds the
 * bytes that a side signs; they are not sent, the other side rebuilds them.
 */
#include "matter/sigma/message.h"

#include "matter/sigma/sigma.h"
#include "matter/tlv/encoding.h"
#include "matter/tlv/fields.h"

namespace tarnwel::sigma {
namespace {

constexpr size_t minSealedSize = 17;  // an octet and the tag
constexpr size_t maxSealedSize = 2048;
constexpr size_t maxCertificate = 400;

// Fails with ErrMalformed, whatever is missing or wrong.
template <class Message, class Read>
Result<Message> unmarshal(ByteView payload, Read read) {
    const auto structure = tlv::DecodeStruct(payload);
    if (!structure) return ErrMalformed;
    tlv::Fields from(*structure);
    Message message;
    read(from, message);
    // The reads only record a failure, so one check after them covers all fields, and a partly
    // filled message is never returned.
    if (from.Failed()) return ErrMalformed;
    return message;
}

void readParams(tlv::Fields& from, uint8_t tag, std::optional<pase::SessionParams>& into) {
    const auto field = from.Field(tag);
    // A missing field is fine and leaves `into` empty; a present but broken one fails the whole
    // message.
    if (!field) return;
    const auto params = pase::ParseSessionParams(*field);
    if (!params) return from.Fail(params.error().Text());
    into = *params;
}

void writeParams(tlv::Writer& to, uint8_t tag, const std::optional<pase::SessionParams>& params) {
    if (params) params->Write(to, tag);
}

}  // namespace

Result<Bytes> sigma1::Marshal() const {
    tlv::Writer to;
    to.StartStruct();
    to.OctetString(1, InitiatorRandom);
    to.Uint(2, InitiatorSessionID);
    to.OctetString(3, Destination);
    to.OctetString(4, InitiatorKey);
    writeParams(to, 5, Params);
    if (Resume) to.OctetString(6, *Resume);
    if (ResumeMac) to.OctetString(7, *ResumeMac);
    to.End();
    return to.Finish();
}

Result<sigma1> sigma1::Unmarshal(ByteView payload) {
    return unmarshal<sigma1>(payload, [](tlv::Fields& from, sigma1& message) {
        from.Read(1, message.InitiatorRandom);
        from.Read(2, message.InitiatorSessionID);
        from.Read(3, message.Destination);
        from.Read(4, message.InitiatorKey);
        readParams(from, 5, message.Params);
        from.Read(6, message.Resume);
        from.Read(7, message.ResumeMac);
        // The responder reads the proof without a check of its own once it sees a resumption ID,
        // so one without the other has to fail here.
        if (message.Resume.has_value() != message.ResumeMac.has_value()) from.Fail("resumption");
    });
}

Result<Bytes> sigma2::Marshal() const {
    tlv::Writer to;
    to.StartStruct();
    to.OctetString(1, ResponderRandom);
    to.Uint(2, ResponderSessionID);
    to.OctetString(3, ResponderKey);
    to.OctetString(4, Sealed);
    writeParams(to, 5, Params);
    to.End();
    return to.Finish();
}

Result<sigma2> sigma2::Unmarshal(ByteView payload) {
    return unmarshal<sigma2>(payload, [](tlv::Fields& from, sigma2& message) {
        from.Read(1, message.ResponderRandom);
        from.Read(2, message.ResponderSessionID);
        from.Read(3, message.ResponderKey);
        // 17 and 2048 octets are the outermost accepted sizes. With 16 octets there would be a tag
        // but no encrypted identity.
        message.Sealed = from.Octets(4, minSealedSize, maxSealedSize);
        readParams(from, 5, message.Params);
    });
}

Result<Bytes> sigma3::Marshal() const {
    tlv::Writer to;
    to.StartStruct();
    to.OctetString(1, Sealed);
    to.End();
    return to.Finish();
}

Result<sigma3> sigma3::Unmarshal(ByteView payload) {
    return unmarshal<sigma3>(payload, [](tlv::Fields& from, sigma3& message) {
        message.Sealed = from.Octets(1, minSealedSize, maxSealedSize);
    });
}

Result<Bytes> sigma2Resume::Marshal() const {
    tlv::Writer to;
    to.StartStruct();
    to.OctetString(1, ID);
    to.OctetString(2, Mac);
    to.Uint(3, ResponderSessionID);
    writeParams(to, 4, Params);
    to.End();
    return to.Finish();
}

Result<sigma2Resume> sigma2Resume::Unmarshal(ByteView payload) {
    return unmarshal<sigma2Resume>(payload, [](tlv::Fields& from, sigma2Resume& message) {
        from.Read(1, message.ID);
        from.Read(2, message.Mac);
        from.Read(3, message.ResponderSessionID);
        readParams(from, 4, message.Params);
    });
}

Result<Bytes> identity::Marshal() const {
    tlv::Writer to;
    to.StartStruct();
    to.OctetString(1, NOC);
    if (!ICAC.empty()) to.OctetString(2, ICAC);
    to.OctetString(3, Signature);
    if (Resume) to.OctetString(4, *Resume);
    to.End();
    return to.Finish();
}

Result<identity> identity::Unmarshal(ByteView plain) {
    return unmarshal<identity>(plain, [](tlv::Fields& from, identity& who) {
        who.NOC = from.Octets(1, 1, maxCertificate);
        // A missing field and an empty one both become an empty ICAC, so the rest of the code sees
        // one form of none.
        who.ICAC = from.OptOctets(2, 0, maxCertificate).value_or(Bytes());
        from.Read(3, who.Signature);
        from.Read(4, who.Resume);
    });
}

Result<Bytes> identity::SignedText(const crypto::PointOctets& ownKey,
                                   const crypto::PointOctets& otherKey) const {
    tlv::Writer to;
    to.StartStruct();
    to.OctetString(1, NOC);
    // An empty intermediate leaves no field 2, just as in Marshal. The verifier builds this text
    // from what it has read, so the two have to agree or the signature fails.
    if (!ICAC.empty()) to.OctetString(2, ICAC);
    // The signer's key goes first. A verifier therefore passes the peer's key as `ownKey`.
    to.OctetString(3, ownKey);
    to.OctetString(4, otherKey);
    to.End();
    return to.Finish();
}

}  // namespace tarnwel::sigma
