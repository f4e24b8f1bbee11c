/*
 * Connects two Connections in memory to test lost flights, forged records and refused
 * certificates, and then one Connection with a plain OpenSSL client. A side keeps what its
 * connection sends in a queue, and the tests pass it on by hand, so they decide what gets lost or
 * slipped in. After a side's first failure, outcome keeps the text and the connection gets no more
 * datagrams. A stranger runs its whole handshake in its constructor, so a test finds the result in
 * the server's side right after that.
 */
#include "platform/dtls/connection.h"

#include <gtest/gtest.h>
#include <openssl/ssl.h>

#include <deque>

#include "base/text.h"
#include "platform/crypto/hash.h"
#include "platform/crypto/x509.h"
#include "platform/tls/openssl.h"
#include "tests/kit/eventually.h"
#include "tests/kit/octets.h"

namespace tarnwel::dtls {
namespace {

// The callbacks capture this, so a side has to stay where it was made. sent and told come before
// connection, and so outlive it.
struct side {
    std::deque<Bytes> sent;
    std::string told;  // by the other side
    Connection connection{FromUnix(0), [this](ByteView octets) { sent.push_back(Copy(octets)); },
                          [this](ByteView data) { told += AsText(data); }};
    std::optional<Protection> protection;
    std::string outcome = "ok";

    void take(ByteView datagram) {
        if (outcome == "ok") outcome = kit::Show(connection.Receive(datagram));
        if (!protection) protection = connection.TakeProtection();
    }

    void takeFrom(side& other) {
        for (const auto& datagram : std::exchange(other.sent, {})) {
            EXPECT_TRUE(IsRecord(datagram) && datagram.size() <= 1200);
            take(datagram);
        }
    }
};

struct Handshake : testing::Test {
    void start(const std::string& ofClient, const std::string& ofServer) {
        ASSERT_TRUE(server.connection.Start(Role::Server, {ofClient}));
        ASSERT_TRUE(client.connection.Start(Role::Client, {ofServer}));
    }
    void exchange() {
        // Nothing calls Resend here, so when a flight is lost the loop ends instead of waiting.
        while (!client.sent.empty() || !server.sent.empty()) {
            server.takeFrom(client);
            client.takeFrom(server);
        }
    }

    side client;
    side server;
};

TEST_F(Handshake, SurvivesLostFlightsGivesKeysCarriesDataAndCloses) {
    // Lower case on one side shows that fingerprints are compared without regard to case.
    start(LowerCase(client.connection.Fingerprint()), server.connection.Fingerprint());
    EXPECT_LE(client.connection.ResendIn().value(), std::chrono::milliseconds(100));
    // Resend sends nothing until the library's timer has run out, so it is called again and again
    // until a flight appears.
    const auto resent = [&] { return client.connection.Resend() && !client.sent.empty(); };
    client.sent.clear();  // the first flight
    ASSERT_TRUE(kit::Eventually(resent));
    server.takeFrom(client);
    client.takeFrom(server);
    server.takeFrom(client);
    server.sent.clear();  // and the last
    ASSERT_TRUE(kit::Eventually(resent));
    // The server is done by now, so soundRecords drops the clear records of the client's repeated
    // flight. The sealed Finished gets through, and on reading it the library sends the lost
    // flight again.
    exchange();
    ASSERT_TRUE(client.protection && server.protection);

    // Twelve octets of RTP header, with version 2 and sequence number 1, and two of payload.
    const auto plain = kit::FromHex("80600001 00000002 00000003 cafe");
    auto packet = plain;
    ASSERT_TRUE(client.protection->Sender.Protect(packet));
    EXPECT_EQ(Hex(server.protection->Receiver.Unprotect(packet).value()), Hex(plain));

    server.connection.SendData(AsBytes("hello"));
    exchange();
    EXPECT_EQ(client.told, "hello");

    client.connection.Close();
    exchange();
    EXPECT_EQ(server.outcome, ErrEnd.Text);
}

// Anybody can send from the peer's address, even before there are keys.
TEST_F(Handshake, SurvivesMalformedRecords) {
    const auto disturb = [](side& victim) {
        for (const auto* head : {"14 fefd 0000", "14 fefd 0001", "15 fefd 0000", "16 feff 0000",
                                 "16 fefd 0000", "16 fefd 0001", "17 fefd 0000", "17 fefd 0001"}) {
            for (uint16_t size = 0; size <= 80; size++) {
                auto record = kit::FromHex(std::string(head) + "000000000009");
                AppendBig(record, size);
                // Filled with 3, no clear record is well-formed: a change of cipher needs 1, an
                // alert's level is 1 or 2, and a handshake length of 0x030303 = 197379 exceeds
                // maxMessageSize. With epoch 1, those from 24 octets on reach the library, which
                // can't decrypt them.
                record.resize(record.size() + size, 3);
                victim.take(record);
                // One octet short, so the length in the header promises more than there is.
                victim.take(ByteView(record).first(record.size() - 1));
                ASSERT_EQ(victim.outcome, "ok") << Hex(record);
            }
        }
        for (uint8_t number = 0; number < 8; number++) {
            // A well-formed message of 12 + 1 = 13 (0x0d) octets, refused for its type alone. The
            // numbers 0 to 7 include those that the library may be waiting for.
            victim.take(kit::FromHex("16 fefd 0000 000000000009 000d 63 000001 00" +
                                     Hex(Bytes{number}) + " 000000 000001 03"));
        }
        ASSERT_EQ(victim.outcome, "ok");
    };
    start(client.connection.Fingerprint(), server.connection.Fingerprint());
    while (!client.sent.empty() || !server.sent.empty()) {
        // Both sides are disturbed before each flight is delivered, so the forgeries meet the
        // various states of the handshake.
        for (auto* victim : {&client, &server}) disturb(*victim);
        server.takeFrom(client);
        for (auto* victim : {&client, &server}) disturb(*victim);
        client.takeFrom(server);
    }
    EXPECT_TRUE(client.protection && server.protection);
}

TEST_F(Handshake, AClientRefusesAnotherCertificate) {
    // The server expects the right certificate, while the client expects its own and gets the
    // server's.
    start(client.connection.Fingerprint(), client.connection.Fingerprint());
    exchange();
    EXPECT_EQ(client.outcome, ErrFingerprint.Text);
    EXPECT_FALSE(client.protection || server.protection);
}

TEST_F(Handshake, AServerRefusesAnotherCertificate) {
    // The reverse: the client would accept the server, but the server expects its own certificate
    // from the client.
    start(server.connection.Fingerprint(), server.connection.Fingerprint());
    exchange();
    EXPECT_EQ(server.outcome, ErrFingerprint.Text);
    EXPECT_FALSE(client.protection || server.protection);
}

// A client that uses the library with its defaults, which differ from ours.
class stranger {
public:
    struct habits {
        const char* profiles = "SRTP_AES128_CM_SHA1_80";
        const char* ciphers = "ECDHE+AESGCM";
        bool showsCertificate = true;
    };

    stranger(const habits& its, side& server) : server(server) {
        const auto key = crypto::P256Key::Generate();
        const auto certificate = crypto::SelfSigned(key, {.CommonName = "stranger"});
        const auto secret = key.Sec1();
        if (its.showsCertificate) {
            SSL_use_certificate_ASN1(ssl.get(), certificate.data(),
                                     static_cast<int>(certificate.size()));
            SSL_use_PrivateKey_ASN1(EVP_PKEY_EC, ssl.get(), secret.data(), std::ssize(secret));
        }
        if (its.profiles != nullptr) SSL_set_tlsext_use_srtp(ssl.get(), its.profiles);
        SSL_set_cipher_list(ssl.get(), its.ciphers);
        // One BIO for each direction, both owned by ssl afterwards. A memory BIO joins the
        // datagrams of a flight, and soundRecords separates the records again.
        SSL_set_bio(ssl.get(), BIO_new(BIO_s_mem()), BIO_new(BIO_s_mem()));
        SSL_set_options(ssl.get(), SSL_OP_NO_QUERY_MTU);
        SSL_set_mtu(ssl.get(), 1200);

        std::string fingerprint = "sha-256";
        for (const auto octet : crypto::Sha256(certificate)) {
            // 7 is the length of sha-256, so the space comes before the first octet and colons
            // before the others.
            fingerprint += Format("{}{:02X}", fingerprint.size() == 7 ? ' ' : ':', octet);
        }
        EXPECT_TRUE(server.connection.Start(Role::Server, {fingerprint}));
        // The first round brings the hello and the server's answer, the second the client's
        // Finished and the server's, and in the third the client reads the latter.
        for (int flight = 0; flight < 3; flight++) {
            SSL_connect(ssl.get());
            exchange();
        }
    }

    void close() {
        SSL_shutdown(ssl.get());
        exchange();
    }

private:
    void exchange() {
        Bytes datagram(4096);
        const int size = BIO_read(SSL_get_wbio(ssl.get()), datagram.data(), 4096);
        // With nothing to send, BIO_read gives no positive size, and the server gets no datagram.
        if (size > 0) server.take(ByteView(datagram).first(static_cast<size_t>(size)));
        for (const auto& answer : std::exchange(server.sent, {})) {
            BIO_write(SSL_get_rbio(ssl.get()), answer.data(), static_cast<int>(answer.size()));
        }
    }

    side& server;
    const crypto::owned<SSL_CTX, SSL_CTX_free> context{SSL_CTX_new(DTLS_method())};
    const crypto::owned<SSL, SSL_free> ssl{SSL_new(context.get())};
};

TEST(Stranger, GetsNoKeysWithoutACommonProfileOrACertificate) {
    const struct {
        stranger::habits habits;
        std::string_view want;
    } cases[] = {
        {{}, "ok"},
        {{.profiles = "SRTP_AES128_CM_SHA1_32"}, ErrNoProfile.Text},
        {{.profiles = nullptr}, ErrNoProfile.Text},
        {{.showsCertificate = false}, "peer did not return a certificate"},
    };
    for (const auto& c : cases) {
        side server;
        const stranger client(c.habits, server);
        // The library's own text comes with something in front, hence ends_with. Without a common
        // profile the handshake itself succeeds, and deriveKeys is what fails.
        EXPECT_TRUE(server.outcome.ends_with(c.want)) << server.outcome;
        EXPECT_EQ(server.protection.has_value(), c.want == "ok") << c.want;
    }
}

// Anybody can send from the peer's address.
TEST(Stranger, ForgedRecordsDontEndTheConnection) {
    // Its one octet of content is less than minSealedSize.
    const auto tooShort = kit::FromHex("17 fefd 0001 00000000000a 0001 00");
    // The server doesn't offer CHACHA20, so the second list ends up with AES-GCM. The third gives
    // a CBC cipher with a separate MAC, whose records are checked in another way.
    for (const char* ciphers :
         {"ECDHE+AESGCM", "ECDHE+CHACHA20:ECDHE+AESGCM", "ECDHE-ECDSA-AES128-SHA"}) {
        side server;
        stranger client({.ciphers = ciphers}, server);
        ASSERT_TRUE(server.protection) << ciphers << ": " << server.outcome;
        for (const auto* head : {"14 fefd 0001", "15 fefd 0000", "15 fefd 0001", "15 fefd 0002",
                                 "16 fefd 0000", "16 fefd 0001", "17 fefd 0001", "17 feff 0001"}) {
            for (uint16_t size = 0; size <= 80; size++) {
                auto record = kit::FromHex(std::string(head) + "000000000009");
                AppendBig(record, size);
                // Filled with 2, the alert of two octets in epoch 0 is a well-formed fatal one. It
                // is dropped because the handshake is done.
                record.resize(record.size() + size, 2);
                server.take(record);
                server.take(ByteView(record).first(record.size() - 1));
                Append(record, tooShort);
                server.take(record);
                // The library reads on inside a record whose header it has refused.
                std::ranges::copy(tooShort, record.begin() + 13);
                // tooShort now begins right after the header of 13 octets. It fits even if size is
                // 0, because its own 14 octets were appended before.
                server.take(record);
                ASSERT_EQ(server.outcome, "ok") << ciphers << ": " << Hex(record);
            }
        }
        // The forgeries don't draw an alert or any other answer either.
        EXPECT_TRUE(server.sent.empty()) << ciphers;
        // A genuine record still gets through after all the forged ones, and ends the connection
        // in the regular way.
        client.close();
        EXPECT_EQ(server.outcome, ErrEnd.Text) << ciphers;
    }
}

}  // namespace
}  // namespace tarnwel::dtls
