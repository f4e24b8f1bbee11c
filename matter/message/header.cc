/*
 * Writes and reads the two headers of a message, in little-endian order. In both, a flags octet
 * says which optional fields follow, and writing derives those flags from the fields that are set.
 * The writers check everything before they append the first octet, and the readers move the
 * caller's view on only when the whole header has been read, so a failure leaves the caller's data
 * as it was. Reserved flag bits are ignored on reading and written as 0.
 */
#include "matter/message/header.h"

#include "base/cursor.h"
#include "base/text.h"

namespace tarnwel::message {

namespace {

constexpr uint8_t sourceFlag = 0x04;
// A code in the low two bits of the flags, not a length: 1 announces a node of 8 octets and 2 a
// group of 2 octets.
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

// The length is cut to 16 bits here, so callers must have refused longer extensions with tooLong.
// Extensions that are present but empty still get their length of 0.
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
    // The session type takes the low two bits: a private group message gives 0x80 | 1 = 0x81.
    return (Privacy ? privacyFlag : 0) | (Control ? controlFlag : 0) |
           (Extensions ? extensionsFlag : 0) | (static_cast<uint8_t>(SessionType) & 3);
}

Result<void> Header::AppendTo(Bytes& message) const {
    if (DestNode && DestGroup) return Error("message: both a destination node and a group");
    if (DestGroup && SessionType != SessionType::Group) return errGroupOutside;
    // Has to be refused here, because SecurityFlags keeps only two bits of the type and would
    // write a 4 as unicast.
    if (SessionType > SessionType::Group) return reservedSession(SessionType);
    if (tooLong(Extensions)) return Error("message: extensions too long");

    // At most one of the two destination codes is set, as checked above; both together would give
    // the reserved 3.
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
    Cursor in(message);
    const uint8_t flags = in.Octet();
    Header header;
    header.SessionID = in.Little<uint16_t>();
    const uint8_t security = in.Octet();
    header.MessageCounter = in.Little<uint32_t>();
    // The flags mean something only if the fixed 8 octets were there, so this comes before any
    // judgement of them.
    if (in.Failed()) return ErrTruncated;
    // The version is the upper half of the flags, and 0 is the only one known here.
    if (flags >> 4 != 0) return ErrUnsupportedVersion;
    header.SessionType = static_cast<SessionType>(security & 3);
    header.Privacy = (security & privacyFlag) != 0;
    header.Control = (security & controlFlag) != 0;
    if (header.SessionType > SessionType::Group) return reservedSession(header.SessionType);

    if ((flags & sourceFlag) != 0) header.Source = in.Little<uint64_t>();
    // Checked before the destination, so that a message cut inside its source counts as truncated
    // whatever destination size it claims.
    if (in.Failed()) return ErrTruncated;
    switch (flags & 3) {
        case 0: break;
        case nodeSize: header.DestNode = in.Little<uint64_t>(); break;
        case groupSize:
            // The same rule as in AppendTo, so a header that was read can be written again.
            if (header.SessionType != SessionType::Group) return errGroupOutside;
            header.DestGroup = in.Little<uint16_t>();
            break;
        default: return Error("message: reserved destination size");
    }
    // The inner read takes the length first, and Take then gets that many octets after it.
    if ((security & extensionsFlag) != 0) header.Extensions = Copy(in.Take(in.Little<uint16_t>()));
    if (in.Failed()) return ErrTruncated;
    message = in.Rest();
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
    // The vendor stands before the protocol, so a reader must know the flag to find the protocol
    // ID.
    if (VendorID != 0) AppendLittle(message, VendorID);
    AppendLittle(message, ProtocolID);
    if (AckCounter) AppendLittle(message, *AckCounter);
    appendExtensions(message, SecuredExtensions);
    return {};
}

Result<ProtocolHeader> DecodeProtocolHeader(ByteView& message) {
    Cursor in(message);
    const uint8_t flags = in.Octet();
    ProtocolHeader header;
    header.Initiator = (flags & initiatorFlag) != 0;
    header.NeedsAck = (flags & needsAckFlag) != 0;
    header.Opcode = in.Octet();
    header.ExchangeID = in.Little<uint16_t>();
    if ((flags & vendorFlag) != 0) header.VendorID = in.Little<uint16_t>();
    header.ProtocolID = in.Little<uint16_t>();
    if ((flags & ackFlag) != 0) header.AckCounter = in.Little<uint32_t>();
    if ((flags & securedExtensionsFlag) != 0) {
        header.SecuredExtensions = Copy(in.Take(in.Little<uint16_t>()));
    }
    // One check covers all the reads above, since none of them chooses an error of its own.
    if (in.Failed()) return ErrTruncated;
    message = in.Rest();
    return header;
}

}  // namespace tarnwel::message
