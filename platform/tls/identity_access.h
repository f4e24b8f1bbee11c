#pragma once

#include "platform/tls/identity.h"
#include "platform/tls/openssl.h"

namespace tarnwel::tls {

struct Identity::state {
    owned<SSL_CTX, SSL_CTX_free> Server;  // holds the certificate, its chain and the key
    Bytes Certificate;
};

struct identityAccess {
    static SSL_CTX* Server(const Identity& identity) { return identity.what->Server.get(); }
    static STACK_OF(X509) * Chain(SSL_CTX* server) {
        STACK_OF(X509)* chain = nullptr;
        SSL_CTX_get0_chain_certs(server, &chain);
        return chain;
    }
};

}  // namespace tarnwel::tls
