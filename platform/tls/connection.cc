#include "platform/tls/connection.h"

#include <openssl/err.h>
#include <openssl/x509v3.h>

#include <algorithm>
#include <chrono>

#include "base/mutex.h"
#include "base/text.h"
#include "platform/tls/openssl.h"

namespace tarnwel::tls {
namespace {

constexpr size_t recordSize = 16 << 10;
constexpr size_t maxUnsent = 64 << 10;
constexpr uint8_t handshakeRecord = 0x16;  // the first octet of TLS; no text begins with it

// OpenSSL works on octets in memory: we send what it writes to `leaving`, and put what we receive
// into `arrived`. So no lock is held while octets travel.
class connection final : public Connection {
public:
    connection(std::unique_ptr<Stream> over, SSL_CTX* context, std::unique_ptr<Verifier> verifier)
        : under(std::move(over)),
          verifier(std::move(verifier)),
          ssl(SSL_new(context)),
          arrived(BIO_new(BIO_s_mem())),
          leaving(BIO_new(BIO_s_mem())) {
        SSL_set_bio(ssl.get(), arrived, leaving);
    }
    ~connection() override { Close(); }

    SSL* Raw() { return ssl.get(); }
    void AllowPlain() { mayBePlain = true; }

    Result<void> Handshake(const Context& context) override;
    bool Encrypted() const override;
    Result<size_t> Read(const Context& context, std::span<uint8_t> into) override;
    Result<void> Write(const Context& context, ByteView octets) override;
    void Close() override;
    std::string Peer() const override { return under->Peer(); }
    std::string Local() const override { return under->Local(); }

private:
    enum class step : uint8_t { Before, Running, Done, Plain, Failed };

    Result<step> begin(const Context& context);
    Result<void> shakeHands(const Context& context);
    Result<void> receive(const Context& context, Bytes& into);
    Bytes takeLeaving();
    Result<size_t> readPlain(const Context& context, std::span<uint8_t> into);
    void sendClose();

    const std::unique_ptr<Stream> under;
    const std::unique_ptr<Verifier> verifier;
    bool mayBePlain = false;  // set before the first use

    // During the handshake only its thread uses these three; afterwards the holder of `mutex`.
    const owned<SSL, SSL_free> ssl;
    BIO* const arrived;
    BIO* const leaving;

    mutable Mutex mutex;
    Condition changed;
    step handshake GUARDED_BY(mutex) = step::Before;
    std::optional<Error> failure GUARDED_BY(mutex);
    std::optional<Context> time GUARDED_BY(mutex);  // for the close message
    bool writing GUARDED_BY(mutex) = false;
    bool closed GUARDED_BY(mutex) = false;
};

Bytes connection::takeLeaving() {
    Bytes octets(BIO_ctrl_pending(leaving));
    if (!octets.empty()) BIO_read(leaving, octets.data(), static_cast<int>(octets.size()));
    return octets;
}

Result<void> connection::receive(const Context& context, Bytes& into) {
    into.resize(recordSize);
    TRY(const auto count, under->Read(context, into));
    into.resize(count);
    return {};
}

Result<void> connection::Handshake(const Context& context) {
    {
        MutexLock lock(mutex);
        if (!changed.Wait(context, mutex,
                          [&]() REQUIRES(mutex) { return handshake != step::Running; })) {
            return context.Cause();
        }
        if (handshake == step::Done || handshake == step::Plain) return {};
        if (closed) return ErrClosed;
        if (handshake == step::Failed) return *failure;
        handshake = step::Running;
    }
    const auto reached = begin(context);
    {
        MutexLock lock(mutex);
        handshake = reached ? *reached : step::Failed;
        if (!reached) failure = reached.error();
        time = context.Detached();
    }
    changed.NotifyAll();
    if (!reached) return reached.error();
    return {};
}

Result<connection::step> connection::begin(const Context& context) {
    if (mayBePlain) {
        Bytes first;
        TRY(receive(context, first));
        BIO_write(arrived, first.data(), static_cast<int>(first.size()));
        if (first.front() != handshakeRecord) return step::Plain;
    }
    TRY(shakeHands(context));
    return step::Done;
}

Result<void> connection::shakeHands(const Context& context) {
    while (true) {
        ERR_clear_error();
        const int result = SSL_do_handshake(ssl.get());
        const int state = SSL_get_error(ssl.get(), result);
        const auto octets = takeLeaving();  // even after a refusal, to tell the reason
        if (result != 1 && state != SSL_ERROR_WANT_READ) {
            const auto error = LibraryError("tls handshake");
            if (!octets.empty()) (void)under->Write(context, octets);
            if (verifier && verifier->Refused()) return *verifier->Refused();
            if (const auto verdict = SSL_get_verify_result(ssl.get()); verdict != X509_V_OK) {
                return Error(
                    Format("certificate not trusted: {}", X509_verify_cert_error_string(verdict)),
                    ErrCertificate);
            }
            return error;
        }
        if (!octets.empty()) TRY(under->Write(context, octets));
        if (result == 1) return {};
        Bytes more;
        const auto received = receive(context, more);
        if (!received) return Wrap("tls handshake", received.error());
        BIO_write(arrived, more.data(), static_cast<int>(more.size()));
    }
}

bool connection::Encrypted() const {
    const MutexLock lock(mutex);
    return handshake == step::Done;
}

// Reads what came with the first octet, then from the stream.
Result<size_t> connection::readPlain(const Context& context, std::span<uint8_t> into) {
    {
        const MutexLock lock(mutex);
        const int count = BIO_read(arrived, into.data(), static_cast<int>(into.size()));
        if (count > 0) return static_cast<size_t>(count);
    }
    return under->Read(context, into);
}

Result<size_t> connection::Read(const Context& context, std::span<uint8_t> into) {
    TRY(Handshake(context));
    if (!Encrypted()) return readPlain(context, into);
    const auto max = static_cast<int>(std::min(into.size(), recordSize));
    while (true) {
        {
            const MutexLock lock(mutex);
            if (closed) return ErrClosed;
            ERR_clear_error();
            const int count = SSL_read(ssl.get(), into.data(), max);
            if (count > 0) return static_cast<size_t>(count);
            const int state = SSL_get_error(ssl.get(), count);
            if (state == SSL_ERROR_ZERO_RETURN) return ErrEnd;
            if (state != SSL_ERROR_WANT_READ) return LibraryError("tls");
            // The other side can ask for new keys again and again. We answer with the next Write,
            // which may never come.
            if (BIO_ctrl_pending(leaving) > maxUnsent) return Error("tls: too much to answer");
        }
        Bytes more;
        if (const auto received = receive(context, more); !received) {
            // Without a close message from the other side, somebody may have cut the connection.
            if (Is(received.error(), ErrEnd)) return ErrCutShort;
            return received.error();
        }
        const MutexLock lock(mutex);
        BIO_write(arrived, more.data(), static_cast<int>(more.size()));
    }
}

Result<void> connection::Write(const Context& context, ByteView octets) {
    TRY(Handshake(context));
    if (!Encrypted()) return under->Write(context, octets);
    while (!octets.empty()) {
        const auto count = std::min(octets.size(), recordSize);
        Bytes record;
        {
            const MutexLock lock(mutex);
            if (closed) return ErrClosed;
            ERR_clear_error();
            if (SSL_write(ssl.get(), octets.data(), static_cast<int>(count)) <= 0) {
                return LibraryError("tls");
            }
            record = takeLeaving();
            writing = true;
        }
        const auto written = under->Write(context, record);
        {
            const MutexLock lock(mutex);
            writing = !written;  // half a record may have been sent: nothing may follow it
        }
        if (!written) return written.error();
        octets = octets.subspan(count);
    }
    return {};
}

void connection::Close() {
    {
        const MutexLock lock(mutex);
        if (closed) return;
        closed = true;
    }
    sendClose();
    under->Close();
}

// Sends the close message, unless that would have to wait.
void connection::sendClose() {
    Bytes message;
    std::optional<Context> root;
    {
        const MutexLock lock(mutex);
        if (handshake != step::Done || writing) return;
        ERR_clear_error();
        SSL_shutdown(ssl.get());
        ERR_clear_error();
        message = takeLeaving();
        root = time;
    }
    const Scope limited(*root, std::chrono::milliseconds(100));
    if (!message.empty()) (void)under->Write(limited, message);
}

// The certificate must contain the host's name or address.
void expectHost(SSL_CTX* context, const std::string& host) {
    auto* wanted = SSL_CTX_get0_param(context);
    X509_VERIFY_PARAM_set_hostflags(wanted, X509_CHECK_FLAG_NO_PARTIAL_WILDCARDS);
    if (X509_VERIFY_PARAM_set1_ip_asc(wanted, host.c_str()) != 1) {
        X509_VERIFY_PARAM_set1_host(wanted, host.c_str(), host.size());
    }
}

}  // namespace

std::unique_ptr<Connection> Accept(std::unique_ptr<Stream> over, const Identity& identity) {
    auto server = std::make_unique<connection>(std::move(over), contextOf(identity), nullptr);
    SSL_set_accept_state(server->Raw());
    return server;
}

std::unique_ptr<Connection> AcceptEither(std::unique_ptr<Stream> over, const Identity& identity) {
    auto server = Accept(std::move(over), identity);
    static_cast<connection&>(*server).AllowPlain();
    return server;
}

Result<std::unique_ptr<Connection>> Connect(const Context& context, std::unique_ptr<Stream> over,
                                            const ClientOptions& options) {
    const owned<SSL_CTX, SSL_CTX_free> settings(SSL_CTX_new(TLS_client_method()));
    if (!settings) return LibraryError("tls");
    SSL_CTX_set_options(settings.get(), SSL_OP_NO_RENEGOTIATION);
    auto verifier = std::make_unique<Verifier>(options.Trust);
    verifier->Use(settings.get());
    if (!options.Trust.Check) {
        if (options.Host.empty()) {  // the library would accept any name
            return Error("tls: no host to look for in the certificate", ErrCertificate);
        }
        expectHost(settings.get(), options.Host);
    }
    if (options.Identity) {
        auto* own = contextOf(*options.Identity);
        STACK_OF(X509)* chain = nullptr;
        SSL_CTX_get0_chain_certs(own, &chain);
        SSL_CTX_use_cert_and_key(settings.get(), SSL_CTX_get0_certificate(own),
                                 SSL_CTX_get0_privatekey(own), chain, 1);
    }
    auto client =
        std::make_unique<connection>(std::move(over), settings.get(), std::move(verifier));
    SSL_set_connect_state(client->Raw());
    const owned<ASN1_OCTET_STRING, ASN1_OCTET_STRING_free> address(
        a2i_IPADDRESS(options.Host.c_str()));
    if (!address && !options.Host.empty()) {
        SSL_set_tlsext_host_name(client->Raw(), options.Host.c_str());
    }
    TRY(client->Handshake(context));
    return client;
}

Result<std::string> ProbeFingerprint(const Context& context, std::unique_ptr<Stream> over) {
    Pin pin("");
    TRY(Connect(context, std::move(over), {.Trust = pin.Trust()}));
    pin.Learn();
    return pin.Fingerprint();
}

}  // namespace tarnwel::tls
