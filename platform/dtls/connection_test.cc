#include "platform/dtls/connection.h"

#include <gtest/gtest.h>

#include <deque>

#include "tests/kit/eventually.h"
#include "tests/kit/octets.h"

namespace tarnwel::dtls {
namespace {

struct side {
    std::deque<Bytes> sent;
    Connection connection{FromUnix(0), [this](ByteView octets) { sent.push_back(Copy(octets)); }};
    std::optional<Protection> protection;
    std::string outcome = "ok";

    void takeFrom(side& other) {
        for (const auto& datagram : std::exchange(other.sent, {})) {
            EXPECT_TRUE(IsRecord(datagram) && datagram.size() <= 1200);
            if (outcome == "ok") outcome = kit::Show(connection.Receive(datagram));
            if (!protection) protection = connection.TakeProtection();
        }
    }
};

struct Handshake : testing::Test {
    void start(const std::string& ofClient, const std::string& ofServer) {
        ASSERT_TRUE(server.connection.Start(Role::Server, {ofClient}));
        ASSERT_TRUE(client.connection.Start(Role::Client, {ofServer}));
    }
    void exchange() {
        while (!client.sent.empty() || !server.sent.empty()) {
            server.takeFrom(client);
            client.takeFrom(server);
        }
    }

    side client;
    side server;
};

TEST_F(Handshake, SurvivesLostFlightsGivesKeysAndCloses) {
    start(LowerCase(client.connection.Fingerprint()), server.connection.Fingerprint());
    EXPECT_LE(client.connection.ResendIn().value(), std::chrono::milliseconds(100));
    const auto resent = [&] { return client.connection.Resend() && !client.sent.empty(); };
    client.sent.clear();  // the first flight
    ASSERT_TRUE(kit::Eventually(resent));
    server.takeFrom(client);
    client.takeFrom(server);
    server.takeFrom(client);
    server.sent.clear();  // and the last
    ASSERT_TRUE(kit::Eventually(resent));
    exchange();
    ASSERT_TRUE(client.protection && server.protection);

    const auto plain = kit::FromHex("80600001 00000002 00000003 cafe");
    auto packet = plain;
    ASSERT_TRUE(client.protection->Sender.Protect(packet));
    EXPECT_EQ(Hex(server.protection->Receiver.Unprotect(packet).value()), Hex(plain));

    client.connection.Close();
    exchange();
    EXPECT_EQ(server.outcome, ErrEnd.Text);
}

TEST_F(Handshake, AClientRefusesAnotherCertificate) {
    start(client.connection.Fingerprint(), client.connection.Fingerprint());
    exchange();
    EXPECT_EQ(client.outcome, ErrFingerprint.Text);
    EXPECT_FALSE(client.protection || server.protection);
}

TEST_F(Handshake, AServerRefusesAnotherCertificate) {
    start(server.connection.Fingerprint(), server.connection.Fingerprint());
    exchange();
    EXPECT_EQ(server.outcome, ErrFingerprint.Text);
    EXPECT_FALSE(client.protection || server.protection);
}

}  // namespace
}  // namespace tarnwel::dtls
