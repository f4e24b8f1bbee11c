/*
 * Tests the attestation code against real certificates, both the built-in set and ones that the
 * openssl program makes in a temporary folder. Results and errors are turned into text, so that
 * one comparison covers success and failure. The tests of the TLV structures compare exact octets
 * and sizes, and the last test has openssl check a signing request.
 */
#include "matter/attest/attest.h"

#include <gtest/gtest.h>

#include "matter/attest/files.h"
#include "matter/tlv/node.h"
#include "platform/crypto/x509.h"
#include "platform/process/child.h"
#include "tests/kit/clock.h"
#include "tests/kit/folder.h"
#include "tests/kit/octets.h"

namespace tarnwel::attest {
namespace {

using kit::Show;

const Bytes nonce(32, 0xAA);

// Runs the script in the folder. Gives its output, or why it failed.
std::string shell(const kit::TemporaryFolder& folder, const std::string& script) {
    kit::FakeClock clock;
    // The folder's path is an argument of its own and reaches the script as $0, so its characters
    // need no escaping. With -e the script stops at the first command that fails.
    const auto run =
        process::Run(Context::Root(clock), "sh", {"-ec", "cd \"$0\"; " + script, folder.Path()});
    return run ? run->Output : run.error().Text();
}

std::string makerOf(const Result<Credentials>& credentials) {
    if (!credentials) return credentials.error().Text();
    return Format("{:04X} {:04X}", credentials->VendorID, credentials->ProductID);
}

TEST(BuiltIn, SignsAsItsCertificateSays) {
    const auto credentials = BuiltIn();
    // These are the numbers of the default set. A build with other credentials may hold different
    // ones.
    ASSERT_EQ(makerOf(credentials), "FFF1 8000");
    const auto device = crypto::Certificate::Parse(credentials->DAC);
    const auto signature = credentials->Sign(AsBytes("elements"), AsBytes("challenge"));
    // The check uses the certificate's public point and the joined text, so it fails for a foreign
    // key as well as for a wrong order.
    EXPECT_TRUE(crypto::VerifyP256(device->PublicPoint, AsBytes("elementschallenge"), signature));
}

TEST(Credentials, MustMatchEachOther) {
    const kit::TemporaryFolder folder;
    // Makes an issuer, a device certificate signed by it, and a second one whose name has no
    // vendor or product. The names file teaches openssl the two attributes. $new stands without
    // quotes so that the shell splits it into words.
    const auto failure = shell(folder, R"(
        printf 'oid_section=matter\n[matter]\nvid=1.3.6.1.4.1.37244.2.1\npid=1.3.6.1.4.1.37244.2.2
[req]\ndistinguished_name=none\n[none]' >names
        new="openssl req -config names -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -noenc
             -outform DER -addext subjectKeyIdentifier=hash"
        $new -keyout pai-key -out pai -subj /CN=PAI/vid=12AB
        new="$new -CA pai -CAkey pai-key -addext authorityKeyIdentifier=keyid"
        $new -keyout key -out dac -subj /CN=DAC/vid=12AB/pid=00C7
        $new -keyout nameless-key -out nameless -subj /CN=DAC)");
    // Without this stop, a failed script would show up below as puzzling certificate errors.
    ASSERT_EQ(failure, "");
    // This one is well formed but has another key, so it gets as far as the comparison of key
    // identifiers.
    folder.Write("foreign-pai", AsText(builtIn.PAI));
    // The first row is the good set, and the others each break one check. The nameless certificate
    // needs its own key and the right issuer, or an earlier check would refuse it.
    const struct {
        const char *dac, *pai, *key;
        const char* want;
    } cases[] = {
        {"dac", "pai", "key", "12AB 00C7"},
        {"dac", "pai", "dac", "attest: bad development key: crypto: not a P-256 key"},
        {"key", "pai", "key", "attest: dac.der: crypto: malformed certificate"},
        {"dac", "key", "key", "attest: pai.der: crypto: malformed certificate"},
        {"dac", "pai", "pai-key", "attest: dac-key.pem is not the key of dac.der"},
        {"dac", "foreign-pai", "key", "attest: pai.der has not issued dac.der"},
        {"nameless", "pai", "nameless-key", "attest: dac.der names no vendor and product"},
    };
    for (const auto& c : cases) {
        // These strings must live until the call below is over, since it gets views of them.
        const auto dac = folder.Read(c.dac), pai = folder.Read(c.pai), key = folder.Read(c.key);
        // The declaration is the built-in one throughout, because credentialsIn copies it without
        // a check.
        EXPECT_EQ(makerOf(credentialsIn({AsBytes(dac), AsBytes(pai), builtIn.CD, AsBytes(key)})),
                  c.want);
    }
}

TEST(Elements, HoldWhatIsThere) {
    const auto credentials = BuiltIn();
    const auto elements = AttestationElements(credentials->CD, nonce, 0);
    ASSERT_TRUE(elements);
    const auto fields = tlv::DecodeStruct(*elements);
    ASSERT_TRUE(fields);
    // Declaration, nonce and timestamp make three: a timestamp of 0 counts, while the omitted
    // firmware leaves no field.
    EXPECT_EQ(fields->Kids().size(), 3U);
    EXPECT_EQ(Hex(fields->Find(1)->Data), Hex(credentials->CD));
    EXPECT_EQ(Hex(fields->Find(2)->Data), Hex(nonce));
    EXPECT_EQ(fields->Find(3)->Uint, 0U);

    // Both structures begin alike, with the single octet 1 and the nonce, so the expected texts
    // differ only after that.
    const std::string start = "1530010101300220" + Hex(nonce);
    EXPECT_EQ(Show(AttestationElements(Bytes{1}, nonce, 5, Bytes{7})), start + "2403053004010718");
    // The skipped first reserved value doesn't move the second, which keeps tag 4 and so ends like
    // the firmware above.
    EXPECT_EQ(Show(NOCSRElements(Bytes{1}, nonce, {}, Bytes{7})), start + "3004010718");
}

TEST(Elements, Limits) {
    const auto missing = std::string(ErrMissingValue.Text);
    EXPECT_EQ(Show(AttestationElements({}, nonce, 0)), missing);
    // A nonce one octet short gives the same error as a missing value.
    EXPECT_EQ(Show(NOCSRElements(Bytes{1}, Bytes(31))), missing);
    // The other parts take 41 octets.
    EXPECT_EQ(NOCSRElements(Bytes(859), nonce)->size(), 900U);
    // The 41 octets are 1 to open the structure, 4 before the request, 35 for the nonce with its
    // header, and 1 to close. One more octet of request makes 901.
    EXPECT_EQ(Show(NOCSRElements(Bytes(860), nonce)), "attest: elements longer than 900 bytes");
}

TEST(CSR, IsSignedByItsKey) {
    const auto key = NewOperationalKey();
    const auto request = CSR(key);
    EXPECT_NE(Hex(request).find("060355040a1303435341"), std::string::npos);  // O=CSA, printable
    EXPECT_NE(Hex(request).find(Hex(key.Public())), std::string::npos);

    const kit::TemporaryFolder folder;
    folder.Write("request", AsText(request));
    // openssl checks the request with the public key inside it. The redirection brings its verdict
    // into the output, wherever it is printed.
    EXPECT_EQ(shell(folder, "openssl req -inform DER -in request -verify -noout 2>&1"),
              "Certificate request self-signature verify OK\n");
}

}  // namespace
}  // namespace tarnwel::attest
