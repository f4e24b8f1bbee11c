/*
 * Rebuilds the X.509 form of a certificate from its fields and signs or verifies it. TBS joins the
 * signed part from the small builders above it, each of which returns a finished DER element for
 * the next one to wrap; Sign and CheckSignatureFrom work on those octets, and X509 adds the
 * signature to them. Any change in order, string type or omitted default alters the octets, and
 * signatures made over the old ones no longer verify. futureCritical goes the other way and reads
 * an extension that is kept in DER.
 */
#include <algorithm>
#include <bit>
#include <string>

#include "base/text.h"
#include "matter/cert/cert.h"
#include "matter/cert/form.h"

// The issuer signed the X.509 form, so what is built here must match it octet for octet.
namespace tarnwel::cert {

namespace {

// The little of ASN.1's distinguished encoding that certificates need.
namespace der {

constexpr uint8_t Boolean = 0x01;
constexpr uint8_t Integer = 0x02;
constexpr uint8_t BitString = 0x03;
constexpr uint8_t OctetString = 0x04;
constexpr uint8_t ObjectID = 0x06;
constexpr uint8_t Utf8String = 0x0C;
constexpr uint8_t PrintableString = 0x13;
constexpr uint8_t Ia5String = 0x16;
constexpr uint8_t UtcTime = 0x17;
constexpr uint8_t GeneralizedTime = 0x18;
constexpr uint8_t Sequence = 0x30;
constexpr uint8_t Set = 0x31;

// An element whose content is the parts, joined; at most 65535 octets.
Bytes Make(uint8_t type, std::initializer_list<ByteView> parts) {
    // The parts are views, often of temporaries such as Bytes{0}. Those live until the caller's
    // whole expression ends, and by then the octets have been copied into the element.
    size_t length = 0;
    for (const auto part : parts) length += part.size();

    Bytes element{type};
    element.reserve(length + 4);
    // DER demands the shortest form of a length: 127 is a single 7F, 128 is 81 80, and 256 is 82
    // 01 00.
    if (length > 0xFF) {
        element.push_back(0x82);
        element.push_back(static_cast<uint8_t>(length >> 8));
    } else if (length > 0x7F) {
        element.push_back(0x81);
    }
    element.push_back(static_cast<uint8_t>(length));
    for (const auto part : parts) Append(element, part);
    return element;
}

// Takes the element at the start of `from` and gives its content, or false when there is none of
// this type.
bool Take(ByteView& from, uint8_t type, ByteView& content) {
    if (from.size() < 2 || from[0] != type) return false;
    size_t length = from[1];
    size_t head = 2;
    if (length >= 0x80) {  // the length is in the next octet, or the next two
        head += length - 0x80;
        // A first octet of 0x80, an indefinite length, leaves `head` at 2 and is refused, as DER
        // has no such form.
        if (length > 0x82 || head == 2 || from.size() < head) return false;
        length = head == 3 ? from[2] : ReadBig<uint16_t>(from.subspan(2));
    }
    // `head` is no more than the size by now, so the subtraction can't wrap around.
    if (from.size() - head < length) return false;
    content = from.subspan(head, length);
    from = from.subspan(head + length);
    return true;
}

}  // namespace der

using der::Make;

Bytes oid(std::initializer_list<uint8_t> content) {
    // The content is already encoded: the first octet joins two arcs (0x2A is 1.2), and larger
    // arcs take seven bits an octet, so 86 48 is 6 * 128 + 72 = 840.
    return Make(der::ObjectID, {ByteView(content.begin(), content.size())});
}

Bytes sequence(std::initializer_list<ByteView> parts) { return Make(der::Sequence, parts); }

Bytes signatureAlgorithm() {  // ecdsa-with-SHA256
    return sequence({oid({0x2A, 0x86, 0x48, 0xCE, 0x3D, 0x04, 0x03, 0x02})});
}

Bytes attributeType(uint8_t type) {
    static constexpr uint8_t standard[] = {3, 4, 5, 6, 7, 8, 10, 11, 12, 41, 42, 43, 44, 46, 65};
    if (type >= NodeAttr) {
        // Matter's own attributes are numbered from 1 in the order of their types, so NodeAttr
        // itself gets arc 1.
        const auto arc = static_cast<uint8_t>(type - NodeAttr + 1);
        return oid({0x2B, 0x06, 0x01, 0x04, 0x01, 0x82, 0xA2, 0x7C, 0x01, arc});
    }
    if (type == DomainComponent) {
        return oid({0x09, 0x92, 0x26, 0x89, 0x93, 0xF2, 0x2C, 0x64, 0x01, 0x19});
    }
    return oid({0x55, 0x04, standard[type - 1]});
}

Bytes attributeValue(const Attr& attr) {
    if (attr.Type == CatAttr) {
        // The number is written as text, in upper case and padded with zeros: eight digits here,
        // 16 for the other Matter attributes. A value of 0x1B in the latter is 000000000000001B.
        return Make(der::Utf8String, {AsBytes(Format("{:08X}", attr.Value))});
    }
    if (attr.IsMatter()) return Make(der::Utf8String, {AsBytes(Format("{:016X}", attr.Value))});
    const uint8_t type = attr.Type == DomainComponent ? der::Ia5String
                         : attr.Printable             ? der::PrintableString
                                                      : der::Utf8String;
    return Make(type, {AsBytes(attr.Text)});
}

Bytes nameOf(const DN& name) {
    Bytes parts;
    for (const auto& attr : name.Attrs) {
        // Each attribute gets a SET of its own, in the order of the list, since the order is part
        // of the name.
        Append(parts, Make(der::Set, {sequence({attributeType(attr.Type), attributeValue(attr)})}));
    }
    return sequence({parts});
}

// 0 stands for X.509's "no well-defined date", at the beginning of a validity too.
Bytes timeOf(uint32_t seconds) {
    if (seconds == 0) return Make(der::GeneralizedTime, {AsBytes("99991231235959Z")});
    const WallTime time = epoch + std::chrono::seconds(seconds);
    const auto day = std::chrono::floor<std::chrono::days>(time);
    const std::chrono::year_month_day date(day);
    const std::chrono::hh_mm_ss clock(std::chrono::floor<std::chrono::seconds>(time - day));
    const int year = static_cast<int>(date.year());
    const auto rest = Format("{:02}{:02}{:02}{:02}{:02}Z", static_cast<unsigned>(date.month()),
                             static_cast<unsigned>(date.day()), clock.hours().count(),
                             clock.minutes().count(), clock.seconds().count());
    // X.509 writes years up to 2049 with two digits and later ones with four. 86400 seconds, which
    // is 2 January 2000, gives 000102000000Z. 32 bits of seconds end in 2136, so four digits are
    // enough.
    if (year >= 2050) {
        return Make(der::GeneralizedTime, {AsBytes(Format("{}", year)), AsBytes(rest)});
    }
    return Make(der::UtcTime, {AsBytes(Format("{:02}", year % 100)), AsBytes(rest)});
}

// A BIT STRING starts at the highest bit of its octets. Its first octet counts the unused bits at
// the end.
Bytes keyUsageOf(uint16_t usage) {
    Bytes content{0};
    // Usage bit 0 becomes the highest bit of the first octet. 0x0060 turns into 0x06 with one
    // unused bit, so the content is 01 06. Each round overwrites the count, and the last octet,
    // which is never 0, decides it.
    for (; usage != 0; usage >>= 8) {
        uint8_t octet = 0;
        for (int bit = 0; bit < 8; bit++) octet |= (usage >> bit & 1) << (7 - bit);
        content.push_back(octet);
        content[0] = static_cast<uint8_t>(std::countr_zero(octet));
    }
    return Make(der::BitString, {content});
}

Bytes constraintsOf(const BasicConstraints& constraints) {
    Bytes content;
    // DER leaves out a value that equals its default, so a false is not written.
    if (constraints.IsCA) Append(content, Make(der::Boolean, {Bytes{0xFF}}));
    if (constraints.PathLen) {
        const uint8_t length = *constraints.PathLen;
        // From 0x80 on, the octet alone would read as a negative number: 200 becomes 00 C8.
        Append(content, Make(der::Integer, {length < 0x80 ? Bytes{length} : Bytes{0, length}}));
    }
    return sequence({content});
}

Bytes purposesOf(const std::vector<uint8_t>& purposes) {
    static constexpr uint8_t arcs[] = {1, 2, 3, 4, 8, 9};
    Bytes content;
    for (const auto purpose : purposes) {
        // Purposes are numbered from 1 to 6, and a number outside that range must not get here.
        // Purpose 5 maps to arc 8.
        Append(content, oid({0x2B, 0x06, 0x01, 0x05, 0x05, 0x07, 0x03, arcs[purpose - 1]}));
    }
    return sequence({content});
}

Bytes extension(uint8_t arc, bool critical, ByteView value) {
    // An extension that isn't critical has no flag at all, as false is the default; the empty part
    // adds nothing.
    const Bytes flag = critical ? Make(der::Boolean, {Bytes{0xFF}}) : Bytes{};
    return sequence({oid({0x55, 0x1D, arc}), flag, Make(der::OctetString, {value})});
}

Bytes extensionOf(const Cert& cert, uint8_t tag, size_t& future) {
    switch (tag) {
        case BasicConstraintsTag: return extension(0x13, true, constraintsOf(*cert.Constraints));
        case KeyUsageTag: return extension(0x0F, true, keyUsageOf(*cert.KeyUsage));
        case ExtKeyUsageTag: return extension(0x25, true, purposesOf(*cert.ExtKeyUsage));
        case SubjectKeyTag:
            return extension(0x0E, false, Make(der::OctetString, {*cert.SubjectKeyID}));
        case AuthorityKeyTag:
            return extension(0x23, false, sequence({Make(0x80, {*cert.AuthorityKeyID})}));
        // Any other tag stands for the next extension kept whole. `future` lives in TBS across the
        // calls, so the second such tag gets the second extension.
        default: return cert.FutureExtensions[future++];
    }
}

Bytes publicKeyInfo(const crypto::PointOctets& key) {
    const auto algorithm = sequence({oid({0x2A, 0x86, 0x48, 0xCE, 0x3D, 0x02, 0x01}),
                                     oid({0x2A, 0x86, 0x48, 0xCE, 0x3D, 0x03, 0x01, 0x07})});
    // The zero says that no bits of the last octet are unused.
    return sequence({algorithm, Make(der::BitString, {Bytes{0}, key})});
}

}  // namespace

Bytes Cert::TBS() const {
    Bytes extensions;
    size_t future = 0;
    // The extensions are written in the certificate's own order, not a fixed one, because the
    // signature covers it. The order may name only fields that are set: extensionOf reads them
    // without a test.
    for (const auto tag : extensionOrder()) Append(extensions, extensionOf(*this, tag, future));

    // Versions count from 0, so 2 means version 3.
    const auto version3 = Make(0xA0, {Make(der::Integer, {Bytes{2}})});
    return sequence({version3, Make(der::Integer, {SerialNumber}), signatureAlgorithm(),
                     nameOf(Issuer), sequence({timeOf(NotBefore), timeOf(NotAfter)}),
                     nameOf(Subject), publicKeyInfo(PublicKey),
                     Make(0xA3, {sequence({extensions})})});
}

Bytes Cert::X509() const {
    return sequence({TBS(), signatureAlgorithm(),
                     Make(der::BitString, {Bytes{0}, crypto::SignatureToDer(Signature)})});
}

// Set all other fields before this: a later change to one of them makes the signature fail.
void Cert::Sign(const crypto::P256Key& issuer) { Signature = SignRaw(issuer, TBS()); }

// A DER INTEGER whose first bit is set is negative, so X.509 puts a zero before such a serial
// number. Some controllers sign it with that zero but send it without.
Result<void> Cert::CheckSignatureFrom(const crypto::PointOctets& issuer) const {
    auto checked = VerifyRaw(issuer, TBS(), Signature);
    // Only a serial number with its first bit set gets a second try, such as 9C 01 as 00 9C 01.
    // The zero goes into a copy, so the certificate keeps the number as it was received.
    if (checked || SerialNumber.empty() || SerialNumber.front() < 0x80) return checked;
    Cert padded = *this;
    padded.SerialNumber.insert(padded.SerialNumber.begin(), 0);
    return VerifyRaw(issuer, padded.TBS(), Signature);
}

crypto::RawSignature SignRaw(const crypto::P256Key& key, ByteView message) {
    return key.Sign(message);
}

Result<void> VerifyRaw(const crypto::PointOctets& key, ByteView message, ByteView signature) {
    if (crypto::VerifyP256(key, message, signature)) return {};
    // A key that isn't a valid point gives its own error; only with a good key is the signature to
    // blame.
    TRY(crypto::Point::Parse(key));
    return ErrBadSignature;
}

Result<bool> futureCritical(ByteView extension) {
    ByteView rest;
    if (!der::Take(extension, der::Sequence, rest) || !extension.empty()) {
        return Error("not a SEQUENCE");
    }
    ByteView content;
    if (!der::Take(rest, der::ObjectID, content)) return Error("no OID");
    // The flag is optional. When it is absent, Take leaves `rest` where it was, and the value is
    // read from the same place.
    const bool critical =
        der::Take(rest, der::Boolean, content) && content.size() == 1 && content[0] != 0;
    if (!der::Take(rest, der::OctetString, content) || !rest.empty()) return Error("no value");
    return critical;
}

}  // namespace tarnwel::cert
