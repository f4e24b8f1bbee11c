#include "platform/tls/trust.h"

#include <glob.h>
#include <openssl/err.h>
#include <openssl/pem.h>

#include <cstdlib>

#include "base/text.h"
#include "platform/tls/identity.h"
#include "platform/tls/openssl.h"

namespace tarnwel::tls {
namespace {

// Whether the system keeps its authorities in files that are named by their hashes, as Debian does.
bool hasAuthoritiesByHash() {
    glob_t found{};
    const auto pattern = Format("{}/*.0", X509_get_default_cert_dir());
    const bool any = glob(pattern.c_str(), GLOB_NOSORT, nullptr, &found) == 0;
    globfree(&found);
    return any;
}

// Reading the bundle of all authorities takes ten times as long as a handshake, and keeping it
// takes a megabyte. From the folder the library reads only the authority that a certificate names.
void useSystemAuthorities(SSL_CTX* context) {
    SSL_CTX_set_default_verify_dir(context);
    if (std::getenv(X509_get_default_cert_file_env()) != nullptr || !hasAuthoritiesByHash()) {
        SSL_CTX_set_default_verify_file(context);
    }
}

void useAuthorities(SSL_CTX* context, std::string_view pem) {
    const auto from = crypto::toStream(pem);
    while (const owned<X509, X509_free> authority{
        PEM_read_bio_X509(from.get(), nullptr, nullptr, nullptr)}) {
        X509_STORE_add_cert(SSL_CTX_get_cert_store(context), authority.get());
    }
}

void allowLegacy(SSL_CTX* context) {
    SSL_CTX_set_min_proto_version(context, TLS1_VERSION);
    SSL_CTX_set_cipher_list(context, "HIGH:!aNULL:!PSK:!SRP:@SECLEVEL=0");
    SSL_CTX_set_options(context, SSL_OP_LEGACY_SERVER_CONNECT | SSL_OP_IGNORE_UNEXPECTED_EOF);
}

Bytes derOf(X509* certificate) {
    Bytes der(static_cast<size_t>(std::max(i2d_X509(certificate, nullptr), 0)));
    auto* to = der.data();
    i2d_X509(certificate, &to);
    return der;
}

}  // namespace

Pin::Pin(std::string_view fingerprint, Error changed)
    : changed(std::move(changed)), pinned(LowerCase(fingerprint)) {}

Trust Pin::Trust() {
    return {.Check = [this](const std::vector<Bytes>& chain) -> Result<void> {
        const MutexLock lock(mutex);
        seen = tls::Fingerprint(chain.front());
        if (!pinned.empty() && seen != pinned) return changed;
        return {};
    }};
}

bool Pin::Learn() {
    const MutexLock lock(mutex);
    if (!pinned.empty() || seen.empty()) return false;
    pinned = seen;
    return true;
}

void Pin::Replace(std::string_view fingerprint) {
    const MutexLock lock(mutex);
    pinned = LowerCase(fingerprint);
    seen.clear();
}

std::string Pin::Fingerprint() const {
    const MutexLock lock(mutex);
    return pinned;
}

void Verifier::Use(SSL_CTX* context) {
    SSL_CTX_set_min_proto_version(context, TLS1_2_VERSION);
    if (trust.Legacy) allowLegacy(context);
    SSL_CTX_set_verify(context, SSL_VERIFY_PEER, nullptr);
    if (trust.Check) {
        SSL_CTX_set_cert_verify_callback(context, judge, this);
        // A resumed session would bring no certificate to check.
        SSL_CTX_set_session_cache_mode(context, SSL_SESS_CACHE_OFF);
    } else if (trust.Authorities.empty()) {
        useSystemAuthorities(context);
    } else {
        useAuthorities(context, trust.Authorities);
    }
    ERR_clear_error();
}

int Verifier::judge(X509_STORE_CTX* store, void* self) {
    auto& own = *static_cast<Verifier*>(self);
    std::vector<Bytes> chain;
    auto* presented = X509_STORE_CTX_get0_untrusted(store);
    for (int i = 0; i < sk_X509_num(presented); i++) {
        chain.push_back(derOf(sk_X509_value(presented, i)));
    }
    if (chain.empty()) chain.push_back(derOf(X509_STORE_CTX_get0_cert(store)));
    const auto verdict = own.trust.Check(chain);
    if (verdict) return 1;
    own.refused = verdict.error();
    X509_STORE_CTX_set_error(store, X509_V_ERR_APPLICATION_VERIFICATION);
    return 0;
}

Error LibraryError(std::string_view what) {
    const auto code = ERR_peek_error();
    const char* reason = ERR_reason_error_string(code);
    ERR_clear_error();
    return Wrap(what, Error(std::string(reason != nullptr ? reason : "failed")));
}

}  // namespace tarnwel::tls
