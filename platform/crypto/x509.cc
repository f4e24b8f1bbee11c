/*
 * Makes self-signed certificates and signing requests, and reads certificates into plain values.
 * To make one, the code fills a library object, signs it last because the signature covers the
 * other fields, and encodes it with toDer. Certificate::Parse goes the other way and copies what
 * it needs, so the result doesn't depend on the library object. Parts that are missing or of
 * another kind come out empty, while malformed DER is an error.
 */
#include "platform/crypto/x509.h"

#include <openssl/core_names.h>
#include <openssl/pem.h>
#include <openssl/x509v3.h>

#include <algorithm>

#include "base/time_text.h"
#include "platform/crypto/openssl.h"
#include "platform/crypto/secret.h"

namespace tarnwel::crypto {
namespace {

using certificate = owned<X509, X509_free>;
using signingRequest = owned<X509_REQ, X509_REQ_free>;
using generalNames = owned<GENERAL_NAMES, GENERAL_NAMES_free>;

void addName(X509_NAME* to, int attribute, const std::string& text) {
    // An empty text adds no attribute, which is how a request can go without an organization.
    if (text.empty()) return;
    const auto* const octets = reinterpret_cast<const uint8_t*>(text.data());
    const int length = static_cast<int>(text.size());
    // The library would use UTF-8 for everything. Peers expect a PrintableString where that
    // suffices.
    const bool printable = ASN1_PRINTABLE_type(octets, length) == V_ASN1_PRINTABLESTRING;
    // The -1 and 0 append the attribute as a new element, so the order of calls is the order in
    // the name.
    must(X509_NAME_add_entry_by_NID(to, attribute,
                                    printable ? V_ASN1_PRINTABLESTRING : MBSTRING_UTF8, octets,
                                    length, -1, 0) == 1);
}

// Passes "20261220011551Z" and no time_t: a 32-bit board's may end in 2038, and it differs between
// Debian 12 and 13, both of which run one program.
void setTime(ASN1_TIME* to, WallTime time) {
    auto text = TimeText(std::chrono::floor<std::chrono::seconds>(time));
    std::erase_if(text, [](char c) { return c == '-' || c == ':' || c == 'T'; });
    // The library picks the encoding that X.509 asks for: two-digit years through 2049, four
    // digits from 2050.
    must(ASN1_TIME_set_string_X509(to, text.c_str()) == 1);
}

WallTime readTime(const ASN1_TIME* from) {
    std::tm parts{};
    // A time that can't be read becomes the default WallTime, not an error.
    if (ASN1_TIME_to_tm(from, &parts) != 1) return {};
    // Years count from 1900 and months from 0 in std::tm: December 2026 is 126 and 11.
    const std::chrono::year_month_day date(
        std::chrono::year(parts.tm_year + 1900),
        std::chrono::month(static_cast<unsigned>(parts.tm_mon + 1)),
        std::chrono::day(static_cast<unsigned>(parts.tm_mday)));
    const auto time = std::chrono::sys_days(date) + std::chrono::hours(parts.tm_hour) +
                      std::chrono::minutes(parts.tm_min) + std::chrono::seconds(parts.tm_sec);
    // Some certificates never end: they name the year 9999, which WallTime can't hold.
    const std::chrono::sys_seconds last = std::chrono::floor<std::chrono::seconds>(WallTime::max());
    const std::chrono::sys_seconds first = std::chrono::ceil<std::chrono::seconds>(WallTime::min());
    // Clamps while still in seconds, since converting the year 9999 to WallTime first would
    // overflow. Rounding the limits inward keeps both of them within its range.
    return std::clamp(time, first, last);
}

void setSerial(X509* to, Random& random) {
    Bytes octets = random.Octets(16);
    // With the top bit clear, the positive number fits in 16 octets; otherwise DER would put a
    // zero octet in front.
    octets[0] &= 0x7f;
    must(BN_to_ASN1_INTEGER(toNumber(octets).get(), X509_get_serialNumber(to)));
}

// The library encodes the value into the certificate, so the caller still owns it and must free
// it.
void extend(X509* to, int extension, void* value, bool critical) {
    must(X509_add1_ext_i2d(to, extension, value, critical, X509V3_ADD_APPEND) == 1);
}

void addUses(X509* to) {
    const owned<BASIC_CONSTRAINTS, BASIC_CONSTRAINTS_free> notAnAuthority(
        must(BASIC_CONSTRAINTS_new()));
    // A new BASIC_CONSTRAINTS has its authority flag off, so it is added unchanged.
    extend(to, NID_basic_constraints, notAnAuthority.get(), true);
    const owned<ASN1_BIT_STRING, ASN1_BIT_STRING_free> usage(must(ASN1_BIT_STRING_new()));
    must(ASN1_BIT_STRING_set_bit(usage.get(), 0, 1) == 1);  // digital signature
    extend(to, NID_key_usage, usage.get(), true);
    const owned<EXTENDED_KEY_USAGE, EXTENDED_KEY_USAGE_free> purposes(
        must(EXTENDED_KEY_USAGE_new()));
    // The list takes the object, but this one comes from the library's built-in table, and freeing
    // the list leaves it intact.
    must(sk_ASN1_OBJECT_push(purposes.get(), OBJ_nid2obj(NID_server_auth)) > 0);
    extend(to, NID_ext_key_usage, purposes.get(), false);
}

void addAlternative(GENERAL_NAMES* to, int kind, int textKind, ByteView octets) {
    owned<GENERAL_NAME, GENERAL_NAME_free> name(must(GENERAL_NAME_new()));
    ASN1_STRING* const text = must(ASN1_STRING_type_new(textKind));
    // From here the name owns the text and frees it if a later step throws. The text can still be
    // filled through the pointer.
    GENERAL_NAME_set0_value(name.get(), kind, text);
    must(ASN1_STRING_set(text, octets.data(), static_cast<int>(octets.size())) == 1);
    must(sk_GENERAL_NAME_push(to, name.get()) > 0);
    // The list owns the name after the push; without the release it would be freed twice.
    static_cast<void>(name.release());
}

void addAlternatives(X509* to, const CertificateRequest& request) {
    // X.509 allows no empty list of alternative names, so the extension is left out.
    if (request.DnsNames.empty() && request.Addresses.empty()) return;
    const generalNames names(must(GENERAL_NAMES_new()));
    for (const auto& name : request.DnsNames) {
        addAlternative(names.get(), GEN_DNS, V_ASN1_IA5STRING, AsBytes(name));
    }
    for (const auto& address : request.Addresses) {
        // An address goes in as raw octets, 4 for IPv4 or 16 for IPv6, not as text.
        addAlternative(names.get(), GEN_IPADD, V_ASN1_OCTET_STRING, address);
    }
    extend(to, NID_subject_alt_name, names.get(), false);
}

template <class T>
Bytes toDer(T* object, int (*write)(const T*, uint8_t**)) {
    // A null pointer makes the library allocate the buffer, which is copied and then freed here.
    uint8_t* der = nullptr;
    const int length = write(object, &der);
    must(length > 0);
    Bytes octets(der, der + length);
    OPENSSL_free(der);
    return octets;
}

// The view points into the library's object, so callers copy the octets before that object is
// freed. A missing string gives an empty view.
ByteView octetsOf(const ASN1_STRING* text) {
    if (text == nullptr) return {};
    return {ASN1_STRING_get0_data(text), static_cast<size_t>(ASN1_STRING_length(text))};
}

std::string commonName(const X509_NAME* name) {
    // Starting after -1 finds the first common name; further ones are ignored.
    const int at = X509_NAME_get_index_by_NID(name, NID_commonName, -1);
    if (at < 0) return "";
    uint8_t* text = nullptr;
    // Converts from whichever string type the certificate uses and allocates the result, so it
    // must be freed after the copy.
    const int length =
        ASN1_STRING_to_UTF8(&text, X509_NAME_ENTRY_get_data(X509_NAME_get_entry(name, at)));
    if (length < 0) return "";
    std::string result(AsText({text, static_cast<size_t>(length)}));
    OPENSSL_free(text);
    return result;
}

void readAlternatives(const X509* from, Certificate& to) {
    // The result is null when the extension is absent or can't be decoded, and then the loop adds
    // nothing.
    const generalNames names(static_cast<GENERAL_NAMES*>(
        X509_get_ext_d2i(from, NID_subject_alt_name, nullptr, nullptr)));
    for (int i = 0; names != nullptr && i < sk_GENERAL_NAME_num(names.get()); i++) {
        int kind = 0;
        const void* const value =
            GENERAL_NAME_get0_value(sk_GENERAL_NAME_value(names.get(), i), &kind);
        // Other kinds, such as mail addresses and URIs, are skipped; some of them don't hold an
        // ASN1_STRING, which the cast below needs.
        if (kind != GEN_DNS && kind != GEN_IPADD) continue;
        const ByteView octets = octetsOf(static_cast<const ASN1_STRING*>(value));
        if (kind == GEN_DNS) {
            to.DnsNames.emplace_back(AsText(octets));
        } else {
            to.Addresses.push_back(Copy(octets));
        }
    }
}

// Empty unless it is a P-256 key.
Bytes pointOf(const EVP_PKEY* key) {
    char group[32];
    uint8_t octets[65];
    size_t length = 0;
    // The tests run in this order so that the group is asked for only on an EC key, and the point
    // is read only once the group is known to be P-256.
    if (key == nullptr || EVP_PKEY_is_a(key, "EC") != 1 ||
        EVP_PKEY_get_group_name(key, group, sizeof group, nullptr) != 1 ||
        std::string_view(group) != SN_X9_62_prime256v1 ||
        EVP_PKEY_get_octet_string_param(key, OSSL_PKEY_PARAM_PUB_KEY, octets, sizeof octets,
                                        &length) != 1) {
        return {};
    }
    // Passing through Point turns a compressed key of 33 octets into the 65-octet form.
    const auto point = Point::Parse({octets, length});
    return point ? Copy(point->Octets()) : Bytes();
}

}  // namespace

Bytes SelfSigned(const P256Key& key, const CertificateRequest& request, Random& random) {
    const certificate made(must(X509_new()));
    must(X509_set_version(made.get(), X509_VERSION_3) == 1);
    setSerial(made.get(), random);
    setTime(X509_getm_notBefore(made.get()), request.NotBefore);
    setTime(X509_getm_notAfter(made.get()), request.NotAfter);
    // The certificate owns this name, so it isn't freed here.
    X509_NAME* const name = X509_get_subject_name(made.get());
    addName(name, NID_organizationName, request.Organization);
    addName(name, NID_commonName, request.CommonName);
    // The issuer is a copy of the subject, so both attributes must be in place before this.
    must(X509_set_issuer_name(made.get(), name) == 1);
    must(X509_set_pubkey(made.get(), evpKeyOf(key)) == 1);
    addUses(made.get());
    addAlternatives(made.get(), request);
    must(X509_sign(made.get(), evpKeyOf(key), sha256()) > 0);
    return toDer<X509>(made.get(), i2d_X509);
}

Result<Certificate> Certificate::Parse(ByteView der) {
    const uint8_t* at = der.data();
    const certificate parsed(d2i_X509(nullptr, &at, static_cast<long>(der.size())));
    // The decoder moves `at` past what it read. A valid certificate with one more octet behind it
    // stops short of the end and is refused.
    if (parsed == nullptr || at != der.data() + der.size()) {
        forgetFailures();
        return ErrCertificate;
    }
    Certificate result;
    result.Der = Copy(der);
    result.NotBefore = readTime(X509_get0_notBefore(parsed.get()));
    result.NotAfter = readTime(X509_get0_notAfter(parsed.get()));
    result.CommonName = commonName(X509_get_subject_name(parsed.get()));
    readAlternatives(parsed.get(), result);
    result.PublicPoint = pointOf(X509_get0_pubkey(parsed.get()));
    result.SubjectKeyId = Copy(octetsOf(X509_get0_subject_key_id(parsed.get())));
    result.AuthorityKeyId = Copy(octetsOf(X509_get0_authority_key_id(parsed.get())));
    // The optional parts may have failed to decode without failing the parse, so their library
    // errors are dropped here.
    forgetFailures();
    return result;
}

Bytes MakeSigningRequest(const P256Key& key, const std::string& organization) {
    const signingRequest made(must(X509_REQ_new()));
    must(X509_REQ_set_version(made.get(), X509_REQ_VERSION_1) == 1);
    addName(X509_REQ_get_subject_name(made.get()), NID_organizationName, organization);
    must(X509_REQ_set_pubkey(made.get(), evpKeyOf(key)) == 1);
    // Signing with the key that the request carries proves that the requester holds it.
    must(X509_REQ_sign(made.get(), evpKeyOf(key), sha256()) > 0);
    return toDer<X509_REQ>(made.get(), i2d_X509_REQ);
}

std::string ToPem(std::string_view kind, ByteView der) {
    const octetStream output(must(BIO_new(BIO_s_secmem())));
    must(PEM_write_bio(output.get(), std::string(kind).c_str(), "", der.data(),
                       static_cast<long>(der.size())) > 0);
    char* text = nullptr;
    const long length = BIO_get_mem_data(output.get(), &text);
    return {text, static_cast<size_t>(length)};
}

}  // namespace tarnwel::crypto
