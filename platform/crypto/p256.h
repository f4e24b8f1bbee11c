#pragma once

#include <array>
#include <memory>
#include <string>
#include <string_view>

#include "base/bytes.h"
#include "base/result.h"
#include "platform/crypto/random.h"

struct evp_pkey_st;

namespace tarnwel::crypto {

// Elliptic curves over P-256 (secp256r1).

inline constexpr ErrorKind ErrPoint{"crypto: not a point of the curve"};
inline constexpr ErrorKind ErrKey{"crypto: not a P-256 key"};
inline constexpr ErrorKind ErrSignature{"crypto: malformed signature"};

using Scalar = std::array<uint8_t, 32>;        // big-endian
using PointOctets = std::array<uint8_t, 65>;   // 04, X, Y
using RawSignature = std::array<uint8_t, 64>;  // r, s, each 32 octets big-endian

// A private key with its public point.
class P256Key {
public:
    static P256Key Generate(Random& random = SystemRandom());
    static Result<P256Key> FromScalar(ByteView scalar);    // 1 to order - 1
    static Result<P256Key> FromPem(std::string_view pem);  // "EC PRIVATE KEY" or "PRIVATE KEY"

    Scalar Private() const;  // the caller wipes it
    const PointOctets& Public() const;
    std::string Pem() const;  // "EC PRIVATE KEY"
    Bytes Sec1() const;

    RawSignature Sign(ByteView message) const;              // ECDSA with SHA-256
    Result<Scalar> SharedSecret(ByteView peerPoint) const;  // ECDH: the X coordinate

private:
    struct state;
    explicit P256Key(std::shared_ptr<const state> state);
    std::shared_ptr<const state> key;
    friend evp_pkey_st* evpKeyOf(const P256Key& key);  // for the certificates of this package
};

// Whether the key with this public point made the raw signature over the message.
bool VerifyP256(ByteView publicPoint, ByteView message, ByteView signature);

// A signature's two forms; a raw one has 64 octets.
Bytes SignatureToDer(ByteView raw);
Result<RawSignature> SignatureFromDer(ByteView der);

// Arithmetic with points and with numbers modulo the group's order, in constant time.
class Point {
public:
    static Result<Point> Parse(ByteView octets);  // 65 octets, or 33 compressed; on the curve
    static Point Base();

    Point Times(const Scalar& scalar) const;
    Point Plus(const Point& other) const;
    Point Minus(const Point& other) const;
    bool IsInfinity() const;
    PointOctets Octets() const;  // not of infinity

private:
    struct state;
    explicit Point(std::shared_ptr<const state> state);
    std::shared_ptr<const state> point;
};

bool IsScalar(ByteView bigEndian);        // 32 octets, 1 to order - 1
Scalar ReduceScalar(ByteView bigEndian);  // any length, modulo the order

}  // namespace tarnwel::crypto
