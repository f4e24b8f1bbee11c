#include "matter/message/header.h"

#include "base/text.h"

namespace tarnwel::message {

namespace {

constexpr uint8_t sourceFlag = 0x04;
constexpr uint8_t nodeSize = 1;
constexpr uint8_t groupSize = 2;

constexpr uint8_t privacyFlag = 0x80;
constexpr uint8_t controlFlag = 0x40;
constexpr uint8_t extensionsFlag = 0x20;

constexpr uint8_t initiatorFlag = 0x01;
constexpr uint8_t ackFlag = 0x02;
constexpr uint8_t needsAckFlag = 0x04;
constexpr uint8_t securedExtensionsFlag = 0x08;
constexpr uint8_t vendorFlag = 0x10;

constexpr ErrorKind errGroupOutside{"message: group destination outside a group session"};

Error reservedSession(SessionType type) {
    return Errorf("message: reserved session type {}", static_cast<uint8_t>(type));
}

template <class Number>
Result<Number> take(ByteView& from) {
    if (from.size() < sizeof(Number)) return ErrTruncated;
    const auto value = ReadLittle<Number>(from);
    from = from.subspan(sizeof(Number));
    return value;
}

Result<Bytes> takeExtensions(ByteView& from) {
    TRY(const auto length, take<uint16_t>(from));
    if (from.size() < length) return ErrTruncated;
    auto extensions = Copy(from.first(length));
    from = from.subspan(length);
    return extensions;
}

void appendExtensions(Bytes& to, const std::optional<Bytes>& extensions) {
    if (!extensions) return;
    AppendLittle(to, static_cast<uint16_t>(extensions->size()));
    Append(to, *extensions);
}

bool tooLong(const std::optional<Bytes>& extensions) {
    return extensions && extensions->size() > 0xFFFF;
}

}  // namespace

uint8_t Header::SecurityFlags() const {
    return (Privacy ? privacyFlag : 0) | (Control ? controlFlag : 0) |
           (Extensions ? extensionsFlag : 0) | (static_cast<uint8_t>(SessionType) & 3);
}

Result<void> Header::AppendTo(Bytes& message) const {
    if (DestNode && DestGroup) return Error("message: both a destination node and a group");
    if (DestGroup && SessionType != SessionType::Group) return errGroupOutside;
    if (SessionType > SessionType::Group) return reservedSession(SessionType);
    if (tooLong(Extensions)) return Error("message: extensions too long");

    message.push_back((Source ? sourceFlag : 0) | (DestNode ? nodeSize : 0) |
                      (DestGroup ? groupSize : 0));
    AppendLittle(message, SessionID);
    message.push_back(SecurityFlags());
    AppendLittle(message, MessageCounter);
    if (Source) AppendLittle(message, *Source);
    if (DestNode) AppendLittle(message, *DestNode);
    if (DestGroup) AppendLittle(message, *DestGroup);
    appendExtensions(message, Extensions);
    return {};
}

Result<Header> DecodeHeader(ByteView& message) {
    if (message.size() < 8) return ErrTruncated;
    const uint8_t flags = message[0];
    const uint8_t security = message[3];
    if (flags >> 4 != 0) return ErrUnsupportedVersion;

    Header header;
    header.SessionID = ReadLittle<uint16_t>(message.subspan(1));
    header.SessionType = static_cast<SessionType>(security & 3);
    header.Privacy = (security & privacyFlag) != 0;
    header.Control = (security & controlFlag) != 0;
    header.MessageCounter = ReadLittle<uint32_t>(message.subspan(4));
    if (header.SessionType > SessionType::Group) return reservedSession(header.SessionType);

    ByteView rest = message.subspan(8);
    if ((flags & sourceFlag) != 0) {
        TRY(header.Source, take<uint64_t>(rest));
    }
    switch (flags & 3) {
        case 0: break;
        case nodeSize: {
            TRY(header.DestNode, take<uint64_t>(rest));
            break;
        }
        case groupSize: {
            if (header.SessionType != SessionType::Group) return errGroupOutside;
            TRY(header.DestGroup, take<uint16_t>(rest));
            break;
        }
        default: return Error("message: reserved destination size");
    }
    if ((security & extensionsFlag) != 0) {
        TRY(header.Extensions, takeExtensions(rest));
    }
    message = rest;
    return header;
}

Result<void> ProtocolHeader::AppendTo(Bytes& message) const {
    if (tooLong(SecuredExtensions)) return Error("message: secured extensions too long");

    message.push_back((Initiator ? initiatorFlag : 0) | (AckCounter ? ackFlag : 0) |
                      (NeedsAck ? needsAckFlag : 0) |
                      (SecuredExtensions ? securedExtensionsFlag : 0) |
                      (VendorID != 0 ? vendorFlag : 0));
    message.push_back(Opcode);
    AppendLittle(message, ExchangeID);
    if (VendorID != 0) AppendLittle(message, VendorID);
    AppendLittle(message, ProtocolID);
    if (AckCounter) AppendLittle(message, *AckCounter);
    appendExtensions(message, SecuredExtensions);
    return {};
}

Result<ProtocolHeader> DecodeProtocolHeader(ByteView& message) {
    if (message.size() < 6) return ErrTruncated;
    const uint8_t flags = message[0];

    ProtocolHeader header;
    header.Initiator = (flags & initiatorFlag) != 0;
    header.NeedsAck = (flags & needsAckFlag) != 0;
    header.Opcode = message[1];
    header.ExchangeID = ReadLittle<uint16_t>(message.subspan(2));

    ByteView rest = message.subspan(4);
    if ((flags & vendorFlag) != 0) {
        TRY(header.VendorID, take<uint16_t>(rest));
    }
    TRY(header.ProtocolID, take<uint16_t>(rest));
    if ((flags & ackFlag) != 0) {
        TRY(header.AckCounter, take<uint32_t>(rest));
    }
    if ((flags & securedExtensionsFlag) != 0) {
        TRY(header.SecuredExtensions, takeExtensions(rest));
    }
    message = rest;
    return header;
}

}  // namespace tarnwel::message
