#include "platform/crypto/p256.h"

#include <openssl/core_names.h>
#include <openssl/ec.h>
#include <openssl/ecdsa.h>
#include <openssl/param_build.h>
#include <openssl/pem.h>
#include <openssl/x509.h>

#include <algorithm>
#include <mutex>

#include "platform/crypto/hash.h"
#include "platform/crypto/openssl.h"
#include "platform/crypto/secret.h"
#include "platform/crypto/x509.h"

namespace tarnwel::crypto {
namespace {

using curvePoint = owned<EC_POINT, EC_POINT_clear_free>;
using signaturePair = owned<ECDSA_SIG, ECDSA_SIG_free>;
using parameterList = owned<OSSL_PARAM, OSSL_PARAM_free>;
using parameterBuilder = owned<OSSL_PARAM_BLD, OSSL_PARAM_BLD_free>;

constexpr const char* curveName = SN_X9_62_prime256v1;

const EC_GROUP* p256() {
    static EC_GROUP* const group = must(EC_GROUP_new_by_curve_name(NID_X9_62_prime256v1));
    return group;
}

curvePoint newPoint() { return curvePoint(must(EC_POINT_new(p256()))); }

Result<curvePoint> toPoint(ByteView octets) {
    const bool whole = octets.size() == 65 && octets[0] == 4;
    const bool compressed = octets.size() == 33 && (octets[0] == 2 || octets[0] == 3);
    if (!whole && !compressed) return ErrPoint;
    curvePoint point = newPoint();
    if (EC_POINT_oct2point(p256(), point.get(), octets.data(), octets.size(), nullptr) != 1) {
        forgetFailures();
        return ErrPoint;
    }
    return point;
}

PointOctets fromPoint(const EC_POINT* point) {
    PointOctets octets;
    must(EC_POINT_point2oct(p256(), point, POINT_CONVERSION_UNCOMPRESSED, octets.data(),
                            octets.size(), nullptr) == octets.size());
    return octets;
}

// The library can add two products in one call, but not in constant time. One product alone is.
curvePoint timesBase(const Scalar& scalar) {
    curvePoint result = newPoint();
    const bigNumber factor = toNumber(scalar);
    must(EC_POINT_mul(p256(), result.get(), factor.get(), nullptr, nullptr, nullptr) == 1);
    return result;
}

curvePoint times(const EC_POINT* point, const Scalar& scalar) {
    curvePoint result = newPoint();
    const bigNumber factor = toNumber(scalar);
    must(EC_POINT_mul(p256(), result.get(), nullptr, point, factor.get(), nullptr) == 1);
    return result;
}

// A private key as it stands in files (RFC 5915):
//
//     SEQUENCE { 1, OCTET STRING scalar, [0] { prime256v1 }, [1] { BIT STRING point } }
constexpr uint8_t sec1Start[] = {0x30, 0x77, 0x02, 0x01, 0x01, 0x04, 0x20};
constexpr uint8_t sec1Middle[] = {0xa0, 0x0a, 0x06, 0x08, 0x2a, 0x86, 0x48, 0xce, 0x3d,
                                  0x03, 0x01, 0x07, 0xa1, 0x44, 0x03, 0x42, 0x00};

evpKey fromParameters(int kind, OSSL_PARAM* parameters) {
    const evpKeyContext context(must(EVP_PKEY_CTX_new_from_name(nullptr, "EC", nullptr)));
    must(EVP_PKEY_fromdata_init(context.get()) == 1);
    EVP_PKEY* key = nullptr;
    must(EVP_PKEY_fromdata(context.get(), &key, kind, parameters) == 1);
    return evpKey(key);
}

evpKey privateEvpKey(const Scalar& scalar, const PointOctets& point) {
    const bigNumber number = toNumber(scalar);
    const parameterBuilder builder(must(OSSL_PARAM_BLD_new()));
    must(OSSL_PARAM_BLD_push_utf8_string(builder.get(), OSSL_PKEY_PARAM_GROUP_NAME, curveName, 0) ==
         1);
    must(OSSL_PARAM_BLD_push_octet_string(builder.get(), OSSL_PKEY_PARAM_PUB_KEY, point.data(),
                                          point.size()) == 1);
    must(OSSL_PARAM_BLD_push_BN(builder.get(), OSSL_PKEY_PARAM_PRIV_KEY, number.get()) == 1);
    const parameterList parameters(must(OSSL_PARAM_BLD_to_param(builder.get())));
    return fromParameters(EVP_PKEY_KEYPAIR, parameters.get());
}

// A key with its curve but no point. Copying it is far cheaper than looking the curve up.
evpKey curveOnly() {
    OSSL_PARAM parameters[] = {
        OSSL_PARAM_construct_utf8_string(OSSL_PKEY_PARAM_GROUP_NAME, const_cast<char*>(curveName),
                                         0),
        OSSL_PARAM_construct_end(),
    };
    return fromParameters(EVP_PKEY_KEY_PARAMETERS, parameters);
}

// Null when the octets are not a point of the curve.
evpKey publicEvpKey(ByteView point) {
    static const EVP_PKEY* const curve = curveOnly().release();
    evpKey key(must(EVP_PKEY_dup(const_cast<EVP_PKEY*>(curve))));
    if (EVP_PKEY_set1_encoded_public_key(key.get(), point.data(), point.size()) != 1) return {};
    return key;
}

Result<P256Key> fromEvp(const EVP_PKEY* key) {
    char group[32];
    BIGNUM* number = nullptr;
    const bool fits = key != nullptr && EVP_PKEY_is_a(key, "EC") == 1 &&
                      EVP_PKEY_get_group_name(key, group, sizeof group, nullptr) == 1 &&
                      std::string_view(group) == curveName &&
                      EVP_PKEY_get_bn_param(key, OSSL_PKEY_PARAM_PRIV_KEY, &number) == 1;
    const bigNumber owner(number);
    forgetFailures();
    if (!fits || BN_num_bytes(number) > 32) return ErrKey;
    Scalar scalar;
    const Wiper wiper(scalar);
    fromNumber(number, scalar);
    return P256Key::FromScalar(scalar);
}

// Keys in our files have no password; without this the library would ask for one.
int noPassword(char*, int, int, void*) { return -1; }

signaturePair readPair(ByteView raw) {
    signaturePair pair(must(ECDSA_SIG_new()));
    bigNumber r = toNumber(raw.first(32)), s = toNumber(raw.last(32));
    must(ECDSA_SIG_set0(pair.get(), r.release(), s.release()) == 1);
    return pair;
}

}  // namespace

struct P256Key::state {
    state(const Scalar& scalar, const PointOctets& point) : Secret(scalar), Public(point) {}
    ~state() { Wipe(Secret); }

    // Made when first needed: a key that lives for one handshake never signs.
    EVP_PKEY* Evp() const {
        std::call_once(made, [&] { evp = privateEvpKey(Secret, Public); });
        return evp.get();
    }

    Scalar Secret;
    PointOctets Public;

private:
    mutable std::once_flag made;
    mutable evpKey evp;
};

EVP_PKEY* evpKeyOf(const P256Key& key) { return key.key->Evp(); }

P256Key::P256Key(std::shared_ptr<const state> state) : key(std::move(state)) {}

P256Key P256Key::Generate(Random& random) {
    Scalar scalar;
    const Wiper wiper(scalar);
    do {
        random.Fill(scalar);
    } while (!IsScalar(scalar));
    return *FromScalar(scalar);
}

Result<P256Key> P256Key::FromScalar(ByteView octets) {
    if (!IsScalar(octets)) return ErrKey;
    Scalar scalar;
    const Wiper wiper(scalar);
    std::copy(octets.begin(), octets.end(), scalar.begin());
    return P256Key(std::make_shared<const state>(scalar, fromPoint(timesBase(scalar).get())));
}

Result<P256Key> P256Key::FromPem(std::string_view pem) {
    const evpKey key(PEM_read_bio_PrivateKey(toStream(pem).get(), nullptr, noPassword, nullptr));
    return fromEvp(key.get());
}

Scalar P256Key::Private() const { return key->Secret; }

const PointOctets& P256Key::Public() const { return key->Public; }

std::string P256Key::Pem() const {
    Bytes der = Sec1();
    const Wiper wiper(der);
    return ToPem("EC PRIVATE KEY", der);
}

Bytes P256Key::Sec1() const {
    Bytes der;
    der.reserve(sizeof sec1Start + sizeof sec1Middle + key->Secret.size() + key->Public.size());
    Append(der, sec1Start);
    Append(der, key->Secret);
    Append(der, sec1Middle);
    Append(der, key->Public);
    return der;
}

RawSignature P256Key::Sign(ByteView message) const {
    const Sha256Sum sum = Sha256(message);
    const evpKeyContext context(must(EVP_PKEY_CTX_new_from_pkey(nullptr, key->Evp(), nullptr)));
    must(EVP_PKEY_sign_init(context.get()) == 1);
    uint8_t der[80];
    size_t length = sizeof der;
    must(EVP_PKEY_sign(context.get(), der, &length, sum.data(), sum.size()) == 1);
    return *SignatureFromDer({der, length});
}

Result<Scalar> P256Key::SharedSecret(ByteView peerPoint) const {
    TRY(const auto peer, toPoint(peerPoint));
    PointOctets shared = fromPoint(times(peer.get(), key->Secret).get());
    const Wiper wiper(shared);
    Scalar x;
    std::copy_n(shared.begin() + 1, x.size(), x.begin());
    return x;
}

bool VerifyP256(ByteView publicPoint, ByteView message, ByteView signature) {
    if (publicPoint.size() != 65 || signature.size() != 64) return false;
    const evpKey key = publicEvpKey(publicPoint);
    bool good = false;
    if (key != nullptr) {
        const evpKeyContext context(must(EVP_PKEY_CTX_new_from_pkey(nullptr, key.get(), nullptr)));
        must(EVP_PKEY_verify_init(context.get()) == 1);
        const Sha256Sum sum = Sha256(message);
        const Bytes der = SignatureToDer(signature);
        good = EVP_PKEY_verify(context.get(), der.data(), der.size(), sum.data(), sum.size()) == 1;
    }
    forgetFailures();
    return good;
}

Bytes SignatureToDer(ByteView raw) {
    const signaturePair pair = readPair(raw);
    uint8_t* der = nullptr;
    const int length = i2d_ECDSA_SIG(pair.get(), &der);
    must(length > 0);
    const Bytes octets(der, der + length);
    OPENSSL_free(der);
    return octets;
}

Result<RawSignature> SignatureFromDer(ByteView der) {
    const uint8_t* at = der.data();
    const signaturePair pair(d2i_ECDSA_SIG(nullptr, &at, static_cast<long>(der.size())));
    forgetFailures();
    if (pair == nullptr || at != der.data() + der.size()) return ErrSignature;
    const BIGNUM* const r = ECDSA_SIG_get0_r(pair.get());
    const BIGNUM* const s = ECDSA_SIG_get0_s(pair.get());
    if (BN_num_bytes(r) > 32 || BN_num_bytes(s) > 32) return ErrSignature;
    RawSignature raw;
    fromNumber(r, std::span(raw).first(32));
    fromNumber(s, std::span(raw).last(32));
    return raw;
}

struct Point::state {
    curvePoint Value;
    bool IsBase = false;
};

Point::Point(std::shared_ptr<const state> state) : point(std::move(state)) {}

Result<Point> Point::Parse(ByteView octets) {
    TRY(auto point, toPoint(octets));
    return Point(std::make_shared<const state>(state{std::move(point)}));
}

Point Point::Base() {
    curvePoint base(must(EC_POINT_dup(EC_GROUP_get0_generator(p256()), p256())));
    return Point(std::make_shared<const state>(state{std::move(base), true}));
}

Point Point::Times(const Scalar& scalar) const {
    curvePoint product = point->IsBase ? timesBase(scalar) : times(point->Value.get(), scalar);
    return Point(std::make_shared<const state>(state{std::move(product)}));
}

Point Point::Plus(const Point& other) const {
    curvePoint sum = newPoint();
    must(EC_POINT_add(p256(), sum.get(), point->Value.get(), other.point->Value.get(), nullptr) ==
         1);
    return Point(std::make_shared<const state>(state{std::move(sum)}));
}

Point Point::Minus(const Point& other) const {
    curvePoint negative(must(EC_POINT_dup(other.point->Value.get(), p256())));
    must(EC_POINT_invert(p256(), negative.get(), nullptr) == 1);
    return Plus(Point(std::make_shared<const state>(state{std::move(negative)})));
}

bool Point::IsInfinity() const { return EC_POINT_is_at_infinity(p256(), point->Value.get()) == 1; }

PointOctets Point::Octets() const { return fromPoint(point->Value.get()); }

namespace {

using words = std::array<uint32_t, 8>;  // least significant first

constexpr words order = {0xfc632551, 0xf3b9cac2, 0xa7179e84, 0xbce6faad,
                         0xffffffff, 0xffffffff, 0x00000000, 0xffffffff};

// Subtracts the order. Returns 1 when the result is below zero and so wrong.
uint32_t subtractOrder(const words& number, words& result) {
    uint64_t borrow = 0;
    for (size_t i = 0; i < number.size(); i++) {
        const uint64_t difference = uint64_t{number[i]} - order[i] - borrow;
        result[i] = static_cast<uint32_t>(difference);
        borrow = difference >> 63;
    }
    return static_cast<uint32_t>(borrow);
}

// Doubles the number and adds a bit. Returns the bit that overflows.
uint32_t shiftIn(words& number, uint32_t bit) {
    for (uint32_t& word : number) {
        const uint32_t next = word >> 31;
        word = word << 1 | bit;
        bit = next;
    }
    return bit;
}

}  // namespace

// Works bit by bit and keeps the remainder below the order. Each step computes both outcomes and
// chooses one without a branch, so its time reveals nothing about the number.
Scalar ReduceScalar(ByteView bigEndian) {
    words rest{}, reduced{};
    for (const uint8_t octet : bigEndian) {
        for (int bit = 7; bit >= 0; bit--) {
            const uint32_t carry = shiftIn(rest, octet >> bit & 1U);
            const uint32_t below = subtractOrder(rest, reduced);
            const uint32_t choose = 0U - (carry | (below ^ 1U));
            for (size_t i = 0; i < rest.size(); i++) {
                rest[i] = (reduced[i] & choose) | (rest[i] & ~choose);
            }
        }
    }
    Scalar scalar;
    for (size_t i = 0; i < scalar.size(); i++) {
        scalar[i] = static_cast<uint8_t>(rest[7 - i / 4] >> (24 - 8 * (i % 4)));
    }
    Wipe({reinterpret_cast<uint8_t*>(rest.data()), sizeof rest});
    Wipe({reinterpret_cast<uint8_t*>(reduced.data()), sizeof reduced});
    return scalar;
}

bool IsScalar(ByteView bigEndian) {
    if (bigEndian.size() != 32) return false;
    words number{}, rest{};
    uint32_t any = 0;
    for (size_t i = 0; i < number.size(); i++) {
        number[7 - i] = ReadBig<uint32_t>(bigEndian.subspan(4 * i));
        any |= number[7 - i];
    }
    const uint32_t below = subtractOrder(number, rest);
    Wipe({reinterpret_cast<uint8_t*>(number.data()), sizeof number});
    Wipe({reinterpret_cast<uint8_t*>(rest.data()), sizeof rest});
    return below == 1 && any != 0;
}

}  // namespace tarnwel::crypto
