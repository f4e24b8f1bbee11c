#include "platform/crypto/p256.h"

#include <openssl/core_names.h>
#include <openssl/ecdsa.h>
#include <openssl/param_build.h>
#include <openssl/pem.h>
#include <openssl/x509.h>

#include <algorithm>
#include <mutex>

#include "platform/crypto/curve.h"
#include "platform/crypto/hash.h"
#include "platform/crypto/secret.h"
#include "platform/crypto/x509.h"

namespace tarnwel::crypto {
namespace {

using signaturePair = owned<ECDSA_SIG, ECDSA_SIG_free>;
using parameterList = owned<OSSL_PARAM, OSSL_PARAM_free>;
using parameterBuilder = owned<OSSL_PARAM_BLD, OSSL_PARAM_BLD_free>;

constexpr const char* curveName = SN_X9_62_prime256v1;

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

struct keyAccess {
    static EVP_PKEY* Evp(const P256Key& key) { return key.key->Evp(); }
};

EVP_PKEY* evpKeyOf(const P256Key& key) { return keyAccess::Evp(key); }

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

}  // namespace tarnwel::crypto
