#include "platform/tls/trust.h"

#include <openssl/err.h>

#include "platform/tls/identity.h"
#include "platform/tls/openssl.h"

namespace tarnwel::tls {

Trust Pinned(std::string fingerprint) {
    Trust trust;
    trust.Check = [pin = std::move(fingerprint)](const std::vector<Bytes>& chain) -> Result<void> {
        if (Fingerprint(chain.front()) != pin) return ErrCertificate;
        return {};
    };
    return trust;
}

void OwnCheck::Use(SSL_CTX* context) {
    SSL_CTX_set_verify(context, SSL_VERIFY_PEER, nullptr);
    SSL_CTX_set_cert_verify_callback(context, judge, this);
    // A resumed session would bring no certificate to judge.
    SSL_CTX_set_session_cache_mode(context, SSL_SESS_CACHE_OFF);
}

int OwnCheck::judge(X509_STORE_CTX* store, void* self) {
    auto& own = *static_cast<OwnCheck*>(self);
    std::vector<Bytes> chain;
    auto* presented = X509_STORE_CTX_get0_untrusted(store);
    for (int i = 0; i < sk_X509_num(presented); i++) {
        chain.push_back(Der(sk_X509_value(presented, i)));
    }
    if (chain.empty()) chain.push_back(Der(X509_STORE_CTX_get0_cert(store)));
    const auto verdict = own.check(chain);
    if (verdict) return 1;
    own.refused = verdict.error();
    X509_STORE_CTX_set_error(store, X509_V_ERR_APPLICATION_VERIFICATION);
    return 0;
}

Bytes Der(X509* certificate) {
    Bytes der(static_cast<size_t>(std::max(i2d_X509(certificate, nullptr), 0)));
    auto* to = der.data();
    i2d_X509(certificate, &to);
    return der;
}

Error LibraryError(std::string_view what) {
    const auto code = ERR_peek_error();
    const char* reason = ERR_reason_error_string(code);
    ERR_clear_error();
    return Wrap(what, Error(std::string(reason != nullptr ? reason : "failed")));
}

}  // namespace tarnwel::tls
