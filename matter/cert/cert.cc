/*
 * Converts Matter certificates between their compact TLV form and Cert, and answers questions
 * about a Cert such as its type and validity. Parse checks the size, then a parser takes one
 * element after another from a single reader, so the order of its calls is the order of the
 * format. Marshal writes the fields in that same order. Extensions may come in different orders:
 * the parser records theirs in `arrived`, and extensionOrder plays it back when the certificate is
 * written again. Parsing judges the form only and doesn't verify the signature.
 */
#include "matter/cert/cert.h"

#include <algorithm>

#include "base/text.h"
#include "matter/cert/form.h"
#include "matter/tlv/encoding.h"

namespace tarnwel::cert {

namespace {

// Applies to the whole encoded certificate, and 400 itself still passes.
constexpr size_t maxSize = 400;

// All refusals share one error kind, so a caller can test for that and leave the detail to people.
Error malformed(std::string_view detail) { return Detailed(ErrMalformedCert, detail); }

Result<Attr> readAttribute(const tlv::Element& element) {
    if (element.Tag.Kind != tlv::TagKind::Context) return malformed("DN attribute tag");
    Attr attr;
    // The tag number carries two facts, the attribute's type and whether its text is a printable
    // string. They are separated here and joined again in writeName.
    attr.Type = element.Tag.Number & ~PrintableFlag;
    attr.Printable = (element.Tag.Number & PrintableFlag) != 0;
    if (attr.Type == 0 || attr.Type > VidSignerAttr) {
        return malformed(Format("DN attribute {}", element.Tag.Number));
    }
    if (!attr.IsMatter()) {
        if (element.Type != tlv::Type::String) return malformed("DN attribute must be a string");
        attr.Text = AsText(element.Data);
        return attr;
    }
    // The flag describes text, so a Matter attribute must not have it. writeName never writes it
    // for these, and the octets would change on the way back.
    if (element.Type != tlv::Type::Uint || attr.Printable) {
        return malformed("Matter DN attribute must be an unsigned integer");
    }
    // CATs cuts these values to 32 bits. After this check, the cut loses nothing from a parsed
    // certificate.
    if (attr.Type == CatAttr && element.Uint > 0xFFFFFFFF) {
        return malformed("CASE authenticated tag out of range");
    }
    attr.Value = element.Uint;
    return attr;
}

void writeName(tlv::Writer& to, uint8_t tag, const DN& name) {
    to.StartList(tag);
    for (const auto& attr : name.Attrs) {
        if (attr.IsMatter()) {
            to.Uint(attr.Type, attr.Value);
        } else {
            to.String(attr.Type | (attr.Printable ? PrintableFlag : 0), attr.Text);
        }
    }
    to.End();
}

// The optional field behind the tag must be filled, since it is read without a test.
// extensionOrder keeps this rule by listing only tags of fields that are present.
void writeExtension(tlv::Writer& to, const Cert& cert, uint8_t tag, size_t& future) {
    switch (tag) {
        case BasicConstraintsTag:
            to.StartStruct(tag);
            to.Bool(1, cert.Constraints->IsCA);
            // An absent path length differs from 0, which is written.
            if (cert.Constraints->PathLen) to.Uint(2, *cert.Constraints->PathLen);
            to.End();
            break;
        case KeyUsageTag: to.Uint(tag, *cert.KeyUsage); break;
        case ExtKeyUsageTag:
            to.StartArray(tag);
            for (const auto purpose : *cert.ExtKeyUsage) to.Uint(tlv::Anonymous, purpose);
            to.End();
            break;
        case SubjectKeyTag: to.OctetString(tag, *cert.SubjectKeyID); break;
        case AuthorityKeyTag: to.OctetString(tag, *cert.AuthorityKeyID); break;
        // Future extensions share one tag, so the tag can't tell which is meant. The caller's
        // counter moves on by one at each, across the calls.
        default: to.OctetString(tag, cert.FutureExtensions[future++]);
    }
}

}  // namespace

// The first match wins. Attributes with text are never found, because they have no number.
std::optional<uint64_t> DN::Get(uint8_t type) const {
    for (const auto& attr : Attrs) {
        if (attr.Type == type && attr.IsMatter()) return attr.Value;
    }
    return std::nullopt;
}

std::vector<uint32_t> DN::CATs() const {
    std::vector<uint32_t> tags;
    for (const auto& attr : Attrs) {
        // A name can hold several of these tags. All are collected in their order, where Get would
        // stop at the first.
        if (attr.Type == CatAttr) tags.push_back(static_cast<uint32_t>(attr.Value));
    }
    return tags;
}

std::string String(Type type) {
    // The place in this list is the value of the type, so a new type needs its name at the same
    // position.
    static constexpr std::array<const char*, 6> names{
        "unknown", "root", "ICA", "node", "firmware signing", "VID signer"};
    return names[static_cast<size_t>(type)];
}

// The first attribute that identifies a kind decides. Others are passed over, so a common name
// ahead of the node's number still gives Node.
cert::Type Cert::Type() const {
    for (const auto& attr : Subject.Attrs) {
        switch (attr.Type) {
            case NodeAttr: return Type::Node;
            case FirmwareSigningAttr: return Type::FirmwareSigning;
            case IcacAttr: return Type::ICA;
            case RcacAttr: return Type::Root;
            case VidSignerAttr: return Type::VidSigner;
            default: break;
        }
    }
    return Type::Unknown;
}

WallTime Cert::Begins() const { return epoch + std::chrono::seconds(NotBefore); }

bool Cert::ValidAt(WallTime time) const {
    // Parts of a second are dropped, so with NotAfter 100 a time of 100.9 seconds is still valid.
    // Both limits belong to the period, and a NotAfter of 0 means no end.
    const auto seconds = std::chrono::duration_cast<std::chrono::seconds>(time - epoch).count();
    return seconds >= NotBefore && (NotAfter == 0 || seconds <= NotAfter);
}

bool Cert::MaySign() const {
    // Both extensions must agree. A missing key usage counts as no permission.
    return Constraints && Constraints->IsCA && (KeyUsage.value_or(0) & CertSign) != 0;
}

// Gives one tag for each extension that is present, first in the order of arrival and then in the
// fixed order below. If key usage arrived before the constraints and a subject key was added
// later, the result is key usage, constraints, subject key.
std::vector<uint8_t> Cert::extensionOrder() const {
    std::vector<uint8_t> missing;
    if (Constraints) missing.push_back(BasicConstraintsTag);
    if (KeyUsage) missing.push_back(KeyUsageTag);
    if (ExtKeyUsage) missing.push_back(ExtKeyUsageTag);
    if (SubjectKeyID) missing.push_back(SubjectKeyTag);
    if (AuthorityKeyID) missing.push_back(AuthorityKeyTag);
    // The tag goes in once for each future extension, so that several can be placed.
    missing.insert(missing.end(), FutureExtensions.size(), FutureTag);

    std::vector<uint8_t> order;
    for (const auto tag : arrived) {
        const auto found = std::ranges::find(missing, tag);
        // A field may have been emptied since it was parsed, and its tag is then skipped.
        if (found == missing.end()) continue;
        // Each find uses up its entry. What remains after the loop has not been placed yet.
        missing.erase(found);
        order.push_back(tag);
    }
    // A Cert that was never parsed has no order of arrival, so all its extensions come from here.
    order.insert(order.end(), missing.begin(), missing.end());
    return order;
}

Result<Bytes> Cert::Marshal() const {
    tlv::Writer to;
    to.StartStruct();
    to.OctetString(1, SerialNumber);
    // The parser accepts only 1 for this and for the two key fields below.
    to.Uint(2, 1);  // ECDSA with SHA-256
    writeName(to, 3, Issuer);
    to.Uint(4, NotBefore);
    to.Uint(5, NotAfter);
    writeName(to, 6, Subject);
    to.Uint(7, 1);  // elliptic curve
    to.Uint(8, 1);  // P-256
    to.OctetString(9, PublicKey);
    to.StartList(10);
    // Starts at the first future extension and lives through the loop, so they are written in
    // their stored order.
    size_t future = 0;
    for (const auto tag : extensionOrder()) writeExtension(to, *this, tag, future);
    to.End();
    to.OctetString(11, Signature);
    to.End();
    return to.Finish();
}

// Reads a certificate element by element: they all come in one order.
class parser {
public:
    explicit parser(ByteView octets) : reader(octets) {}

    Result<Cert> Read();

private:
    Result<tlv::Element> next();
    Result<tlv::Element> expect(uint8_t number, tlv::Type type);
    Result<void> expectEnd();
    Result<void> expectOne(uint8_t number, const char* what);
    Result<uint32_t> readTime(uint8_t number);
    Result<DN> readName(uint8_t number);
    Result<void> readExtensions(Cert& cert);
    Result<void> readExtension(const tlv::Element& element, Cert& cert);
    Result<BasicConstraints> readConstraints();
    Result<std::vector<uint8_t>> readPurposes();

    // Its position is the parser's whole progress: each method goes on where the last one stopped.
    tlv::Reader reader;
};

Result<Cert> Cert::Parse(ByteView octets) {
    // Comes before any element is read, so oversized input costs no parsing.
    if (octets.size() > maxSize) {
        return malformed(Format("{} bytes, limit {}", octets.size(), maxSize));
    }
    return parser(octets).Read();
}

Result<Cert> parser::Read() {
    const auto start = reader.Next();
    if (!start || start->Type != tlv::Type::Struct || start->Tag != tlv::Anonymous) {
        return malformed("no anonymous structure");
    }
    Cert cert;
    TRY(const auto serial, expect(1, tlv::Type::Octets));
    cert.SerialNumber = Copy(serial.Data);
    TRY(expectOne(2, "signature algorithm"));
    TRY(cert.Issuer, readName(3));
    TRY(cert.NotBefore, readTime(4));
    TRY(cert.NotAfter, readTime(5));
    TRY(cert.Subject, readName(6));
    TRY(expectOne(7, "public key algorithm"));
    TRY(expectOne(8, "curve"));
    // Key and signature stay as elements until their sizes are checked below, because the arrays
    // in Cert have fixed lengths.
    TRY(const auto key, expect(9, tlv::Type::Octets));
    TRY(readExtensions(cert));
    TRY(const auto signature, expect(11, tlv::Type::Octets));
    TRY(expectEnd());
    // The end above closes the outer structure, and nothing may follow it.
    if (!reader.AtEnd()) return malformed("trailing data");

    // The size is compared first, so that there is a first octet to look at.
    if (key.Data.size() != cert.PublicKey.size() || key.Data[0] != 0x04) {
        return malformed("public key is not an uncompressed P-256 point");
    }
    if (signature.Data.size() != cert.Signature.size()) {
        return malformed(Format("signature is {} bytes", signature.Data.size()));
    }
    // A NotAfter of 0 has no end and is exempt. Equal times are refused too.
    if (cert.NotAfter != 0 && cert.NotAfter <= cert.NotBefore) {
        return malformed("NotBefore is not before NotAfter");
    }
    std::ranges::copy(key.Data, cert.PublicKey.begin());
    std::ranges::copy(signature.Data, cert.Signature.begin());
    return cert;
}

Result<tlv::Element> parser::next() {
    auto element = reader.Next();
    // Turns a reader's error into a malformed certificate and keeps its text as the detail.
    if (!element) return malformed(element.error().Text());
    return element;
}

Result<tlv::Element> parser::expect(uint8_t number, tlv::Type type) {
    TRY(auto element, next());
    // Tag and type must both fit, so a missing, misplaced or repeated field is noticed at the
    // first element out of place.
    if (element.Tag != tlv::Context(number) || element.Type != type) {
        return malformed(Format("want {} {}, got {} {}", number, String(type), element.Tag.String(),
                                String(element.Type)));
    }
    return element;
}

Result<void> parser::expectEnd() {
    const auto element = reader.Next();
    // A further field, an unreadable element and the end of the input are all reported alike.
    if (!element || element->Type != tlv::Type::End) return malformed("container not closed");
    return {};
}

Result<void> parser::expectOne(uint8_t number, const char* what) {
    TRY(const auto element, expect(number, tlv::Type::Uint));
    if (element.Uint != 1) return malformed(what);
    return {};
}

Result<uint32_t> parser::readTime(uint8_t number) {
    TRY(const auto element, expect(number, tlv::Type::Uint));
    // Must come before the cast, which would turn 0x100000000 into 0.
    if (element.Uint > 0xFFFFFFFF) return malformed("time out of range");
    return static_cast<uint32_t>(element.Uint);
}

Result<DN> parser::readName(uint8_t number) {
    TRY(expect(number, tlv::Type::List));
    DN name;
    for (;;) {
        TRY(const auto element, next());
        // The end of the list arrives as an element too. It must be caught before readAttribute,
        // which would refuse it.
        if (element.Type == tlv::Type::End) break;
        TRY(auto attr, readAttribute(element));
        name.Attrs.push_back(std::move(attr));
    }
    if (name.Attrs.empty()) return malformed("empty DN");
    return name;
}

Result<void> parser::readExtensions(Cert& cert) {
    TRY(expect(10, tlv::Type::List));
    for (;;) {
        TRY(const auto element, next());
        if (element.Type == tlv::Type::End) return {};
        if (element.Tag.Kind != tlv::TagKind::Context) return malformed("extension tag");
        const auto tag = static_cast<uint8_t>(element.Tag.Number);
        const auto& seen = cert.arrived;
        // Only the future tag may repeat. For the others a second one would overwrite the first,
        // and `arrived` would no longer match the fields.
        if (tag != FutureTag && std::ranges::find(seen, tag) != seen.end()) {
            return malformed(Format("duplicate extension {}", tag));
        }
        cert.arrived.push_back(tag);
        TRY(readExtension(element, cert));
    }
}

Result<void> parser::readExtension(const tlv::Element& element, Cert& cert) {
    const auto is = [&](uint8_t tag, tlv::Type type) {
        return element.Tag.Number == tag && element.Type == type;
    };
    // Number, type and, where it matters, range or size are tested together. A known extension
    // with unsuitable content therefore ends in the last branch, like an unknown one: key usage
    // 0x200 is refused there.
    if (is(BasicConstraintsTag, tlv::Type::Struct)) {
        // This call also takes the end of the inner structure, so the loop in readExtensions goes
        // on with the next extension. readPurposes does the same for its array.
        TRY(cert.Constraints, readConstraints());
    } else if (is(KeyUsageTag, tlv::Type::Uint) && element.Uint <= 0x1FF) {
        cert.KeyUsage = static_cast<uint16_t>(element.Uint);
    } else if (is(ExtKeyUsageTag, tlv::Type::Array)) {
        TRY(cert.ExtKeyUsage, readPurposes());
    } else if ((is(SubjectKeyTag, tlv::Type::Octets) || is(AuthorityKeyTag, tlv::Type::Octets)) &&
               element.Data.size() == std::tuple_size_v<KeyID>) {
        auto& id = element.Tag.Number == SubjectKeyTag ? cert.SubjectKeyID : cert.AuthorityKeyID;
        // emplace gives the optional its array before the copy fills it. The size was checked in
        // the condition.
        std::ranges::copy(element.Data, id.emplace().begin());
    } else if (is(FutureTag, tlv::Type::Octets)) {
        // Only a failure matters here. The answer itself is not stored, and the octets are kept
        // unchanged for Marshal.
        const auto critical = futureCritical(element.Data);
        if (!critical) return malformed(Format("future extension: {}", critical.error()));
        cert.FutureExtensions.push_back(Copy(element.Data));
    } else {
        return malformed(
            Format("extension {} as {}", element.Tag.Number, tlv::String(element.Type)));
    }
    return {};
}

Result<BasicConstraints> parser::readConstraints() {
    BasicConstraints constraints;
    // The flag must be present even when it is false.
    TRY(const auto isCA, expect(1, tlv::Type::Bool));
    constraints.IsCA = isCA.Bool;
    // Either the structure ends here or a path length follows, so expect can't be used.
    TRY(const auto length, next());
    if (length.Type == tlv::Type::End) return constraints;
    // A path length above 255 is refused, since the cast below would cut it.
    if (length.Tag != tlv::Context(2) || length.Type != tlv::Type::Uint || length.Uint > 0xFF) {
        return malformed("path length constraint");
    }
    constraints.PathLen = static_cast<uint8_t>(length.Uint);
    TRY(expectEnd());
    return constraints;
}

Result<std::vector<uint8_t>> parser::readPurposes() {
    std::vector<uint8_t> purposes;
    for (;;) {
        TRY(const auto element, next());
        // An empty array gives an empty list, which is not the same as no extension: Marshal
        // writes the empty array again.
        if (element.Type == tlv::Type::End) return purposes;
        // The range test also keeps the cast below from changing a value.
        if (element.Type != tlv::Type::Uint || element.Uint < 1 || element.Uint > 6) {
            return malformed("extended key usage");
        }
        purposes.push_back(static_cast<uint8_t>(element.Uint));
    }
}

}  // namespace tarnwel::cert
