/*
 * Runs the key exchange against fixed values, then checks what it refuses. An example holds
 * matching secrets for both sides and two scripted random sources, so that shares, confirmations
 * and keys come out the same on every run. The Session tests take a session through Share, Finish,
 * Confirm and Key, or break off at one of these steps and compare the text of the error. The
 * Verifier tests derive a verifier from a passcode, encode and decode it, and damage the encoding
 * at chosen offsets.
 */
#include "matter/spake2p/spake2p.h"

#include <gtest/gtest.h>

#include "tests/kit/octets.h"
#include "tests/kit/random.h"

namespace tarnwel::spake2p {
namespace {

using kit::ArrayFromHex;
using kit::FromHex;
using kit::ScriptedRandom;
using kit::Show;

// Has 16 octets, the shortest salt that MinSalt lets through.
const Bytes salt = Copy(AsBytes("SPAKE2P Key Salt"));

// The shares come from RFC 9383's example for P-256. The values derived from them are Matter's.
struct example {
    // Both sides must be given the same context, or their confirmations will not match.
    const Bytes Context = Copy(crypto::Sha256(AsBytes("CHIP PAKE V1 Commissioning")));
    // Must stay declared before Device: members are initialised in the order of their declaration,
    // and Device copies Passcode.W0.
    const Secrets Passcode{
        ArrayFromHex<32>("bb8e1bbcf3c48f62c08db243652ae55d3e5586053fca77102994f23ad95491b3"),
        ArrayFromHex<32>("7e945f34d78785b8a3ef44d0df5a1a97d6b3b460409a345ca7830387a74b1dba")};
    const Verifier Device{
        Passcode.W0,
        ArrayFromHex<65>("04eb7c9db3d9a9eb1f8adab81b5794c1f13ae3e225efbe91ea487425854c7fc00f"
                         "00bfedcbd09b2400142d40a14f2064ef31dfaa903b91d1faea7093d835966efd")};
    // These octets become the ephemeral scalars, which makes the shares repeatable.
    ScriptedRandom X{FromHex("d1232c8e8693d02368976c174e2088851b8365d0d79a9eee709c6a05a2fad539")};
    ScriptedRandom Y{FromHex("717a72348a182085109c8d3917d6c43d59b224dc6a7fc4f0483232fa6516d8b3")};
};

TEST(Session, KnownExchange) {
    example e;
    Session prover = *Session::NewProver(e.Context, e.Passcode);
    Session verifier = *Session::NewVerifier(e.Context, e.Device);
    // Both shares must exist before either side finishes, as Finish is refused until the session
    // has made its own share.
    const auto x = *prover.Share(e.X);
    const auto y = *verifier.Share(e.Y);
    EXPECT_EQ(Hex(x),
              "04ef3bd051bf78a2234ec0df197f7828060fe9856503579bb1733009042c15c0c1"
              "de127727f418b5966afadfdd95a6e4591d171056b333dab97a79c7193e341727");
    EXPECT_EQ(Hex(y),
              "04c0f65da0d11927bdf5d560c69e1d7d939a05b0e88291887d679fcadea75810fb"
              "5cc1ca7494db39e82ff2f50665255d76173e09986ab46742c798a9a68437b048");
    // The values cross over: the prover finishes with y, the verifier with x, and below each
    // confirms the other's code.
    const auto proverMac = *prover.Finish(y);
    const auto verifierMac = *verifier.Finish(x);
    EXPECT_EQ(Hex(proverMac), "30450cf353f77ed0fc60f9bc2d4996b901911f0817633d9eb8e34de5251d92f2");
    EXPECT_EQ(Hex(verifierMac), "16a2103e896668359758856ef125fc3cbd10646791c31fa7b23495b957881801");
    EXPECT_TRUE(prover.Confirm(verifierMac));
    EXPECT_TRUE(verifier.Confirm(proverMac));
    EXPECT_EQ(Hex(*prover.Key()), "6b3b37954cc1eb3f563b3f0276ffcd1b");
    // Agreement is checked apart from the known value, which was compared for the prover alone.
    EXPECT_EQ(*verifier.Key(), *prover.Key());
}

TEST(Session, OrderIsKept) {
    example e;
    Session session = *Session::NewVerifier(e.Context, e.Device);
    const std::string refused = "spake2p: call out of order";
    // The empty share gets the order error and not one about its length, so the order is checked
    // first.
    EXPECT_EQ(session.Finish({}).error().Text(), refused);
    ASSERT_TRUE(session.Share(e.Y));
    EXPECT_EQ(session.Share(e.Y).error().Text(), refused);
    EXPECT_EQ(Show(session.Confirm({})), refused);
    // The share of a real prover takes the session past Finish. That prover may vanish at the end
    // of the statement, since its share is all that is needed here.
    ASSERT_TRUE(session.Finish(*Session::NewProver(e.Context, e.Passcode)->Share(e.X)));
    // After Finish the peer is still unproven, so the key is held back until Confirm succeeds.
    EXPECT_EQ(session.Key().error().Text(), refused);
    // One octet shorter than a Mac. The call is in order now, so it fails as a confirmation, and
    // the key stays locked afterwards.
    EXPECT_EQ(Show(session.Confirm(Bytes(31))), "spake2p: key confirmation failed");
    EXPECT_EQ(session.Key().error().Text(), refused);
}

TEST(Session, UnusableShares) {
    example e;
    // The mask alone: removing it leaves the identity.
    const auto proverMask = crypto::Point::Parse(
        FromHex("02886e2f97ace46e55ba9dd7242579f2993b64e16ef3dcab95afd497333d8fa12f"));
    const auto onlyMask = proverMask->Times(e.Passcode.W0).Octets();
    // Each case fails for a reason of its own. The compressed share is a valid point, the very one
    // parsed above, and is refused for its form alone. The 65 octets of 04 have the right length
    // and first octet, so they get as far as the curve equation.
    const struct {
        const char* name;
        Bytes share;
        const char* want;
    } cases[] = {
        {"mask alone", Copy(onlyMask), "spake2p: peer share is degenerate"},
        {"infinity", Bytes(1), "spake2p: point must be 65 bytes, uncompressed"},
        {"compressed",
         FromHex("02886e2f97ace46e55ba9dd7242579f2993b64e16ef3dcab95afd497333d8fa12f"),
         "spake2p: point must be 65 bytes, uncompressed"},
        {"off the curve", Bytes(65, 4), "crypto: not a point of the curve"},
    };
    for (const auto& c : cases) {
        // A session is spent after a failure, so each case gets a new one. Share comes first, or
        // Finish would report the order instead.
        Session session = *Session::NewVerifier(e.Context, e.Device);
        ASSERT_TRUE(session.Share(e.Y));
        EXPECT_EQ(session.Finish(c.share).error().Text(), c.want) << c.name;
    }
}

TEST(Session, BrokenRandomSourceEnds) {
    example e;
    // A scalar of 32 octets 0xff is above the order of P-256, so every draw is rejected.
    ScriptedRandom ones({0xff});
    EXPECT_EQ(Session::NewProver(e.Context, e.Passcode)->Share(ones).error().Text(),
              "spake2p: random source keeps giving out-of-range scalars");
    // The prover gives up after 64 draws of 32 octets, 2048 in all, instead of looping forever.
    EXPECT_EQ(ones.Given(), 64U * 32);
}

TEST(Verifier, KnownPasscode) {
    const auto verifier = NewVerifier(20202021, salt, 1000);
    ASSERT_TRUE(verifier) << verifier.error();
    // The first row is W0, 32 octets. The other two are L, whose leading 04 marks an uncompressed
    // point.
    const std::string want =
        "b96170aae803346884724fe9a3b287c30330c2a660375d17bb205a8cf1aecb35"
        "0457f8ab79ee253ab6a8e46bb09e543ae422736de501e3db37d441fe344920d095"
        "48e4c18240630c4ff4913c53513839b7c07fcc0627a1b8573a149fcd1fa466cf";
    EXPECT_EQ(Hex(verifier->MarshalBinary()), want);
    EXPECT_EQ(Hex(Verifier::UnmarshalBinary(FromHex(want))->MarshalBinary()), want);
}

TEST(Verifier, Limits) {
    // The first row breaks both limits and expects the message about the salt, which fixes the
    // order of the checks. The others sit at a limit or one step beyond it.
    const struct {
        size_t salt;
        uint32_t iterations;
        const char* want;
    } cases[] = {
        {15, 999, "spake2p: salt is 15 bytes, want 16 to 32"},
        {33, 1000, "spake2p: salt is 33 bytes, want 16 to 32"},
        {16, 999, "spake2p: 999 PBKDF2 iterations, want 1000 to 100000"},
        {32, 100001, "spake2p: 100001 PBKDF2 iterations, want 1000 to 100000"},
        {32, 1000, "ok"},
    };
    for (const auto& c : cases) {
        const auto made = NewVerifier(1, Bytes(c.salt), c.iterations);
        EXPECT_EQ(made ? "ok" : made.error().Text(), c.want);
    }
}

TEST(Verifier, ReceivedOnesAreChecked) {
    const Bytes good = NewVerifier(20202021, salt, 1000)->MarshalBinary();
    // Overwrites the good encoding from offset `at` and returns the outcome of reading it, so that
    // each case differs from a valid verifier in one place.
    const auto changed = [&](size_t at, std::string_view digits) {
        Bytes octets = good;
        const Bytes other = FromHex(digits);
        std::copy(other.begin(), other.end(), octets.begin() + static_cast<ptrdiff_t>(at));
        const auto read = Verifier::UnmarshalBinary(octets);
        return read ? "ok" : read.error().Text();
    };
    // Offsets 0 to 31 are W0. Zero is refused as well as a number above the group order.
    EXPECT_EQ(changed(0, std::string(64, '0')), "spake2p: verifier w0 out of range");
    EXPECT_EQ(changed(0, std::string(64, 'f')), "spake2p: verifier w0 out of range");
    // Offset 32 is the first octet of L, where 02 announces a compressed point.
    EXPECT_EQ(changed(32, "02"), "spake2p: point must be 65 bytes, uncompressed");
    // Offset 40 lies within the x coordinate. Its b6 becomes 00, and the unchanged y no longer
    // fits.
    EXPECT_EQ(changed(40, "00"), "crypto: not a point of the curve");
    EXPECT_EQ(Verifier::UnmarshalBinary(ByteView(good).first(96)).error().Text(),
              "spake2p: verifier is 96 bytes, want 97");
}

}  // namespace
}  // namespace tarnwel::spake2p
