/*
 * Checks a set of attestation files, signs with the device's key, and builds the two TLV
 * structures that are signed during commissioning. A Credentials comes out of credentialsIn only
 * after key, device certificate and issuer certificate have been matched. Both structures come
 * from one helper that checks the sizes, and Sign then joins the result with the session's
 * challenge.
 */
#include "matter/attest/attest.h"

#include <algorithm>
#include <functional>

#include "base/text.h"
#include "matter/attest/files.h"
#include "matter/cert/cert.h"
#include "matter/tlv/encoding.h"
#include "platform/crypto/x509.h"

namespace tarnwel::attest {

namespace {

constexpr size_t nonceLength = 32;
constexpr size_t maxSize = 900;

// The last numbers of the object identifiers of two attributes in a certificate's names.
constexpr uint8_t vendorAttribute = 1;
constexpr uint8_t productAttribute = 2;

// Such an attribute holds four hexadecimal digits. The issuer's name may have it too, and comes
// first, but must then say the same.
Result<uint16_t> numberIn(ByteView certificate, uint8_t which) {
    // The two attributes differ only in this last octet.
    const Bytes attribute{0x06, 0x0A, 0x2B, 0x06, 0x01, 0x04, 0x01, 0x82, 0xA2, 0x7C, 0x02, which};
    const auto found =
        std::search(certificate.begin(), certificate.end(), attribute.begin(), attribute.end());
    // Without a match the search gives the end, so this view is empty and the size test below
    // leads to the error.
    const auto value = certificate.subspan(found - certificate.begin());
    constexpr size_t digits = 14;  // after the attribute, and the text's type and length
    // The size is tested before the cut: twelve octets of attribute, two of type and length and
    // four digits need 18. The text "12AB" becomes the number 0x12AB.
    const auto number =
        value.size() < digits + 4 ? std::nullopt : ParseHex(AsText(value.subspan(digits, 4)));
    if (!number) return Error("attest: dac.der names no vendor and product");
    return ReadBig<uint16_t>(*number);
}

// Writes the parts that both structures share under tags 1 and 2. The callback adds the rest from
// tag 3 on, before the structure is closed.
Result<Bytes> elements(ByteView first, ByteView nonce,
                       const std::function<void(tlv::Writer&)>& others) {
    if (first.empty() || nonce.size() != nonceLength) return ErrMissingValue;
    tlv::Writer to;
    to.StartStruct();
    to.OctetString(1, first);
    to.OctetString(2, nonce);
    others(to);
    to.End();
    TRY(auto octets, to.Finish());
    // The limit counts the whole structure, with its tags and lengths, and 900 itself still
    // passes.
    if (octets.size() > maxSize) return Error("attest: elements longer than 900 bytes");
    return octets;
}

void writeUnlessEmpty(tlv::Writer& to, uint8_t tag, ByteView value) {
    // An empty value and an omitted argument thus give the same octets.
    if (!value.empty()) to.OctetString(tag, value);
}

}  // namespace

// Controllers only report "attestation failed", so mistakes in the files are named here.
Result<Credentials> credentialsIn(const files& folder) {
    const auto key = crypto::P256Key::FromPem(AsText(folder.Key));
    if (!key) return Wrap("attest: bad development key", key.error());
    const auto device = crypto::Certificate::Parse(folder.DAC);
    if (!device) return Wrap("attest: dac.der", device.error());
    const auto issuer = crypto::Certificate::Parse(folder.PAI);
    if (!issuer) return Wrap("attest: pai.der", issuer.error());
    // With a key of another certificate, each signature would fail at the controller, far from its
    // cause.
    if (!Equal(device->PublicPoint, key->Public())) {
        return Error("attest: dac-key.pem is not the key of dac.der");
    }
    // The link is tested by key identifier: dac.der must name the key of pai.der as its issuer's.
    if (device->AuthorityKeyId != issuer->SubjectKeyId) {
        return Error("attest: pai.der has not issued dac.der");
    }
    TRY(const auto vendor, numberIn(folder.DAC, vendorAttribute));
    TRY(const auto product, numberIn(folder.DAC, productAttribute));
    // The folder holds only views, so the octets are copied and the result can outlive them.
    return Credentials{.DAC = Copy(folder.DAC),
                       .PAI = Copy(folder.PAI),
                       .CD = Copy(folder.CD),
                       .Key = *key,
                       .VendorID = vendor,
                       .ProductID = product};
}

Result<Credentials> BuiltIn() { return credentialsIn(builtIn); }

crypto::RawSignature Credentials::Sign(ByteView elements, ByteView challenge) const {
    // The elements come first and the challenge follows without a separator. A verifier must join
    // them in the same way.
    Bytes message = Copy(elements);
    Append(message, challenge);
    return cert::SignRaw(Key, message);
}

Result<Bytes> AttestationElements(ByteView declaration, ByteView nonce, uint32_t timestamp,
                                  ByteView firmware) {
    return elements(declaration, nonce, [&](tlv::Writer& to) {
        // The timestamp is written even when it is 0, unlike the firmware information.
        to.Uint(3, timestamp);
        writeUnlessEmpty(to, 4, firmware);
    });
}

Result<Bytes> NOCSRElements(ByteView request, ByteView nonce, ByteView reserved1,
                            ByteView reserved2, ByteView reserved3) {
    return elements(request, nonce, [&](tlv::Writer& to) {
        // Each tag belongs to its argument: when reserved1 is empty, reserved2 still gets tag 4.
        writeUnlessEmpty(to, 3, reserved1);
        writeUnlessEmpty(to, 4, reserved2);
        writeUnlessEmpty(to, 5, reserved3);
    });
}

crypto::P256Key NewOperationalKey() { return crypto::P256Key::Generate(); }

// The subject is the same for each node, so requests differ by key and signature.
Bytes CSR(const crypto::P256Key& key) { return crypto::MakeSigningRequest(key, "CSA"); }

}  // namespace tarnwel::attest
