#include "matter/sigma/message.h"

#include <algorithm>

#include "matter/sigma/sigma.h"
#include "matter/tlv/node.h"
#include "matter/tlv/writer.h"

namespace tarnwel::sigma {
namespace {

constexpr size_t minSealedSize = 17;  // an octet and the tag
constexpr size_t maxSealedSize = 2048;
constexpr size_t maxCertificate = 400;

// Reads the fields of a message. Missing and wrong ones are remembered, so that only Finish needs a
// check.
class reader {
public:
    explicit reader(ByteView payload) {
        auto message = tlv::DecodeStruct(payload);
        good = message.has_value();
        if (good) from = *std::move(message);
    }

    template <size_t N>
    void Allow(uint8_t tag, std::optional<std::array<uint8_t, N>>& into) {
        if (const auto octets = keep(from.Bytes(tag, N, N))) {
            std::copy(octets->begin(), octets->end(), into.emplace().begin());
        }
    }

    void Allow(uint8_t tag, std::optional<uint16_t>& into) {
        if (const auto value = keep(from.Uint(tag, 0xFFFF))) into = static_cast<uint16_t>(*value);
    }

    void Allow(uint8_t tag, std::optional<pase::SessionParams>& into) {
        const auto field = from.Field(tag);
        if (!field) return;
        const auto params = pase::ParseSessionParams(*field);
        Require(params.has_value());
        if (params) into = *params;
    }

    template <class T>
    void Need(uint8_t tag, T& into) {
        std::optional<T> found;
        Allow(tag, found);
        Require(found.has_value());
        if (found) into = *found;
    }

    // Gives no octets if the field is absent.
    Bytes Octets(uint8_t tag, size_t min, size_t max) {
        const auto octets = keep(from.Bytes(tag, min, max));
        return octets ? Copy(*octets) : Bytes();
    }

    void Require(bool condition) { good = good && condition; }

    template <class Message>
    Result<Message> Finish(Message&& message) const {
        if (!good) return ErrMalformed;
        return std::forward<Message>(message);
    }

private:
    template <class T>
    std::optional<T> keep(const Result<std::optional<T>>& field) {
        Require(field.has_value());
        return field ? *field : std::nullopt;
    }

    tlv::Node from;
    bool good;
};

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
    reader from(payload);
    sigma1 message;
    from.Need(1, message.InitiatorRandom);
    from.Need(2, message.InitiatorSessionID);
    from.Need(3, message.Destination);
    from.Need(4, message.InitiatorKey);
    from.Allow(5, message.Params);
    from.Allow(6, message.Resume);
    from.Allow(7, message.ResumeMac);
    from.Require(message.Resume.has_value() == message.ResumeMac.has_value());
    return from.Finish(std::move(message));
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
    reader from(payload);
    sigma2 message;
    from.Need(1, message.ResponderRandom);
    from.Need(2, message.ResponderSessionID);
    from.Need(3, message.ResponderKey);
    message.Sealed = from.Octets(4, minSealedSize, maxSealedSize);
    from.Require(!message.Sealed.empty());
    from.Allow(5, message.Params);
    return from.Finish(std::move(message));
}

Result<Bytes> sigma3::Marshal() const {
    tlv::Writer to;
    to.StartStruct();
    to.OctetString(1, Sealed);
    to.End();
    return to.Finish();
}

Result<sigma3> sigma3::Unmarshal(ByteView payload) {
    reader from(payload);
    sigma3 message;
    message.Sealed = from.Octets(1, minSealedSize, maxSealedSize);
    from.Require(!message.Sealed.empty());
    return from.Finish(std::move(message));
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
    reader from(payload);
    sigma2Resume message;
    from.Need(1, message.ID);
    from.Need(2, message.Mac);
    from.Need(3, message.ResponderSessionID);
    from.Allow(4, message.Params);
    return from.Finish(std::move(message));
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
    reader from(plain);
    identity who;
    who.NOC = from.Octets(1, 1, maxCertificate);
    from.Require(!who.NOC.empty());
    who.ICAC = from.Octets(2, 0, maxCertificate);
    from.Need(3, who.Signature);
    from.Allow(4, who.Resume);
    return from.Finish(std::move(who));
}

Result<Bytes> identity::SignedText(const crypto::PointOctets& ownKey,
                                   const crypto::PointOctets& otherKey) const {
    tlv::Writer to;
    to.StartStruct();
    to.OctetString(1, NOC);
    if (!ICAC.empty()) to.OctetString(2, ICAC);
    to.OctetString(3, ownKey);
    to.OctetString(4, otherKey);
    to.End();
    return to.Finish();
}

}  // namespace tarnwel::sigma
