/*
 * Tests how versions are compared, how release files are fetched and checked, and how keys are
 * read. A fake client stands in for two sites and records the requests, so the tests can check the
 * order of the steps as well as the results. The fixture signs with a key made from a fixed seed,
 * whose public half the client under test knows.
 */
#include "internal/update/client.h"

#include <gtest/gtest.h>

#include <map>

#include "base/base64.h"
#include "base/text.h"
#include "platform/crypto/curve25519.h"
#include "platform/crypto/hash.h"
#include "tests/kit/clock.h"
#include "tests/kit/http.h"
#include "tests/kit/octets.h"

namespace tarnwel::update {
namespace {

// The parts are compared as numbers: 1.0.99 is older than 1.0.359, though as text it would sort
// after it. Blanks around a version are fine, but a leading zero, a sign, a suffix or a wrong
// number of parts makes it malformed, and a malformed version is never newer.
TEST(Version, OnlyAHigherOneIsNewer) {
    const struct {
        const char* other;
        bool want;
    } cases[] = {
        {"1.0.360", true},   {" 1.0.360\n", true}, {"1.1.0", true},      {"2.0.0", true},
        {"1.0.359", false},  {"1.0.99", false},    {"0.9.999", false},   {"1.1", false},
        {"1.0.0360", false}, {"1.0.+360", false},  {"1.0.360.1", false}, {"1.0.360-rc", false},
        {"", false},
    };
    for (const auto& c : cases) EXPECT_EQ(Newer("1.0.359", c.other), c.want) << c.other;
    // Nothing counts as newer than a current version that can't be parsed.
    EXPECT_FALSE(Newer("built by hand", "1.0.360"));
}

struct ReleaseClient : testing::Test {
    kit::FakeClock Clock;
    Context Root = Context::Root(Clock);
    std::shared_ptr<kit::FakeClient> Sites = std::make_shared<kit::FakeClient>();
    const Bytes Seed = Bytes(32, 7);
    // One address ends in a slash and the other doesn't, so both forms are covered.
    update::Client Client{
        {"http://first/download/", "http://second/download"}, {crypto::Ed25519Public(Seed)}, Sites};

    // Builds a line as it stands in SHA256SUMS.txt.sig: the key's identifier, then the signature
    // in base64. What is signed is SignedContext followed by the sums, not the sums alone. Both
    // parts come from the same seed, so another seed gives a line that names an unknown key.
    std::string SignatureLine(std::string_view sums, ByteView seed) const {
        auto message = Copy(AsBytes(SignedContext));
        Append(message, AsBytes(sums));
        return Format("ed25519 {} {}\n", KeyID(crypto::Ed25519Public(seed)),
                      EncodeBase64(crypto::SignEd25519(seed, message)));
    }
};

TEST_F(ReleaseClient, ReadsTheLatestVersion) {
    const std::string at = "http://first/download/VERSION.txt";
    // The last two cases sit at the limit of 256 bytes: "1.0.360" has 7, so 249 blanks just fit
    // and 250 are one too many.
    const struct {
        std::string file;
        const char* want;
    } cases[] = {
        {"1.0.360\nand further notes", "1.0.360"},
        {" \n", "VERSION.txt is empty"},
        {"<!DOCTYPE html><html lang=en>",
         "VERSION.txt doesn't start with a version: \"<!DOCTYPE\""},
        {"1.0.360" + std::string(249, ' '), "1.0.360"},
        {"1.0.360" + std::string(250, ' '), "VERSION.txt is bigger than 256 bytes"},
    };
    // With a single address the errors come without the part about the other site.
    Client.Bases.pop_back();
    for (const auto& c : cases) {
        Sites->Answer(at, kit::Reply(c.file));
        EXPECT_EQ(kit::Show(Client.Latest(Root)), c.want);
    }
}

TEST_F(ReleaseClient, TriesTheOtherSiteAndNamesBothFailures) {
    // Only the second site has an answer; the first one's 404 shows in the combined message below.
    Sites->Answer("http://second/download/VERSION.txt", kit::Reply("1.0.360"));
    EXPECT_EQ(kit::Show(Client.Latest(Root)), "1.0.360");
    Sites->Answer("http://second/download/VERSION.txt", Error("no route to host"));
    EXPECT_EQ(kit::Show(Client.Latest(Root)),
              "VERSION.txt: 404 Not Found (and from http://second/download: no route to host)");
    Scope ended(Root);
    // With an ended context, get stops after the first address, so the message has no second part.
    ended.Cancel();
    EXPECT_EQ(kit::Show(Client.Latest(ended)), "cancelled") << "the other is not tried";
}

TEST_F(ReleaseClient, RefusesUnsignedFiles) {
    const std::string name = "tarnwel-server-1.0.360-linux-arm.tar.gz";
    const std::string content = "packed";
    const std::string sum = Hex(crypto::Sha256(AsBytes(content)));
    // Lists the file in one form that sha256sum writes, with an asterisk before the name, and
    // another file in the form with two blanks.
    const std::string sums = sum + " *" + name + "\n" + sum + "  other\n";
    const std::string good = SignatureLine(sums, Seed);
    // Made with the right key but over another text, while the next one covers the right text with
    // an unknown key. The two must give different errors.
    const std::string wrong = SignatureLine("other sums", Seed);
    const std::string stranger = SignatureLine(sums, Bytes(32, 8));
    const struct {
        const char* name;
        std::string sums;
        std::string signatures;
        std::string content;
        // The part after the bar shows where Download stopped: with a bad signature or an unlisted
        // name, the file itself is never requested.
        const char* want;  // the result and the requests
    } cases[] = {
        {"good", sums, good, content, "packed | sums sig file"},
        {"a wrong line, a stranger's and a good one", sums, wrong + stranger + "# x\n" + good,
         content, "packed | sums sig file"},
        {"signed for other sums", sums, wrong, content,
         "SHA256SUMS.txt doesn't match its signature | sums sig"},
        {"signed by a stranger", sums, stranger, content,
         "SHA256SUMS.txt.sig isn't signed with a key this helper knows | sums sig"},
        {"not listed", "# none\n", SignatureLine("# none\n", Seed), content,
         "tarnwel-server-1.0.360-linux-arm.tar.gz isn't in SHA256SUMS.txt | sums sig"},
        {"another content", sums, good, "Packed",
         "tarnwel-server-1.0.360-linux-arm.tar.gz doesn't match its checksum | sums sig file"},
    };
    for (const auto& c : cases) {
        Sites->Answer("http://first/download/SHA256SUMS.txt", kit::Reply(c.sums));
        Sites->Answer("http://first/download/SHA256SUMS.txt.sig", kit::Reply(c.signatures));
        Sites->Answer("http://first/download/" + name, kit::Reply(c.content));
        auto got = kit::Show(Client.Download(Root, name, 1000)) + " |";
        // Takes the requests out after each case, so that the next one sees only its own.
        for (const auto& asked : Sites->TakeRequests()) {
            EXPECT_EQ(asked.Headers.Get("User-Agent"), "Tarnwel-Helper");
            got += asked.Url.ends_with(name)    ? " file"
                   : asked.Url.ends_with("sig") ? " sig"
                                                : " sums";
        }
        EXPECT_EQ(got, c.want) << c.name;
    }
}

TEST(ReleaseKeys, AreThirtyTwoOctets) {
    // The public key of an all-zero seed. Its identifier was computed with sha256sum.
    const auto keys = ParseKeys({"O2onvM62pC1io6jQKm8Nc2UyFXcd4kOmOsBIoYtZ2ik="});
    ASSERT_TRUE(keys);
    EXPECT_EQ(KeyID(keys->front()), "139e3940e64b5491");
    // Valid base64, but only 16 octets long. The message quotes just the first 12 characters of
    // the key.
    EXPECT_EQ(ParseKeys({"c2hvcnQgYW5kIG5vIGtleQ=="}).error().Text(),
              "release key \"c2hvcnQgYW5k\" isn't an Ed25519 public key");
}

}  // namespace
}  // namespace tarnwel::update
