/*
 * Checks reading, writing and chain validation of certificates, partly against octets that OpenSSL
 * issued. The first tests build Matter TLV from hex members, parse it and compare the X.509 form
 * octet for octet, since a signature covers exactly those octets. Refusals are tested by replacing
 * one member of a valid certificate, or by changing one detail of a freshly generated chain before
 * it is signed. A last chain test goes the other way and lets the openssl tool read and verify
 * certificates that were built and signed here.
 */
#include "matter/cert/cert.h"

#include <gtest/gtest.h>

#include <array>
#include <functional>

#include "platform/crypto/x509.h"
#include "platform/process/child.h"
#include "tests/kit/clock.h"
#include "tests/kit/folder.h"
#include "tests/kit/octets.h"

namespace tarnwel::cert {
namespace {

using kit::FromHex;
using kit::Show;

// A root and a node's certificate as OpenSSL issued them.
constexpr const char* rootX509 =
    "308201dc30820182a00302010202015b300a06082a8648ce3d04030230443120301e060a2b0601040182a27c"
    "01040c10434143414341434130303030303030313120301e060a2b0601040182a27c01050c10464142303030"
    "303030303030303031443020170d3236313232363039333430385a180f32313236313230323039333430385a"
    "30443120301e060a2b0601040182a27c01040c10434143414341434130303030303030313120301e060a2b06"
    "01040182a27c01050c10464142303030303030303030303031443059301306072a8648ce3d020106082a8648"
    "ce3d03010703420004d228c2b857e49bb3a18089447c92c8d38fce6778e75ff9880fef0d05a03eac650c4a93"
    "5b5c0a70a100d9257e48a23bb183dcb69a32b073e7c77a0f9e48e835f0a3633061300f0603551d130101ff04"
    "0530030101ff300e0603551d0f0101ff040403020106301d0603551d0e04160414ab77debcab49d5d1f3fd05"
    "027d8a4b45ff4738bf301f0603551d23041830168014ab77debcab49d5d1f3fd05027d8a4b45ff4738bf300a"
    "06082a8648ce3d0403020348003045022072293a2721f7e463465aa3fb794ec9bcd6914060544bbbbf115770"
    "7b02c2ae6a02210083e5d70d1fbc9914a96f2209e1fed1d6a63aa097eda7094b8e12c83561969b4e";
// Signed by the root above, without an intermediate. The serial number is 00a1b2c3 because a DER
// INTEGER is signed, and without the zero the top bit of a1 would make it negative.
constexpr const char* nodeX509 =
    "30820227308201cda003020102020400a1b2c3300a06082a8648ce3d04030230443120301e060a2b06010401"
    "82a27c01040c10434143414341434130303030303030313120301e060a2b0601040182a27c01050c10464142"
    "30303030303030303030303144301e170d3236313232363039333430385a170d333631323233303933343038"
    "5a306d3120301e060a2b0601040182a27c01010c10303030303030303044454144424545463120301e060a2b"
    "0601040182a27c01050c104641423030303030303030303030314431183016060a2b0601040182a27c01060c"
    "084142434430303031310d300b060355040a0c04486f6d653059301306072a8648ce3d020106082a8648ce3d"
    "03010703420004d05323a20dfc67a0d3ad6a5ba1e95aa75e141c500c8abc11f0ea96b35cf8780fb9c0a463c7"
    "3bd79f50a95fe5af7404e674ddd83457b1837cff39815de92f534ba38183308180300c0603551d130101ff04"
    "023000300e0603551d0f0101ff04040302078030200603551d250101ff0416301406082b0601050507030206"
    "082b06010505070301301d0603551d0e04160414d1d0413eb3c92a5e9490ec4bf794f0910d40b6af301f0603"
    "551d23041830168014ab77debcab49d5d1f3fd05027d8a4b45ff4738bf300a06082a8648ce3d040302034800"
    "3045022100de99edfcc4ecebc88f11c3e1e575daade665abe6d277d9cc472f25f67b656dfe022037ae5250da"
    "3e861e7063a65dd8d2f9e1b94e4fc7ad03fa7387c3b7a03e47e699";

// The same certificates in Matter's form, member after member.
using Members = std::array<std::string, 11>;

// Numbers are little-endian in TLV. 27 announces an unsigned integer of 8 octets with a one-octet
// tag, so 27 14 holds attribute 20 (RcacAttr) with the value CACACACA00000001, and 27 15 holds
// attribute 21 (FabricAttr) with FAB000000000001D.
const std::string fabricName = "27 14 01000000cacacaca 27 15 1d0000000000b0fa";

// The second octet of each member is its tag, from 1 to 11, and the array keeps that order. Times
// count from 2000, so 9046c232 is 0x32C24690 or 851592848 seconds, which the X.509 form spells
// 261226093408Z. Key usage 0x60 becomes the bit string 01 06, as X.509 counts bits from the top.
// The signature is plain r and s of 32 octets each, without the zero that DER puts before an s
// starting with 83.
const Members root{"30 01 01 5b",
                   "24 02 01",
                   "37 03" + fabricName + "18",
                   "26 04 9046c232",
                   "26 05 9064baee",
                   "37 06" + fabricName + "18",
                   "24 07 01",
                   "24 08 01",
                   "30 09 41 04d228c2b857e49bb3a18089447c92c8d38fce6778e75ff9880fef0d05a03eac65"
                   "0c4a935b5c0a70a100d9257e48a23bb183dcb69a32b073e7c77a0f9e48e835f0",
                   "37 0a 35 01 29 01 18 24 02 60 30 04 14 ab77debcab49d5d1f3fd05027d8a4b45ff4738bf"
                   "30 05 14 ab77debcab49d5d1f3fd05027d8a4b45ff4738bf 18",
                   "30 0b 40 72293a2721f7e463465aa3fb794ec9bcd6914060544bbbbf1157707b02c2ae6a"
                   "83e5d70d1fbc9914a96f2209e1fed1d6a63aa097eda7094b8e12c83561969b4e"};

// The basic constraints say false explicitly (28 01), while the X.509 form has an empty SEQUENCE
// there, because DER leaves out default values. The key purposes stand as 2, 1 and must keep that
// order, or the signature would no longer match.
const Members node{
    "30 01 04 00a1b2c3",
    "24 02 01",
    "37 03" + fabricName + "18",
    "26 04 9046c232",
    "26 05 90498e45",
    "37 06 26 11 efbeadde 27 15 1d0000000000b0fa 26 16 0100cdab 2c 07 04 486f6d65 18",
    "24 07 01",
    "24 08 01",
    "30 09 41 04d05323a20dfc67a0d3ad6a5ba1e95aa75e141c500c8abc11f0ea96b35cf8780f"
    "b9c0a463c73bd79f50a95fe5af7404e674ddd83457b1837cff39815de92f534b",
    "37 0a 35 01 28 01 18 24 02 01 36 03 04 02 04 01 18"
    "30 04 14 d1d0413eb3c92a5e9490ec4bf794f0910d40b6af"
    "30 05 14 ab77debcab49d5d1f3fd05027d8a4b45ff4738bf 18",
    "30 0b 40 de99edfcc4ecebc88f11c3e1e575daade665abe6d277d9cc472f25f67b656dfe"
    "37ae5250da3e861e7063a65dd8d2f9e1b94e4fc7ad03fa7387c3b7a03e47e699"};

// Wraps the members in an anonymous structure, which 15 opens and 18 closes. Tests pass another
// `end` to leave the structure open or to put something after it.
Bytes octetsOf(const Members& members, std::string_view end = "18") {
    std::string all = "15";
    for (const auto& member : members) all += member;
    return FromHex(all += end);
}

// Uses ADD_FAILURE because the ASSERT macros return without a value and so don't compile in a
// function that returns a Cert. After a failure the test goes on with an empty certificate.
Cert parsed(const Members& members) {
    auto cert = Cert::Parse(octetsOf(members));
    if (!cert) ADD_FAILURE() << cert.error().Text();
    return cert ? *cert : Cert{};
}

// Equality of the whole certificates also covers the signature's way from raw r and s back to DER.
TEST(Cert, MatchesItsX509Form) {
    EXPECT_EQ(Hex(parsed(root).X509()), rootX509);
    EXPECT_EQ(Hex(parsed(node).X509()), nodeX509);
}

TEST(Cert, IsWrittenAsItWasRead) {
    // Index 9 is the member with tag 10, the extensions. Here they come as 5, 6, 3, 2, 6, with an
    // empty list of key purposes and two future extensions that are not neighbours. Writing them
    // sorted by tag, or the two future ones together, would change the signed octets.
    Members otherOrder = node;
    otherOrder[9] =
        "37 0a 30 05 14 ab77debcab49d5d1f3fd05027d8a4b45ff4738bf 30 06 0b 3009 0603551d2f 0402 3000"
        "36 03 18 24 02 01 30 06 0e 300c 0603551d2f 010100 0402 3000 18";
    for (const auto& members : {root, node, otherOrder}) {
        EXPECT_EQ(Show(parsed(members).Marshal()), Hex(octetsOf(members)));
    }
    // The issuer signed them in that order.
    const Bytes extensions = FromHex(
        "301f 0603551d23 0418 3016 8014 ab77debcab49d5d1f3fd05027d8a4b45ff4738bf"
        "3009 0603551d2f 0402 3000   300c 0603551d25 0101ff 0402 3000"
        "300e 0603551d0f 0101ff 0404 03020780   300c 0603551d2f 010100 0402 3000");
    // The extensions are the last field of a TBSCertificate, so comparing the end is enough. The
    // second future extension spells out a critical flag of false (010100), which DER would omit,
    // and it must come through unchanged.
    EXPECT_TRUE(Hex(parsed(otherOrder).TBS()).ends_with(Hex(extensions)));
}

TEST(Cert, Questions) {
    const Cert cert = parsed(node);
    EXPECT_EQ(String(cert.Type()), "node");
    EXPECT_EQ(cert.NodeID(), 0xDEADBEEF);
    EXPECT_EQ(cert.FabricID(), 0xFAB000000000001D);
    EXPECT_EQ(cert.Subject.CATs(), std::vector<uint32_t>{0xABCD0001});
    // The subject does have an attribute 7, the organization "Home", but Get finds numbers only.
    EXPECT_EQ(cert.Subject.Get(7), std::nullopt);  // a text

    // Takes seconds since 2000, like NotBefore and NotAfter. 946684800 is the Unix time at which
    // the year 2000 began in UTC.
    const auto valid = [&](int64_t seconds) {
        return cert.ValidAt(WallTime(std::chrono::seconds(946684800 + seconds)));
    };
    EXPECT_FALSE(valid(cert.NotBefore - 1LL));
    EXPECT_TRUE(valid(cert.NotBefore));
    // Both ends belong to the validity period, so the certificate is still good in the very second
    // of NotAfter.
    EXPECT_TRUE(valid(cert.NotAfter));
    EXPECT_FALSE(valid(cert.NotAfter + 1LL));
    // A time before 2000 is negative on this scale and has no counterpart among the unsigned times
    // of a certificate.
    EXPECT_FALSE(valid(-100));
}

// Each case breaks one member of the node's certificate, so the error can have one cause only.
// Several sit right at a limit: a NotAfter equal to NotBefore is refused, and so are a time and an
// authenticated tag of 2^32, one more than 32 bits hold. DN tag 0x98 is 128 + 24, where 128 is the
// flag for a PrintableString and 24 is one past the last attribute type.
TEST(Cert, Refusals) {
    const struct {
        // The tag of the member to replace, counted from 1, so its array index is one less.
        int member;
        // The whole member in hex, including its control octet and tag. It may carry a wrong tag,
        // as in the first case.
        std::string instead;
        // The text after the common prefix. In "want 1 octets, got 2 octets" the numbers are tags
        // and the words are kinds of value, not lengths.
        std::string want;
    } cases[] = {
        {1, "30 02 01 5b", "want 1 octets, got 2 octets"},
        {2, "24 02 02", "signature algorithm"},
        {2, "20 02 01", "want 2 uint, got 2 int"},
        {3, "37 03 18", "empty DN"},
        {3, "37 03 04 01 18", "DN attribute tag"},
        {4, "27 04 0000000001000000", "time out of range"},
        {5, "26 05 9046c232", "NotBefore is not before NotAfter"},
        {6, "37 06 24 91 01 18", "Matter DN attribute must be an unsigned integer"},
        {6, "37 06 24 98 01 18", "DN attribute 152"},
        {6, "37 06 24 81 01 18", "DN attribute must be a string"},
        {6, "37 06 27 16 0000000001000000 18", "CASE authenticated tag out of range"},
        {7, "24 07 02", "public key algorithm"},
        {8, "24 08 02", "curve"},
        {9, "30 09 01 04", "public key is not an uncompressed P-256 point"},
        {10, "37 0a 24 02 01 24 02 01 18", "duplicate extension 2"},
        {10, "37 0a 25 02 0002 18", "extension 2 as uint"},
        {10, "37 0a 04 01 18", "extension tag"},
        {10, "37 0a 24 07 01 18", "extension 7 as uint"},
        {10, "37 0a 30 04 01 01 18", "extension 4 as octets"},
        {10, "37 0a 35 01 29 01 25 02 0001 18 18", "path length constraint"},
        {10, "37 0a 35 01 29 01 24 02 01 24 03 01 18 18", "container not closed"},
        {10, "37 0a 36 03 04 07 18 18", "extended key usage"},
        {10, "37 0a 30 06 0c 3009 0603551d2f 0402 3000 00 18", "future extension: not a SEQUENCE"},
        {10, "37 0a 30 06 0e 3083000009 0603551d2f 0402 3000 18",
         "future extension: not a SEQUENCE"},
        {10, "37 0a 30 06 04 3002 0500 18", "future extension: no OID"},
        {10, "37 0a 30 06 07 3005 0603551d2f 18", "future extension: no value"},
        {11, "30 0b 03 010203", "signature is 3 bytes"},
        {11, "30 0b 40", "unexpected end of input"},
    };
    for (const auto& c : cases) {
        Members members = node;
        members[c.member - 1] = c.instead;
        const auto cert = Cert::Parse(octetsOf(members));
        // Stops the test here if the certificate parses, since there would be no error to read in
        // the next lines.
        ASSERT_FALSE(cert) << c.instead;
        EXPECT_EQ(cert.error().Text(), "cert: malformed certificate: " + c.want);
        EXPECT_TRUE(Is(cert.error(), ErrMalformedCert));
    }
    // The first 18 closes the certificate, so the second lies outside it.
    EXPECT_EQ(Cert::Parse(octetsOf(node, "18 18")).error().Text(),
              "cert: malformed certificate: trailing data");
    // The signature must be the last member. An unknown member 12 after it gives the same error as
    // a missing end, because the parser expects nothing but the closing octet there.
    for (const char* end : {"24 0c 01 18", ""}) {
        EXPECT_EQ(Cert::Parse(octetsOf(node, end)).error().Text(),
                  "cert: malformed certificate: container not closed");
    }
    // 16 opens an array, and only a structure without a tag can be a certificate.
    EXPECT_EQ(Cert::Parse(FromHex("16 18")).error().Text(),
              "cert: malformed certificate: no anonymous structure");
}

TEST(Cert, HasAtMost400Octets) {
    Cert cert = parsed(node);
    // Pads the serial number until the whole has exactly 400 octets. The node's certificate has
    // 284, so 116 are added and the serial number grows from 4 to 120. Its length still fits in
    // one octet, so the total grows by just the padding.
    cert.SerialNumber.resize(cert.SerialNumber.size() + 400 - octetsOf(node).size());
    EXPECT_TRUE(Cert::Parse(*cert.Marshal()));
    cert.SerialNumber.push_back(0);
    // Marshal writes the 401 octets without complaint; the limit is enforced when parsing.
    EXPECT_EQ(Cert::Parse(*cert.Marshal()).error().Text(),
              "cert: malformed certificate: 401 bytes, limit 400");
}

// The parts of the X.509 form that the certificates above don't show.
TEST(Cert, X509Encodings) {
    // The digits pass through FromHex and Hex to lose the spaces that group them here.
    const auto contains = [](const Cert& cert, std::string_view digits) {
        return Hex(cert.TBS()).find(Hex(FromHex(digits))) != std::string::npos;
    };
    // An empty certificate has an X.509 form too, so nothing needs to be parsed or signed. The
    // changes below add up on this one object.
    Cert cert;
    EXPECT_TRUE(contains(cert, "a3 02 30 00"));  // no extensions

    // X.509 numbers key usage bits from the top of the first octet, and DER cuts trailing zero
    // bits. 0x0021 has bits 0 and 5, which gives 84 with 2 unused bits. 0x0100 is bit 8 and needs
    // a second octet, 00 80 with 7 unused. No bits at all leave an empty bit string.
    const std::pair<uint16_t, const char*> usages[] = {
        {0x0100, "0405 0303 070080"}, {0x0021, "0404 0302 0284"}, {0, "0403 0301 00"}};
    for (const auto& [usage, want] : usages) {
        cert.KeyUsage = usage;
        EXPECT_TRUE(contains(cert, want)) << usage;
    }
    // A path length of 0 is a real limit and must be written, unlike an absent one.
    cert.Constraints = {true, 0};
    EXPECT_TRUE(contains(cert, "30 06 0101ff 020100"));
    // 200 is C8, whose top bit is set, so the INTEGER takes a leading zero and the SEQUENCE grows
    // from 6 to 7 octets.
    cert.Constraints = {true, 200};
    EXPECT_TRUE(contains(cert, "30 07 0101ff 020200c8"));

    cert.NotBefore = 1577923199;  // the last second of 2049
    EXPECT_TRUE(contains(cert, "170d" + Hex(AsBytes("491231235959Z"))));
    // X.509 writes years up to 2049 as UTCTime (tag 17) with two digits, and from 2050 on as
    // GeneralizedTime (tag 18) with four. One second more crosses that border.
    cert.NotBefore++;
    EXPECT_TRUE(contains(cert, "180f" + Hex(AsBytes("20500101000000Z"))));
    // 0 means no end, for which X.509 has the fixed date 99991231235959Z.
    cert.NotAfter = 0;
    EXPECT_TRUE(contains(cert, "180f" + Hex(AsBytes("99991231235959Z"))));

    // The kind of string depends on the attribute: a domain component is an IA5String (tag 16),
    // while a common name marked Printable is a PrintableString (tag 13).
    cert.Subject.Attrs = {{.Type = DomainComponent, .Text = "a"},
                          {.Type = CommonName, .Printable = true, .Text = "b"}};
    EXPECT_TRUE(contains(cert, "060a0992268993f22c640119 160161"));
    EXPECT_TRUE(contains(cert, "0603550403 130162"));
}

TEST(Chain, AcceptsCertificatesOfOpenSSL) {
    // Without a time the result doesn't depend on the day the test runs. The null pointer stands
    // for a chain without an intermediate.
    EXPECT_EQ(Show(VerifyChain(parsed(node), nullptr, parsed(root), std::nullopt)), "ok");
}

// A root, an intermediate and a node of ours, which a case may change before they are signed.
struct chain {
    // Verify signs with these keys, while the certificates got their public keys in the
    // constructor. A case that swaps a key here therefore makes a signature that doesn't fit the
    // published key.
    crypto::P256Key RootKey = crypto::P256Key::Generate();
    crypto::P256Key ICAKey = crypto::P256Key::Generate();
    crypto::P256Key NodeKey = crypto::P256Key::Generate();
    Cert Root, ICA, Node;

    // Builds a chain that validates as it is, so that a case has to spoil just one thing.
    chain() {
        const DN rootName{{{.Type = RcacAttr, .Value = 1}}};
        const DN icaName{{{.Type = IcacAttr, .Value = 2}}};
        // Key IDs are only compared with each other, not derived from the keys, so arbitrary
        // values do.
        const KeyID rootID{1};
        const KeyID icaID{2};
        Cert any;
        any.SerialNumber = {1};
        any.NotBefore = 1000;
        any.NotAfter = 2000;

        Root = ICA = Node = any;
        // Makes the root self-issued and the ICA certificate issued by the root.
        Root.Issuer = Root.Subject = ICA.Issuer = rootName;
        ICA.Subject = Node.Issuer = icaName;
        // Cases rely on this order: they erase the first attribute to drop the fabric ID and
        // change the type of the second to replace the node ID.
        Node.Subject = {{{.Type = FabricAttr, .Value = 2}, {.Type = NodeAttr, .Value = 3}}};
        Root.PublicKey = RootKey.Public();
        ICA.PublicKey = ICAKey.Public();
        Node.PublicKey = NodeKey.Public();
        // The root gets no authority key ID, which is allowed. If it has one, as in a case below,
        // it must match its subject key ID.
        Root.SubjectKeyID = ICA.AuthorityKeyID = rootID;
        ICA.SubjectKeyID = Node.AuthorityKeyID = icaID;
        Root.Constraints = ICA.Constraints = {.IsCA = true};
        Root.KeyUsage = ICA.KeyUsage = CertSign;
        Node.KeyUsage = DigitalSignature;
        // Client and server authentication are both required, but in any order and with others
        // beside them.
        Node.ExtKeyUsage = {3, 2, 1};
    }

    // Signs on every call, after the case has made its changes. Otherwise a changed field would
    // fail as a bad signature and the rule under test would never be reached. `at` is in seconds
    // since 2000, like the certificates' times.
    std::string Verify(std::optional<int64_t> at = std::nullopt) {
        Root.Sign(RootKey);
        ICA.Sign(RootKey);
        Node.Sign(ICAKey);
        std::optional<WallTime> time;
        if (at) time = WallTime(std::chrono::seconds(946684800 + *at));
        return Show(VerifyChain(Node, &ICA, Root, time));
    }
};

// A path length counts the intermediates below a certificate, not the node. 0 is therefore fine in
// the ICA certificate but too small in the root, which has the ICA below it. Where a case changes
// the ICA's subject, it changes the node's issuer alike, or the mismatch of names would be
// reported first.
TEST(Chain, Refusals) {
    const struct {
        std::function<void(chain&)> change;
        const char* want;
    } cases[] = {
        {[](chain&) {}, "ok"},
        {[](chain& c) { c.ICA.Constraints->PathLen = 0; }, "ok"},
        {[](chain& c) { c.Root.Constraints->PathLen = 0; },
         "cert: chain does not validate: path length constraint"},
        {[](chain& c) { c.Root.Subject.Attrs[0].Type = NodeAttr; },
         "cert: wrong certificate type: node certificate as root"},
        {[](chain& c) { c.Root.Issuer.Attrs[0].Value = 7; },
         "cert: chain does not validate: root is not self-issued"},
        {[](chain& c) { c.Root.KeyUsage = CrlSign; },
         "cert: chain does not validate: root may not sign certificates"},
        {[](chain& c) { c.Root.AuthorityKeyID = KeyID{9}; },
         "cert: chain does not validate: root key IDs"},
        {[](chain& c) { c.RootKey = c.NodeKey; }, "cert: signature does not verify"},
        {[](chain& c) { c.Root.PublicKey[64] ^= 1; }, "crypto: not a point of the curve"},
        {[](chain& c) { c.Node.Issuer.Attrs[0].Value = 7; },
         "cert: chain does not validate: node issuer is not the ICA subject"},
        {[](chain& c) { c.Node.AuthorityKeyID.reset(); },
         "cert: chain does not validate: node authority key ID does not match"},
        {[](chain& c) { c.ICA.KeyUsage = CrlSign; },
         "cert: chain does not validate: ICA certificate may not sign certificates"},
        {[](chain& c) { c.ICAKey = c.NodeKey; },
         "cert: signature does not verify: node certificate"},
        {[](chain& c) { c.ICA.Subject.Attrs[0].Type = c.Node.Issuer.Attrs[0].Type = RcacAttr; },
         "cert: wrong certificate type: intermediate is a root certificate"},
        {[](chain& c) { c.Node.Subject.Attrs.erase(c.Node.Subject.Attrs.begin()); },
         "cert: chain does not validate: node certificate has no fabric ID"},
        {[](chain& c) { c.Node.Subject.Attrs[1].Type = FirmwareSigningAttr; },
         "cert: wrong certificate type: firmware signing certificate as node"},
        {[](chain& c) { c.Node.KeyUsage.reset(); },
         "cert: usage not allowed: node certificate key usage"},
        {[](chain& c) { c.Node.Constraints = {.IsCA = true}; },
         "cert: usage not allowed: node certificate key usage"},
        {[](chain& c) { c.Node.ExtKeyUsage = {2}; },
         "cert: usage not allowed: node certificate needs client and server auth"},
        {[](chain& c) {
             // The ICA certificate needs no fabric ID, as the first case shows, but one that it
             // has must equal the node's, which is 2.
             const Attr fabric{.Type = FabricAttr, .Value = 1};
             c.ICA.Subject.Attrs.push_back(fabric);
             c.Node.Issuer.Attrs.push_back(fabric);
         },
         "cert: chain does not validate: ICA fabric ID 0000000000000001, node 0000000000000002"},
        {[](chain& c) { c.Node.FutureExtensions = {FromHex("300c 0603551d2f 010100 0402 3000")}; },
         "ok"},
        {[](chain& c) { c.Node.FutureExtensions = {FromHex("300c 0603551d2f 0101ff 0402 3000")}; },
         "cert: usage not allowed: critical extension in node certificate"},
    };
    for (const auto& c : cases) {
        // A new chain for each case, as the changes and swapped keys would otherwise carry over to
        // the next.
        chain chain;
        c.change(chain);
        EXPECT_EQ(chain.Verify(), c.want);
    }
}

TEST(Chain, ValidityCountsOnlyWithATime) {
    chain chain;
    // The other two certificates stay valid until 2000, so at 1501 only the node's has ended.
    chain.Node.NotAfter = 1500;
    EXPECT_EQ(chain.Verify(), "ok");
    EXPECT_EQ(chain.Verify(1500), "ok");
    EXPECT_EQ(chain.Verify(1501), "cert: outside its validity period: node certificate");
    // 1199 lies within the periods of the other two, so the error must name the root.
    chain.Root.NotBefore = 1200;
    EXPECT_EQ(chain.Verify(1199), "cert: outside its validity period: root certificate");
}

// Some controllers sign 00 82 but send 82.
TEST(Chain, TheZeroBeforeASerialNumberMayBeMissing) {
    chain chain;
    // 82 has its top bit set, so the proper INTEGER starts with a zero.
    chain.Node.SerialNumber = {0x00, 0x82};
    ASSERT_EQ(chain.Verify(), "ok");
    // Doesn't call chain::Verify, which would sign the new serial number. The signature must stay
    // the one made over 00 82.
    const auto verify = [&](Bytes serial) {
        chain.Node.SerialNumber = std::move(serial);
        return Show(VerifyChain(chain.Node, &chain.ICA, chain.Root, std::nullopt));
    };
    EXPECT_EQ(verify({0x82}), "ok");
    // Just the missing zero is tolerated. A different number, or none, still breaks the signature.
    for (const Bytes& other : {Bytes{0x83}, Bytes{0x02}, Bytes{}}) {
        EXPECT_EQ(verify(other), "cert: signature does not verify: node certificate");
    }
}

// Every kind of name, purpose, key usage and date, as openssl reads them and checks their chain.
TEST(Chain, IsAcceptedByOpenSSL) {
    chain ours;
    // Each certificate ends differently: the root never, the ICA in the first second of 2050,
    // which needs the four-digit form, and the node in 2000.
    ours.Root.NotAfter = 0;
    // The smallest path length that still admits the intermediate.
    ours.Root.Constraints->PathLen = 1;
    ours.Root.KeyUsage = CertSign | CrlSign;
    ours.ICA.NotAfter = 1577923200;
    ours.Node.SerialNumber = {0x00, 0x85};
    ours.Node.Constraints.emplace();
    // All nine bits are 0x1FF, and without CertSign (0x20) that leaves 0x1DF.
    ours.Node.KeyUsage = 0x1DF;  // all but signing certificates
    ours.Node.ExtKeyUsage = {1, 2, 3, 4, 5, 6};
    // Adds an attribute of every other type, so the subject also holds the numbers that mark
    // roots, intermediates and signers. It still has to pass as a node's certificate.
    for (uint8_t type = CommonName; type <= VidSignerAttr; type++) {
        if (type == NodeAttr || type == FabricAttr) continue;  // it has them
        Attr attr{.Type = type, .Printable = type == 4};       // a country's name
        if (attr.IsMatter()) attr.Value = type;
        // Two digits, because X.509 demands exactly two characters for a country's name.
        if (!attr.IsMatter()) attr.Text = Format("{:02}", type);
        ours.Node.Subject.Attrs.push_back(attr);
    }
    // Must come before the files are written, since this call also makes the signatures.
    ASSERT_EQ(ours.Verify(1500), "ok");

    const kit::TemporaryFolder folder;
    folder.Write("root", crypto::ToPem("CERTIFICATE", ours.Root.X509()));
    folder.Write("ica", crypto::ToPem("CERTIFICATE", ours.ICA.X509()));
    folder.Write("node", crypto::ToPem("CERTIFICATE", ours.Node.X509()));
    // The folder arrives as $0, the first argument after the script of sh -c. With set -e the
    // first failing command ends the run. The time 946686300 is 946684800 + 1500, the same moment
    // as in the check above, and -check_ss_sig makes openssl check the root's own signature too.
    const char* const script = R"(set -e; cd "$0"
        openssl verify -check_ss_sig -attime 946686300 -CAfile root -untrusted ica root ica node
        openssl x509 -noout -in root -enddate -ext basicConstraints,keyUsage
        openssl x509 -noout -in ica -enddate
        openssl x509 -noout -in node -serial -dates -ext keyUsage,extendedKeyUsage
        openssl x509 -noout -in node -subject -nameopt sep_multiline,lname,utf8)";
    kit::FakeClock clock;
    const auto run = process::Run(Context::Root(clock), "sh", {"-c", script, folder.Path()});
    ASSERT_TRUE(run) << run.error();
    // Comparing word by word ignores how openssl breaks and indents its lines. Matter's numbers
    // appear as texts of 16 hex digits, the authenticated tag as 8, so type 22 reads 00000016.
    EXPECT_EQ(Words(run->Output), Words(R"(
        root: OK   ica: OK   node: OK
        notAfter=Dec 31 23:59:59 9999 GMT
        X509v3 Basic Constraints: critical CA:TRUE, pathlen:1
        X509v3 Key Usage: critical Certificate Sign, CRL Sign
        notAfter=Jan 1 00:00:00 2050 GMT
        serial=85   notBefore=Jan 1 00:16:40 2000 GMT   notAfter=Jan 1 00:33:20 2000 GMT
        X509v3 Key Usage: critical Digital Signature, Non Repudiation, Key Encipherment,
            Data Encipherment, Key Agreement, CRL Sign, Encipher Only, Decipher Only
        X509v3 Extended Key Usage: critical TLS Web Server Authentication,
            TLS Web Client Authentication, Code Signing, E-mail Protection, Time Stamping,
            OCSP Signing
        subject=
            1.3.6.1.4.1.37244.1.5=0000000000000002   1.3.6.1.4.1.37244.1.1=0000000000000003
            commonName=01   surname=02   serialNumber=03   countryName=04   localityName=05
            stateOrProvinceName=06   organizationName=07   organizationalUnitName=08   title=09
            name=10   givenName=11   initials=12   generationQualifier=13   dnQualifier=14
            pseudonym=15   domainComponent=16
            1.3.6.1.4.1.37244.1.2=0000000000000012   1.3.6.1.4.1.37244.1.3=0000000000000013
            1.3.6.1.4.1.37244.1.4=0000000000000014   1.3.6.1.4.1.37244.1.6=00000016
            1.3.6.1.4.1.37244.1.7=0000000000000017)"));
}

// Pins one fixed result, because any change in the derivation would give existing fabrics another
// name on the network. The key is a whole uncompressed point of 65 octets, including the leading
// 04.
TEST(Fabric, CompressedID) {
    const auto key = kit::ArrayFromHex<65>(
        "044a9f42b1ca4840d37292bbc7f6a7e11e22200c976fc900dbc98a7a383a641cb8"
        "254a2e56d4e295a847943b4e3897c4a773e930277b4d9fbede8a052686bfacfa");
    EXPECT_EQ(CompressedFabricID(key, 0x2906C908D115D362), 0x87E1B004E235A130);
}

}  // namespace
}  // namespace tarnwel::cert
