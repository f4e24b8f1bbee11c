#include "matter/cert/cert.h"

#include <algorithm>
#include <array>

#include "matter/cert/form.h"
#include "matter/tlv/writer.h"

namespace tarnwel::cert {

std::optional<uint64_t> DN::Get(uint8_t type) const {
    for (const auto& attr : Attrs) {
        if (attr.Type == type && attr.IsMatter()) return attr.Value;
    }
    return std::nullopt;
}

std::vector<uint32_t> DN::CATs() const {
    std::vector<uint32_t> tags;
    for (const auto& attr : Attrs) {
        if (attr.Type == CatAttr) tags.push_back(static_cast<uint32_t>(attr.Value));
    }
    return tags;
}

std::string String(Type type) {
    static constexpr std::array<const char*, 6> names{
        "unknown", "root", "ICA", "node", "firmware signing", "VID signer"};
    return names[static_cast<size_t>(type)];
}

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
    const auto seconds = std::chrono::duration_cast<std::chrono::seconds>(time - epoch).count();
    return seconds >= NotBefore && (NotAfter == 0 || seconds <= NotAfter);
}

bool Cert::MaySign() const {
    return Constraints && Constraints->IsCA && (KeyUsage.value_or(0) & CertSign) != 0;
}

std::vector<uint8_t> Cert::extensionOrder() const {
    std::vector<uint8_t> missing;
    if (Constraints) missing.push_back(BasicConstraintsTag);
    if (KeyUsage) missing.push_back(KeyUsageTag);
    if (ExtKeyUsage) missing.push_back(ExtKeyUsageTag);
    if (SubjectKeyID) missing.push_back(SubjectKeyTag);
    if (AuthorityKeyID) missing.push_back(AuthorityKeyTag);
    missing.insert(missing.end(), FutureExtensions.size(), FutureTag);

    std::vector<uint8_t> order;
    for (const auto tag : arrived) {
        const auto found = std::find(missing.begin(), missing.end(), tag);
        if (found == missing.end()) continue;
        missing.erase(found);
        order.push_back(tag);
    }
    order.insert(order.end(), missing.begin(), missing.end());
    return order;
}

namespace {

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

void writeExtension(tlv::Writer& to, const Cert& cert, uint8_t tag, size_t& future) {
    switch (tag) {
        case BasicConstraintsTag:
            to.StartStruct(tag);
            to.Bool(1, cert.Constraints->IsCA);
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
        default: to.OctetString(tag, cert.FutureExtensions[future++]);
    }
}

}  // namespace

Result<Bytes> Cert::Marshal() const {
    tlv::Writer to;
    to.StartStruct();
    to.OctetString(1, SerialNumber);
    to.Uint(2, 1);  // ECDSA with SHA-256
    writeName(to, 3, Issuer);
    to.Uint(4, NotBefore);
    to.Uint(5, NotAfter);
    writeName(to, 6, Subject);
    to.Uint(7, 1);  // elliptic curve
    to.Uint(8, 1);  // P-256
    to.OctetString(9, PublicKey);
    to.StartList(10);
    size_t future = 0;
    for (const auto tag : extensionOrder()) writeExtension(to, *this, tag, future);
    to.End();
    to.OctetString(11, Signature);
    to.End();
    return to.Finish();
}

}  // namespace tarnwel::cert
