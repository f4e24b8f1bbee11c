#include <gtest/gtest.h>

#include "base/text.h"
#include "base/thread.h"
#include "platform/tls/connection.h"
#include "platform/tls/openssl.h"
#include "tests/kit/certificate.h"
#include "tests/kit/clock.h"
#include "tests/kit/octets.h"
#include "tests/kit/stream.h"

namespace tarnwel::tls {
namespace {

using std::chrono::seconds;

Identity serverIdentity() { return *Identity::FromPem(kit::ServerPem); }

Trust pinned() {
    static Pin pin(kit::ServerFingerprint);
    return pin.Trust();
}

Trust trusting(std::string_view authorities) {
    Trust trust;
    trust.Authorities = authorities;
    return trust;
}

Result<std::string> readText(const Context& context, Stream& from, size_t count) {
    Bytes octets(count);
    TRY(ReadFull(context, from, octets));
    return std::string(AsText(octets));
}

struct Tls : testing::Test {
    kit::FakeClock Clock;
    Context Root = Context::Root(Clock);
};

// Connects with these options and sends "secret". Returns the client's result and what the server
// received.
std::string meet(const Context& context, const ClientOptions& options) {
    auto [near, far] = kit::MemoryStream::Pair();
    std::string got;
    const auto connection = Accept(std::move(far), serverIdentity());
    Thread server("server", [&] { got = kit::Show(readText(context, *connection, 6)); });
    std::string seen = "connected";
    auto client = Connect(context, std::move(near), options);
    if (client) {
        EXPECT_TRUE((*client)->Write(context, AsBytes("secret")));
    } else {
        seen = client.error().Text() + (Is(client.error(), ErrCertificate) ? " (certificate)" : "");
    }
    server.Join();
    return seen + " | " + (got == "secret" ? got : "nothing");
}

TEST_F(Tls, NothingIsSentToAServerThatIsNotTrusted) {
    const ErrorKind changed("lamp: another certificate");
    Pin another("9e4d");
    Trust refusing;
    refusing.Check = [&](const std::vector<Bytes>& chain) -> Result<void> {
        EXPECT_EQ(Fingerprint(chain.at(0)), kit::ServerFingerprint);
        return changed;
    };
    const struct {
        const char* name;
        ClientOptions options;
        const char* want;
    } cases[] = {
        {"known authority", {"lamp.test", trusting(kit::ServerPem)}, "connected | secret"},
        {"by address", {"127.0.0.1", trusting(kit::ServerPem)}, "connected | secret"},
        {"another name",
         {"other.test", trusting(kit::ServerPem)},
         "certificate not trusted: hostname mismatch (certificate) | nothing"},
        {"another address",
         {"127.0.0.2", trusting(kit::ServerPem)},
         "certificate not trusted: IP address mismatch (certificate) | nothing"},
        {"no name",
         {"", trusting(kit::ServerPem)},
         "tls: no host to look for in the certificate (certificate) | nothing"},
        {"the system's authorities",
         {"lamp.test", {}},
         "certificate not trusted: self-signed certificate (certificate) | nothing"},
        {"pinned", {"x", pinned()}, "connected | secret"},
        {"pinned to another",
         {"x", another.Trust()},
         "certificate not trusted (certificate) | nothing"},
        {"own check", {"x", refusing}, "lamp: another certificate | nothing"},
    };
    for (const auto& c : cases) EXPECT_EQ(meet(Root, c.options), c.want) << c.name;
}

struct ends {
    std::unique_ptr<Connection> Client;
    std::unique_ptr<Connection> Server;
};

ends connect(const Context& context, size_t held) {
    auto [near, far] = kit::MemoryStream::Pair(held);
    ends both;
    both.Server = Accept(std::move(far), serverIdentity());
    Thread shaking("server", [&] { EXPECT_TRUE(both.Server->Handshake(context)); });
    auto client = Connect(context, std::move(near), {"", pinned()});
    shaking.Join();
    if (client) both.Client = *std::move(client);
    return both;
}

// Both sides send far more than the connection holds before they read. With one lock for both
// directions this would never end.
TEST_F(Tls, ReadsWhileAnotherThreadWrites) {
    auto both = connect(Root, 1000);
    const std::string much(300'000, 'x');
    const auto exchange = [&](Connection& end) {
        Thread writer("writer", [&] { EXPECT_TRUE(end.Write(Root, AsBytes(much))); });
        EXPECT_EQ(kit::Show(readText(Root, end, much.size())), much);
    };
    Thread other("other", [&] { exchange(*both.Server); });
    exchange(*both.Client);
}

TEST_F(Tls, TellsAnOrderlyEndFromACut) {
    auto both = connect(Root, 1 << 20);
    both.Server->Close();
    uint8_t octet[1];
    EXPECT_EQ(kit::Show(both.Client->Read(Root, octet)), "end of input");
    EXPECT_EQ(kit::Show(both.Server->Read(Root, octet)), "closed");

    auto [near, far] = kit::MemoryStream::Pair();
    auto* wire = near.get();
    auto server = Accept(std::move(far), serverIdentity());
    Thread shaking("server", [&] { EXPECT_TRUE(server->Handshake(Root)); });
    auto client = Connect(Root, std::move(near), {"", pinned()});
    shaking.Join();
    wire->Close();
    EXPECT_EQ(kit::Show(server->Read(Root, octet)), "unexpected end of input");
}

TEST_F(Tls, ATimeLimitOfAReadLeavesTheConnectionWhole) {
    auto both = connect(Root, 1 << 20);
    Scope limited(Root, seconds(5));
    Thread later("clock", [&] { Clock.Advance(seconds(5)); });
    EXPECT_EQ(kit::Show(readText(limited, *both.Client, 2)), "time limit exceeded");
    EXPECT_TRUE(both.Server->Write(Root, AsBytes("ok")));
    EXPECT_EQ(kit::Show(readText(Root, *both.Client, 2)), "ok");
}

// Uses the library directly, since our own client would not do this.
TEST_F(Tls, EndsWhenThePeerAsksForNewKeysForEver) {
    auto wire = kit::MemoryStream::Pair();
    auto& near = *wire.first;
    const auto server = Accept(std::move(wire.second), serverIdentity());
    std::string seen;
    Thread reader("server", [&] {
        uint8_t octet[1];
        seen = kit::Show(server->Read(Root, octet));
    });
    const owned<SSL_CTX, SSL_CTX_free> settings(SSL_CTX_new(TLS_client_method()));
    const owned<SSL, SSL_free> client(SSL_new(settings.get()));
    SSL_set_connect_state(client.get());
    auto* const arrived = BIO_new(BIO_s_mem());
    auto* const leaving = BIO_new(BIO_s_mem());
    SSL_set_bio(client.get(), arrived, leaving);
    const auto step = [&] {
        const bool done = SSL_do_handshake(client.get()) == 1;
        Bytes octets(BIO_ctrl_pending(leaving));
        BIO_read(leaving, octets.data(), static_cast<int>(octets.size()));
        EXPECT_TRUE(near.Write(Root, octets));
        return done;
    };
    while (!step()) {
        Bytes octets(1 << 16);
        octets.resize(*near.Read(Root, octets));
        BIO_write(arrived, octets.data(), static_cast<int>(octets.size()));
    }
    for (int i = 0; i < 5000; i++) {
        SSL_key_update(client.get(), SSL_KEY_UPDATE_REQUESTED);
        step();
    }
    near.Close();
    reader.Join();
    EXPECT_EQ(seen, "tls: too much to answer");
}

TEST_F(Tls, ASilentClientEndsWithTheContext) {
    auto [near, far] = kit::MemoryStream::Pair();
    auto server = Accept(std::move(far), serverIdentity());
    const Scope limited(Root, seconds(10));
    Thread later("clock", [&] { Clock.Advance(seconds(10)); });
    EXPECT_EQ(kit::Show(server->Handshake(limited)), "tls handshake: time limit exceeded");
    later.Join();
}

TEST_F(Tls, RefusesInvalidIdentities) {
    const std::string pem(kit::ServerPem);
    const auto keyAt = pem.find("-----BEGIN EC");
    const std::string otherKey = R"(-----BEGIN EC PRIVATE KEY-----
MHcCAQEEIOC9N2iuQSx0D94X5l8rlYt9Bcmqtooj2n5jdYJAC+vxoAoGCCqGSM49
AwEHoUQDQgAE41sbbo2cQ163umwe5S8a9Ode4LWoYm4dZ86xiEYYSYVCK+IgRKF3
RwHsMT1nYItFnoEpcQer5sSHXiXnsnaSxg==
-----END EC PRIVATE KEY-----)";
    const std::string keyOfOtherKind = R"(-----BEGIN PRIVATE KEY-----
MC4CAQAwBQYDK2VwBCIEIMzCvayDPqyilQK5INwn5roDFWz/Nfkslzmhk/mZK3YR
-----END PRIVATE KEY-----)";
    EXPECT_TRUE(Identity::FromPem(pem.substr(keyAt) + pem.substr(0, keyAt)));  // any order
    EXPECT_FALSE(Identity::FromPem(""));
    EXPECT_FALSE(Identity::FromPem(pem.substr(0, keyAt)));
    EXPECT_FALSE(Identity::FromPem(pem.substr(0, keyAt) + otherKey));
    EXPECT_FALSE(Identity::FromPem(pem.substr(0, keyAt) + keyOfOtherKind));
}

}  // namespace
}  // namespace tarnwel::tls
