/*
 * Runs the accessory's side against a test client and against fixed values. The private keys a and
 * b and the salt are constants, so each public key, session key and proof comes out the same on
 * every run. The remaining tests cover a client key with a single octet, proofs that must fail and
 * public keys that must be refused.
 */
#include "homekit/srp/srp.h"

#include <gtest/gtest.h>

#include "tests/homekit/srp_client.h"
#include "tests/kit/octets.h"

namespace tarnwel::srp {
namespace {

using homekit::SrpClient;

// The names and secrets of RFC 5054's example, in HomeKit's group and with its hash.
const Bytes salt = kit::FromHex("BEB25379D1A8581EB5A727673A2441EE");
const Bytes a = kit::FromHex("60975527035CF2AD1989806F0407210BC81EDC04E2762A56AFD529DDDA2D4393");
const Bytes b = kit::FromHex("E487CB59D31AC550471E81F00F6928E01DDA08E974A004F49E61F5D105284D20");

Server server() { return *Server::New("alice", salt, Verifier(salt, "alice", "password123"), b); }

// The first 12 octets as 24 hex digits, enough to recognise a value.
std::string start(const Bytes& octets) { return Hex(octets).substr(0, 24); }

TEST(Srp, KnownExchange) {
    EXPECT_EQ(start(Verifier(salt, "alice", "password123")), "9b34faad50ec897f0ae90fa8");
    auto accessory = server();
    EXPECT_EQ(start(accessory.PublicKey()), "40f57088a482d4c7733384fe");
    ASSERT_EQ(accessory.PublicKey().size(), 384U);

    // The client works out its secret and proofs from the password, without seeing the verifier.
    // The last check, that both sides hold the same server proof, therefore ties the two
    // calculations together.
    const SrpClient client("alice", "password123", a, salt, accessory.PublicKey());
    EXPECT_EQ(start(client.Secret), "f11f472af435b825f89fea89");
    EXPECT_EQ(start(client.Proof), "5f7c14ab57ed0e94fd1d78c6");
    ASSERT_TRUE(accessory.SetClientKey(SrpClient::PublicKey(a)));
    EXPECT_EQ(start(accessory.SessionKey()), "5cbc219db052138ee1148c71");
    const auto proof = accessory.Verify(client.Proof);
    ASSERT_TRUE(proof) << proof.error();
    EXPECT_EQ(start(*proof), "2fa0e81f5cb73b88fa096427");
    EXPECT_EQ(*proof, client.ServerProof);
}

// The client's secret is 2, its key 25: padded in u, but one octet in both proofs.
TEST(Srp, AShortClientKey) {
    auto accessory = server();
    ASSERT_TRUE(accessory.SetClientKey(Bytes{25}));
    const auto proof = accessory.Verify(
        kit::FromHex("8b58a7152e67d564f82582f418e59cd33a383023af32cac6bb8a3af288939fce"
                     "4e9e49b82d9d335388aa5d6317a482e43d9a965d7fb023fc4d0882b5c87723f9"));
    ASSERT_TRUE(proof) << proof.error();
    EXPECT_EQ(start(*proof), "3f33b5bc4abb53141eeca9ec");
}

TEST(Srp, WrongProofs) {
    auto accessory = server();
    // No proof is expected yet, and the one given is empty too. A plain comparison would call them
    // equal.
    EXPECT_EQ(kit::Show(accessory.Verify({})), "srp: wrong proof") << "before the client's key";
    ASSERT_TRUE(accessory.SetClientKey(SrpClient::PublicKey(a)));
    // Differs from the right client in the password's last character only.
    const SrpClient wrong("alice", "password124", a, salt, accessory.PublicKey());
    // The right proof without its last octet: a comparison that stopped at the shorter length
    // would accept it.
    Bytes shorter = SrpClient("alice", "password123", a, salt, accessory.PublicKey()).Proof;
    shorter.pop_back();
    EXPECT_EQ(kit::Show(accessory.Verify(wrong.Proof)), "srp: wrong proof");
    EXPECT_EQ(kit::Show(accessory.Verify(shorter)), "srp: wrong proof");
}

TEST(Srp, ClientKeys) {
    const struct {
        const char* name;
        Bytes key;
        const char* want;
    } cases[] = {
        {"empty", {}, "srp: bad public key"},
        {"zero", Bytes(384), "srp: bad public key"},
        {"the prime itself", SrpClient::Prime(), "srp: bad public key"},
        {"385 octets", Bytes(385, 1), "srp: bad public key"},
    };
    for (const auto& c : cases) {
        // Each key meets a new server. The prime has no zero octets at its ends and a valid
        // length, so only the reduction modulo the prime finds it out.
        EXPECT_EQ(kit::Show(server().SetClientKey(c.key)), c.want) << c.name;
    }
}

}  // namespace
}  // namespace tarnwel::srp
