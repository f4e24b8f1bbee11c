#include "matter/attest/attest.h"

#include <algorithm>
#include <functional>

#include "base/text.h"
#include "matter/attest/files.h"
#include "matter/tlv/writer.h"
#include "platform/crypto/x509.h"

namespace tarnwel::attest {

namespace {

constexpr size_t nonceLength = 32;
constexpr size_t longest = 900;

// The vendor (1) or product (2) in a certificate's name: Matter's attribute of that number holds
// four hexadecimal digits.
Result<uint16_t> numberIn(ByteView certificate, uint8_t which) {
    const Bytes attribute{0x06, 0x0A, 0x2B, 0x06, 0x01, 0x04, 0x01, 0x82, 0xA2, 0x7C, 0x02, which};
    const auto found =
        std::search(certificate.begin(), certificate.end(), attribute.begin(), attribute.end());
    const auto value = certificate.subspan(found - certificate.begin());
    constexpr size_t digits = 14;  // after the attribute, and the text's type and length
    Bytes number;
    if (value.size() < digits + 4 || !ParseHex(AsText(value.subspan(digits, 4)), number)) {
        return Error("attest: the device's certificate names no vendor and product");
    }
    return ReadBig<uint16_t>(number);
}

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
    if (octets.size() > longest) return Error("attest: elements longer than 900 bytes");
    return octets;
}

void writeUnlessEmpty(tlv::Writer& to, uint8_t tag, ByteView value) {
    if (!value.empty()) to.OctetString(tag, value);
}

}  // namespace

Result<Credentials> BuiltIn() {
    const auto key = crypto::P256Key::FromPem(AsText(builtIn.Key));
    if (!key) return Wrap("attest: bad development key", key.error());
    TRY(const auto vendor, numberIn(builtIn.DAC, 1));
    TRY(const auto product, numberIn(builtIn.DAC, 2));
    return Credentials{.DAC = Copy(builtIn.DAC),
                       .PAI = Copy(builtIn.PAI),
                       .CD = Copy(builtIn.CD),
                       .Key = *key,
                       .VendorID = vendor,
                       .ProductID = product};
}

Result<Bytes> AttestationElements(ByteView declaration, ByteView nonce, uint32_t timestamp,
                                  ByteView firmware) {
    return elements(declaration, nonce, [&](tlv::Writer& to) {
        to.Uint(3, timestamp);
        writeUnlessEmpty(to, 4, firmware);
    });
}

Result<Bytes> NOCSRElements(ByteView request, ByteView nonce, ByteView reserved1,
                            ByteView reserved2, ByteView reserved3) {
    return elements(request, nonce, [&](tlv::Writer& to) {
        writeUnlessEmpty(to, 3, reserved1);
        writeUnlessEmpty(to, 4, reserved2);
        writeUnlessEmpty(to, 5, reserved3);
    });
}

Bytes CSR(const crypto::P256Key& key) { return crypto::MakeSigningRequest(key, "CSA"); }

}  // namespace tarnwel::attest
