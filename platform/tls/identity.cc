#include "platform/tls/identity.h"

#include <openssl/err.h>
#include <openssl/pem.h>

#include "base/text.h"
#include "platform/crypto/hash.h"
#include "platform/tls/openssl.h"

namespace tarnwel::tls {
namespace {

Result<owned<SSL_CTX, SSL_CTX_free>> serverContext(const std::vector<Bytes>& chain, ByteView key) {
    owned<SSL_CTX, SSL_CTX_free> context(SSL_CTX_new(TLS_server_method()));
    if (!context) return LibraryError("tls");
    SSL_CTX_set_min_proto_version(context.get(), TLS1_2_VERSION);
    SSL_CTX_set_options(context.get(), SSL_OP_NO_RENEGOTIATION);
    SSL_CTX_set_session_cache_mode(context.get(), SSL_SESS_CACHE_OFF);
    for (const auto& der : chain) {
        const auto* from = der.data();
        owned<X509, X509_free> certificate(d2i_X509(nullptr, &from, static_cast<long>(der.size())));
        if (!certificate) return LibraryError("tls: certificate");
        const bool own = &der == chain.data();
        if (own ? SSL_CTX_use_certificate(context.get(), certificate.get()) != 1
                : SSL_CTX_add1_chain_cert(context.get(), certificate.get()) != 1) {
            return LibraryError("tls: certificate");
        }
    }
    const auto* from = key.data();
    const owned<EVP_PKEY, EVP_PKEY_free> secret(
        d2i_AutoPrivateKey(nullptr, &from, static_cast<long>(key.size())));
    if (!secret || SSL_CTX_use_PrivateKey(context.get(), secret.get()) != 1 ||
        SSL_CTX_check_private_key(context.get()) != 1) {  // the key may be of another type
        return LibraryError("tls: private key");
    }
    return context;
}

}  // namespace

struct Identity::state {
    owned<SSL_CTX, SSL_CTX_free> Server;
    Bytes Certificate;
};

SSL_CTX* contextOf(const Identity& identity) { return identity.what->Server.get(); }

Result<Identity> Identity::FromPem(std::string_view text) {
    const auto from = crypto::toStream(text);
    std::vector<Bytes> chain;
    Bytes key;
    char* name = nullptr;
    char* header = nullptr;
    uint8_t* data = nullptr;
    long length = 0;
    while (PEM_read_bio(from.get(), &name, &header, &data, &length) == 1) {
        const std::string_view kind = name;
        const Bytes der(data, data + length);
        if (kind == "CERTIFICATE") chain.push_back(der);
        if (key.empty() && kind.ends_with("PRIVATE KEY")) key = der;
        OPENSSL_free(name);
        OPENSSL_free(header);
        OPENSSL_clear_free(data, static_cast<size_t>(length));
    }
    ERR_clear_error();
    if (chain.empty()) return Error("tls: no certificate in the PEM text");
    if (key.empty()) return Error("tls: no private key in the PEM text");
    TRY(auto context, serverContext(chain, key));
    OPENSSL_cleanse(key.data(), key.size());
    return Identity(std::make_shared<state>(state{std::move(context), chain.front()}));
}

const Bytes& Identity::Certificate() const { return what->Certificate; }

std::string Fingerprint(ByteView certificate) { return Hex(crypto::Sha256(certificate)); }

}  // namespace tarnwel::tls
