#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/clock.h"
#include "base/result.h"
#include "platform/crypto/p256.h"

// The operational certificates of Matter fabrics: the root, an intermediate and the nodes' own.
// They travel in a compact TLV form and are signed over the X.509 form that belongs to it.
namespace tarnwel::cert {

inline constexpr ErrorKind ErrMalformedCert{"cert: malformed certificate"};
inline constexpr ErrorKind ErrBadSignature{"cert: signature does not verify"};
inline constexpr ErrorKind ErrChain{"cert: chain does not validate"};
inline constexpr ErrorKind ErrUsage{"cert: usage not allowed"};
inline constexpr ErrorKind ErrValidity{"cert: outside its validity period"};
inline constexpr ErrorKind ErrWrongType{"cert: wrong certificate type"};

// Types of a name's attributes. 1 to 16 are texts, the rest are Matter's own numbers.
inline constexpr uint8_t CommonName = 1;
inline constexpr uint8_t DomainComponent = 16;
inline constexpr uint8_t NodeAttr = 17;
inline constexpr uint8_t FirmwareSigningAttr = 18;
inline constexpr uint8_t IcacAttr = 19;
inline constexpr uint8_t RcacAttr = 20;
inline constexpr uint8_t FabricAttr = 21;
inline constexpr uint8_t CatAttr = 22;  // CASE authenticated tag, 32 bits
inline constexpr uint8_t VidSignerAttr = 23;

struct Attr {
    uint8_t Type = 0;
    bool Printable = false;  // a text that is an X.509 PrintableString
    uint64_t Value = 0;
    std::string Text;

    bool IsMatter() const { return Type >= NodeAttr && Type <= VidSignerAttr; }
    bool operator==(const Attr&) const = default;
};

// A distinguished name. The order of its attributes counts.
struct DN {
    std::vector<Attr> Attrs;

    std::optional<uint64_t> Get(uint8_t type) const;  // the first number of this type
    std::vector<uint32_t> CATs() const;
    bool operator==(const DN&) const = default;
};

enum class Type : uint8_t { Unknown, Root, ICA, Node, FirmwareSigning, VidSigner };
std::string String(Type type);  // "root"

enum KeyUsageBit : uint16_t { DigitalSignature = 0x01, CertSign = 0x20, CrlSign = 0x40 };

enum KeyPurpose : uint8_t { ServerAuth = 1, ClientAuth = 2 };  // others go up to 6

struct BasicConstraints {
    bool IsCA = false;
    std::optional<uint8_t> PathLen;
};

using KeyID = std::array<uint8_t, 20>;

struct Cert {
    // At most 400 octets.
    static Result<Cert> Parse(ByteView octets);
    Result<Bytes> Marshal() const;

    Bytes SerialNumber;  // the content of a DER INTEGER, as received
    DN Issuer;
    uint32_t NotBefore = 0;  // seconds since the year 2000, UTC
    uint32_t NotAfter = 0;   // 0: never ends
    DN Subject;
    crypto::PointOctets PublicKey{};
    std::optional<BasicConstraints> Constraints;
    std::optional<uint16_t> KeyUsage;
    std::optional<std::vector<uint8_t>> ExtKeyUsage;  // KeyPurposes
    std::optional<KeyID> SubjectKeyID;
    std::optional<KeyID> AuthorityKeyID;
    std::vector<Bytes> FutureExtensions;  // each a whole X.509 Extension in DER
    crypto::RawSignature Signature{};

    cert::Type Type() const;  // derived from the subject
    std::optional<uint64_t> NodeID() const { return Subject.Get(NodeAttr); }
    std::optional<uint64_t> FabricID() const { return Subject.Get(FabricAttr); }
    WallTime Begins() const;  // NotBefore
    bool ValidAt(WallTime time) const;
    bool MaySign() const;  // whether it may sign other certificates

    Bytes TBS() const;   // the X.509 TBSCertificate, which the signature covers
    Bytes X509() const;  // the whole X.509 certificate
    void Sign(const crypto::P256Key& issuer);
    Result<void> CheckSignatureFrom(const crypto::PointOctets& issuer) const;

private:
    friend class parser;
    std::vector<uint8_t> extensionOrder() const;

    std::vector<uint8_t> arrived;  // the extensions' tags, in the order read
};

// Matter's usual signatures: ECDSA with SHA-256, as r and s.
crypto::RawSignature SignRaw(const crypto::P256Key& key, ByteView message);
// Fails with ErrBadSignature, or with crypto::ErrPoint for an invalid key.
Result<void> VerifyRaw(const crypto::PointOctets& key, ByteView message, ByteView signature);

// The time for checking certificates. None while the clock can't be right, so that the home works
// even then.
std::optional<WallTime> Today(const Clock& clock);

// Checks that `node` belongs to the fabric of `root`, through `intermediate` if there is one.
// Without a time (the board doesn't know it yet) validity periods are not checked.
Result<void> VerifyChain(const Cert& node, const Cert* intermediate, const Cert& root,
                         std::optional<WallTime> at);

// Checks that a root certificate can found a fabric.
Result<void> ValidateRoot(const Cert& root);

// The short name that a fabric has on the network.
uint64_t CompressedFabricID(const crypto::PointOctets& rootKey, uint64_t fabric);

}  // namespace tarnwel::cert
