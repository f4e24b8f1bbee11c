/*
 * Runs a DTLS handshake through OpenSSL without a socket, checks the peer's certificate against
 * announced fingerprints and derives keys for SRTP. Receive cuts a datagram into the records that
 * soundRecords lets through and puts them one by one into incoming, where the library fetches them
 * through the read callback while advance runs. What the library writes goes straight to send.
 * Until established is set, advance continues the handshake; from then on it reads data. The
 * context has to be complete before attach makes the SSL object, and Start has to set the role
 * before Receive.
 */
#include "platform/dtls/connection.h"

#include <openssl/err.h>
#include <openssl/srtp.h>

#include <algorithm>

#include "base/cursor.h"
#include "base/text.h"
#include "platform/crypto/secret.h"
#include "platform/crypto/x509.h"
#include "platform/tls/openssl.h"

namespace tarnwel::dtls {
namespace {

using namespace std::chrono_literals;
using crypto::must;
using crypto::owned;

// Set as the library's MTU, so longer handshake messages go out in fragments.
constexpr long maxDatagramSize = 1200;
constexpr unsigned firstResendMicroseconds = 100'000;  // the library's own second is noticeable
constexpr unsigned maxResendMicroseconds = 3'200'000;
constexpr auto profiles = "SRTP_AEAD_AES_128_GCM:SRTP_AES128_CM_SHA1_80";
constexpr auto ciphers = "ECDHE+AESGCM:ECDHE+AES";
constexpr size_t minSealedSize = 8 + 16;  // GCM's nonce and tag; CBC adds more
// Also the size of the buffer in advance. Decrypting makes a record no longer, so one read takes
// all of it.
constexpr size_t maxSealedSize = 2048;
constexpr size_t maxMessageSize = 16 << 10;
constexpr std::string_view exporterLabel = "EXTRACTOR-dtls_srtp";

struct hashRow {
    std::string_view name;
    const EVP_MD* (*digest)();
};

// sha-256 has to stay first, because makeCertificate announces the fingerprint by hashes[0].
constexpr hashRow hashes[] = {
    {"sha-256", EVP_sha256}, {"sha-384", EVP_sha384}, {"sha-512", EVP_sha512}};

// Returns an empty string if the digest fails; judge doesn't count that as a match.
std::string fingerprintOf(const X509* certificate, const hashRow& hash) {
    uint8_t sum[EVP_MAX_MD_SIZE];
    unsigned size = 0;
    if (X509_digest(certificate, hash.digest(), sum, &size) != 1) return "";
    std::string text(hash.name);
    for (unsigned i = 0; i < size; i++) text += Format("{}{:02X}", i == 0 ? ' ' : ':', sum[i]);
    return text;
}

unsigned nextResend(SSL* /*ssl*/, unsigned last) {
    // The library passes 0 the first time. The waits are then 100, 200, 400, 800, 1600 and 3200
    // ms, and stay at the last.
    return last == 0 ? firstResendMicroseconds : std::min(2 * last, maxResendMicroseconds);
}

// Whether this side can receive such a message before there are keys.
bool isClearMessage(uint8_t type, Role receiver) {
    switch (type) {
        case SSL3_MT_CERTIFICATE: return true;
        case SSL3_MT_CLIENT_HELLO:
        case SSL3_MT_CLIENT_KEY_EXCHANGE:
        case SSL3_MT_CERTIFICATE_VERIFY: return receiver == Role::Server;
        case SSL3_MT_SERVER_HELLO:
        case DTLS1_MT_HELLO_VERIFY_REQUEST:
        case SSL3_MT_SERVER_KEY_EXCHANGE:
        case SSL3_MT_CERTIFICATE_REQUEST:
        case SSL3_MT_SERVER_DONE: return receiver == Role::Client;
        // Finished ends up here as well: it follows the change of cipher, so it comes in a sealed
        // record.
        default: return false;
    }
}

// Whether a record holds nothing but handshake messages or fragments of them:
//
//     type(8)   length(24)   number(16)   offset(24)   size(24)   piece
bool holdsMessages(ByteView content, Role receiver) {
    Cursor in(content);
    const auto big24 = [&] { return uint32_t{in.Octet()} << 16 | in.Big<uint16_t>(); };
    // Runs at least once, so empty content fails for lack of a header instead of passing as a list
    // of no messages.
    do {
        const auto type = in.Octet();
        const auto length = big24();
        in.Skip(2);
        const auto offset = big24();
        const auto size = big24();
        const bool isEmpty = length == 0;
        // The server's done message has no body, and the others must have one. offset and size
        // have 24 bits each, so their sum fits: a piece of 200 at 900 in a message of 1000 is
        // refused, since 1100 > 1000.
        if (!isClearMessage(type, receiver) || isEmpty != (type == SSL3_MT_SERVER_DONE) ||
            length > maxMessageSize || offset + size > length) {
            return false;
        }
        in.Skip(size);
    } while (!in.AtEnd());
    return !in.Failed();
}

// Whether such a record can come before there are keys.
bool isClear(uint8_t type, ByteView content, Role receiver) {
    switch (type) {
        case SSL3_RT_CHANGE_CIPHER_SPEC: return content.size() == 1 && content[0] == 1;
        case SSL3_RT_ALERT:
            return content.size() == 2 &&
                   (content[0] == SSL3_AL_WARNING || content[0] == SSL3_AL_FATAL);
        case SSL3_RT_HANDSHAKE: return holdsMessages(content, receiver);
        default: return false;
    }
}

// The records of a datagram that the peer can have sent. The library treats others as fatal, even
// inside a record whose header it refuses, and anybody can send them.
//
//     type(8)   version(16)   epoch(16)   number(48)   length(16)   content
std::vector<ByteView> soundRecords(ByteView datagram, Role receiver, bool established) {
    std::vector<ByteView> records;
    for (Cursor in(datagram); !in.AtEnd();) {
        const auto rest = in.Rest();
        const auto type = in.Octet();
        const auto version = in.Big<uint16_t>();
        const auto epoch = in.Big<uint16_t>();
        in.Skip(6);
        const auto content = in.Take(in.Big<uint16_t>());
        // Epoch 1 is the first with keys, and stays the current one because renegotiation is off.
        // Sealed records count before established is set too, since the peer's Finished is one of
        // them.
        const bool sealed = version == DTLS1_2_VERSION && epoch == 1 &&
                            content.size() >= minSealedSize && content.size() <= maxSealedSize;
        // The version is left open, because a first hello commonly bears the number of DTLS 1.0.
        // After the handshake clear records are dropped, including those that the peer repeats.
        const bool clear = !established && epoch == 0 && isClear(type, content, receiver);
        // The cursor is past this record by now, so rest without what is left is the header and
        // the content. The view points into the caller's datagram.
        if (sealed || clear) records.push_back(rest.first(rest.size() - in.Left()));
    }
    return records;
}

}  // namespace

struct Connection::state {
    void makeCertificate(WallTime now);
    void attach();
    Result<void> take(ByteView datagram);
    Result<void> advance();
    Result<void> deriveKeys();
    Result<void> outcome(int result) const;

    static int judge(X509_STORE_CTX* store, void* self);
    static int read(BIO* bio, char* into, int size);
    static int write(BIO* bio, const char* octets, int size);

    std::function<void(ByteView)> send;
    std::function<void(ByteView)> receive;
    std::string fingerprint;
    std::vector<std::string> expected;
    bool mismatch = false;
    bool established = false;
    // A view of the caller's octets, set only while take runs.
    ByteView incoming;
    std::optional<Protection> protection;

    // Members are destroyed from last to first: the SSL object goes with its BIO while the method
    // that the BIO uses still exists.
    owned<BIO_METHOD, BIO_meth_free> method;
    owned<SSL_CTX, SSL_CTX_free> context;
    owned<SSL, SSL_free> ssl;
};

int Connection::state::judge(X509_STORE_CTX* store, void* self) {
    auto& own = *static_cast<state*>(self);
    // Takes the place of the library's check of the chain, so a self-signed certificate will do.
    // One match between any of the hashes and any of the announced fingerprints is enough.
    for (const auto& hash : hashes) {
        const auto actual = fingerprintOf(X509_STORE_CTX_get0_cert(store), hash);
        for (const auto& one : own.expected) {
            if (!actual.empty() && SameIgnoringCase(one, actual)) return 1;
        }
    }
    // Makes outcome return ErrFingerprint instead of the library's own error.
    own.mismatch = true;
    X509_STORE_CTX_set_error(store, X509_V_ERR_CERT_REJECTED);
    return 0;
}

// The library's memory BIO would join datagrams; ours keeps them apart.
int Connection::state::read(BIO* bio, char* into, int size) {
    // Hands the datagram out once. The next read finds nothing and asks for a retry, which
    // SSL_get_error reports as SSL_ERROR_WANT_READ and outcome turns into success.
    const auto datagram = std::exchange(static_cast<state*>(BIO_get_data(bio))->incoming, {});
    BIO_clear_retry_flags(bio);
    if (datagram.empty()) {
        BIO_set_retry_read(bio);
        return -1;
    }
    // What exceeds size is lost, as with a datagram socket.
    const auto taken = std::min(datagram.size(), static_cast<size_t>(size));
    std::copy_n(AsText(datagram).data(), taken, into);
    return static_cast<int>(taken);
}

int Connection::state::write(BIO* bio, const char* octets, int size) {
    static_cast<state*>(BIO_get_data(bio))->send(AsBytes({octets, static_cast<size_t>(size)}));
    // The library is told that everything went out. If a handshake datagram gets lost, Resend
    // makes up for it.
    return size;
}

void Connection::state::makeCertificate(WallTime now) {
    const auto key = crypto::P256Key::Generate();
    const auto certificate = crypto::SelfSigned(
        key, {.CommonName = "WebRTC", .NotBefore = now - 24h, .NotAfter = now + 30 * 24h});
    auto secret = key.Sec1();
    // Declared after secret, so it is destroyed first, while the octets still exist.
    const crypto::Wiper wiper(secret);
    must(SSL_CTX_use_certificate_ASN1(context.get(), static_cast<int>(certificate.size()),
                                      certificate.data()) == 1);
    must(SSL_CTX_use_PrivateKey_ASN1(EVP_PKEY_EC, context.get(), secret.data(),
                                     static_cast<long>(secret.size())) == 1);
    fingerprint = fingerprintOf(SSL_CTX_get0_certificate(context.get()), hashes[0]);
}

void Connection::state::attach() {
    method.reset(must(BIO_meth_new(BIO_TYPE_SOURCE_SINK, "datagrams")));
    BIO_meth_set_read(method.get(), read);
    BIO_meth_set_write(method.get(), write);
    BIO_meth_set_ctrl(method.get(), [](BIO*, int command, long, void*) -> long {
        // The library flushes after writing a flight and takes 0 as a failure there. For other
        // commands 0 says that they aren't supported.
        return command == BIO_CTRL_FLUSH ? 1 : 0;
    });
    ssl.reset(must(SSL_new(context.get())));
    BIO* bio = must(BIO_new(method.get()));
    // The callbacks find their state by this pointer, so the state mustn't move. Connection keeps
    // it on the heap for that.
    BIO_set_data(bio, this);
    // Without this the library refuses to read from or write to the BIO.
    BIO_set_init(bio, 1);
    // Takes ownership of bio, with one reference for both directions, so nothing here frees it.
    SSL_set_bio(ssl.get(), bio, bio);
    SSL_set_mtu(ssl.get(), maxDatagramSize);
    DTLS_set_timer_cb(ssl.get(), nextResend);
}

Result<void> Connection::state::outcome(int result) const {
    const int reason = SSL_get_error(ssl.get(), result);
    if (reason == SSL_ERROR_WANT_READ) return {};
    if (reason == SSL_ERROR_ZERO_RETURN) return ErrEnd;
    auto error = tls::LibraryError("dtls");
    return mismatch ? Error(ErrFingerprint) : error;
}

Result<void> Connection::state::take(ByteView datagram) {
    incoming = datagram;
    auto result = advance();
    // The octets belong to the caller, so no view of them may stay behind, even if the library
    // hasn't fetched them.
    incoming = {};
    return result;
}

Result<void> Connection::state::advance() {
    // SSL_get_error also looks at the thread's error queue. An old entry there would turn a mere
    // wait for the next datagram into a failure.
    ERR_clear_error();
    if (!established) {
        if (const int result = SSL_do_handshake(ssl.get()); result != 1) return outcome(result);
        established = true;
        TRY(deriveKeys());
    }
    // Reading also repeats our last flight for a peer that missed it.
    uint8_t data[maxSealedSize];
    for (;;) {
        const int size = SSL_read(ssl.get(), data, sizeof data);
        // The way out of the loop, in good cases too: with no more data the library wants to read,
        // and outcome returns success.
        if (size <= 0) return outcome(size);
        if (receive) receive(ByteView(data).first(static_cast<size_t>(size)));
    }
}

// Section 4.2: the client's key, the server's key, the client's salt, the server's salt.
Result<void> Connection::state::deriveKeys() {
    const auto* profile = SSL_get_selected_srtp_profile(ssl.get());
    if (profile == nullptr) return ErrNoProfile;  // the handshake itself accepts this
    const auto suite =
        profile->id == SRTP_AEAD_AES_128_GCM ? srtp::Suite::Aes128Gcm : srtp::Suite::Aes128Sha1_80;
    const size_t key = srtp::KeySize(suite);
    const size_t salt = srtp::SaltSize(suite);
    Bytes material(2 * (key + salt));
    const crypto::Wiper wiper(material);
    // The last 0 says that there is no context, which gives other octets than an empty context
    // would.
    if (SSL_export_keying_material(ssl.get(), material.data(), material.size(),
                                   exporterLabel.data(), exporterLabel.size(), nullptr, 0,
                                   0) != 1) {
        return tls::LibraryError("dtls");
    }
    const auto keysOf = [&](bool server) {
        const ByteView all(material);
        // With a key of 16 and a salt of 12 octets, material has 56: the client's key at 0, the
        // server's at 16, the client's salt at 32 and the server's at 44.
        return srtp::Keys{suite, all.subspan(server ? key : 0, key),
                          all.subspan(2 * key + (server ? salt : 0), salt)};
    };
    const bool server = SSL_is_server(ssl.get()) == 1;
    // Each side sends with its own keys and receives with the other's.
    TRY(auto sender, srtp::Sender::New(keysOf(server)));
    TRY(auto receiver, srtp::Receiver::New(keysOf(!server)));
    protection = Protection{std::move(sender), std::move(receiver)};
    return {};
}

Connection::Connection(WallTime now, std::function<void(ByteView)> send,
                       std::function<void(ByteView)> receive)
    : own(std::make_unique<state>()) {
    own->send = std::move(send);
    own->receive = std::move(receive);
    own->context.reset(must(SSL_CTX_new(DTLS_method())));
    SSL_CTX* context = own->context.get();
    must(SSL_CTX_set_min_proto_version(context, DTLS1_2_VERSION) == 1);
    must(SSL_CTX_set_cipher_list(context, ciphers) == 1);
    must(SSL_CTX_set_tlsext_use_srtp(context, profiles) == 0);  // returns 0 on success
    // Without tickets and a session cache no session is resumed, which would skip the certificate
    // and so judge. Without renegotiation the epoch stays at 1, as soundRecords expects.
    SSL_CTX_set_options(context, SSL_OP_NO_QUERY_MTU | SSL_OP_NO_TICKET | SSL_OP_NO_RENEGOTIATION);
    SSL_CTX_set_options(context, SSL_OP_NO_ENCRYPT_THEN_MAC);  // with it, a forged MAC is fatal
    SSL_CTX_set_session_cache_mode(context, SSL_SESS_CACHE_OFF);
    // Without these flags the result of `judge` is ignored, and any certificate connects.
    SSL_CTX_set_verify(context, SSL_VERIFY_PEER | SSL_VERIFY_FAIL_IF_NO_PEER_CERT, nullptr);
    SSL_CTX_set_cert_verify_callback(context, state::judge, own.get());
    // SSL_new in attach takes its settings from the context, so the options and the certificate
    // have to be there first.
    own->makeCertificate(now);
    own->attach();
}

// Defined here because unique_ptr can delete a state only where the type is complete.
Connection::~Connection() = default;

const std::string& Connection::Fingerprint() const { return own->fingerprint; }

Result<void> Connection::Start(Role role, std::vector<std::string> fingerprints) {
    own->expected = std::move(fingerprints);
    (role == Role::Client ? SSL_set_connect_state : SSL_set_accept_state)(own->ssl.get());
    // A client sends its first hello here. A server finds nothing to read yet and returns success.
    return own->advance();
}

Result<void> Connection::Receive(ByteView datagram) {
    const Role role = SSL_is_server(own->ssl.get()) == 1 ? Role::Server : Role::Client;
    for (const auto record : soundRecords(datagram, role, own->established)) {
        // The first failure drops the rest of the datagram. A datagram without a single sound
        // record is ignored and counts as success.
        TRY(own->take(record));
    }
    return {};
}

std::optional<Protection> Connection::TakeProtection() {
    return std::exchange(own->protection, std::nullopt);
}

void Connection::SendData(ByteView data) {
    if (!own->established || data.empty()) return;
    SSL_write(own->ssl.get(), data.data(), static_cast<int>(data.size()));
    // The result of the write is ignored, so its error mustn't stay in the queue for the next user
    // of the library on this thread.
    ERR_clear_error();
}

std::optional<Duration> Connection::ResendIn() const {
    if (own->established) return std::nullopt;
    // The library writes its own timeval. On 32-bit boards its members have 32 bits with Debian 12,
    // and 64 with 13. So the second or the third word has the microseconds, and the other is 0.
    alignas(int64_t) int32_t words[4]{};
    if (SSL_ctrl(own->ssl.get(), DTLS_CTRL_GET_TIMEOUT, 0, words) != 1) return std::nullopt;
    // 100 ms left is {0, 100000, 0, 0} with members of 32 bits and {0, 0, 100000, 0} with 64; both
    // sums give 100000. The latter needs little-endian words.
    return std::chrono::seconds(words[0]) + std::chrono::microseconds(words[1] + words[2]);
}

Result<void> Connection::Resend() {
    ERR_clear_error();
    // Gives 0 and sends nothing while the time isn't up, so calling early does no harm.
    if (DTLSv1_handle_timeout(own->ssl.get()) < 0) return tls::LibraryError("dtls");
    return {};
}

void Connection::Close() {
    if (!own->established || (SSL_get_shutdown(own->ssl.get()) & SSL_SENT_SHUTDOWN) != 0) return;
    // Sends the notice and doesn't wait for the peer's.
    SSL_shutdown(own->ssl.get());
    ERR_clear_error();
}

}  // namespace tarnwel::dtls
