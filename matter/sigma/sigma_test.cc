/*
 * Plays whole handshakes between a Responder and an Initiator in memory and compares the list of
 * outcomes with the expected one. `home` owns the fabrics, the clock and the saved records of both
 * sides; a test changes these, or passes a function that alters messages on their way, and then
 * calls Talk. Talk builds both sides anew from that state, so whatever a test needs from an
 * earlier session must be copied out before the next call. expectSameKeys then compares the two
 * finished sessions. The last test checks on its own which parts make a fabric.
 */
#include "matter/sigma/sigma.h"

#include <gtest/gtest.h>

#include "matter/cert/cert.h"
#include "matter/sigma/key_agreement.h"
#include "tests/kit/fabric/administrator.h"
#include "tests/kit/octets.h"
#include "tests/kit/outcome.h"

namespace tarnwel::sigma {
namespace {

using kit::Administrator;
using kit::Show;
using std::chrono_literals::operator""s;

constexpr uint64_t fabricID = 0xFAB0;
constexpr uint64_t deviceID = 0xDE;
constexpr uint64_t controllerID = 0xC0;

// Makes the fabric as one node sees it, with a new key and a certificate for it from
// `administrator`. Two calls for the same node therefore give different keys. The IPK is the same
// everywhere, so the destinations of two administrators with one fabric ID differ only through
// their root keys.
Fabric join(const Administrator& administrator, uint64_t node, uint8_t index,
            const std::vector<uint32_t>& tags = {}) {
    const auto key = crypto::P256Key::Generate();
    auto fabric = *NewFabric(administrator.Root(), administrator.Intermediate(),
                             administrator.Admit(node, key.Public(), tags), key, Bytes(16, 0x11));
    fabric.Index = index;
    return fabric;
}

// The octets of a failure report, little-endian: 0100 is general status 1, 00000000 the protocol,
// 0200 the code 2. It is what the side that finds the fault sends.
const std::string refused = "0100000000000200, ";
// What the other side shows when it gets that report: it sends nothing back and keeps the text of
// the report.
const std::string failedReport =
    "nothing, sigma: session establishment failed: pase: status general=1 protocol=0x0 code=0x0002";

// A device and a controller on one fabric. Tests may change either before the handshake.
struct home {
    explicit home(bool withIntermediate = false) : Administrator(fabricID, withIntermediate) {}

    using Lines = std::vector<std::string>;

    // Runs the handshake. Gives each message in turn, and the reason of a failure. `alter` may
    // change messages on the way.
    Lines Talk(const std::function<void(pase::Reply&)>& alter = {}) {
        // The first fabric has the same ID but another root, so the device has to pass over it and
        // pick the second by destination. expectSameKeys checks this through index 2.
        Device.emplace(
            Responder::Config{
                .Fabrics = {std::make_shared<const Fabric>(join(other, deviceID, 1)),
                            std::make_shared<const Fabric>(DeviceFabric)},
                .SessionID = 0x1111,
                .Now = Now,
                .Resume =
                    [&](const ResumptionID& id) {
                        // Reads DeviceRecord at the time of the call, through the captured `this`,
                        // so the device depends on this `home` staying where it is.
                        const bool known = DeviceRecord && DeviceRecord->ID == id;
                        return known ? DeviceRecord : std::nullopt;
                    },
            },
            crypto::SystemRandom());
        Controller.emplace(Initiator::Config{.Fabric = std::make_shared<const Fabric>(OwnFabric),
                                             .PeerNodeID = Wanted,
                                             .SessionID = 0x2222,
                                             .Now = Now,
                                             .Resume = ControllerRecord},
                           crypto::SystemRandom());
        Lines all;
        pase::Reply message = *Controller->Start();
        // The sides take turns until one has nothing to send, which is opcode 0. A failure report
        // is delivered like any other message, so a refusal usually adds a line for the side that
        // receives it.
        for (bool toDevice = true; message.Opcode != 0; toDevice = !toDevice) {
            // Sees Sigma1 too, although the list holds only outcomes and so starts with the
            // device's answer.
            if (alter) alter(message);
            auto outcome = toDevice ? Device->Handle(message.Opcode, message.Payload)
                                    : Controller->Handle(message.Opcode, message.Payload);
            all.push_back(Show(outcome));
            message = std::move(outcome.Reply);
        }
        return all;
    }

    // Must stay above the two fabrics, because members are initialised in order of declaration and
    // `join` uses it.
    kit::Administrator Administrator;
    const kit::Administrator other{fabricID};
    Fabric DeviceFabric = join(Administrator, deviceID, 2, {0xABCD0001});
    Fabric OwnFabric = join(Administrator, controllerID, 1, {0xABCD0002, 0xEF010001});
    uint64_t Wanted = deviceID;
    std::optional<WallTime> Now = WallTime(1792266108s);
    // Empty at first, so the first Talk goes through certificates. Tests copy records from the
    // finished sessions into these to make the next Talk resume.
    std::optional<Resumption> DeviceRecord, ControllerRecord;
    std::optional<Responder> Device;
    std::optional<Initiator> Controller;
};

// The device answers Sigma1 with Sigma2, the controller sends Sigma3, the device reports success
// and the controller has nothing left to say.
const home::Lines fullTalk{"0x31", "0x32", "0000000000000000", "nothing"};
// One message fewer than with certificates: the controller reports success and the device ends
// with nothing to send.
const home::Lines resumedTalk{"0x33", "0000000000000000", "nothing"};

// Compares the sessions crosswise: what one side sends with, the other receives with. A failed
// ASSERT leaves only this function, and the calling test goes on.
void expectSameKeys(const home& h) {
    const Session* const ours = h.Device->Session();
    const Session* const theirs = h.Controller->Session();
    ASSERT_TRUE(ours && theirs);
    EXPECT_EQ(ours->SendKey(), theirs->ReceiveKey());
    EXPECT_EQ(ours->ReceiveKey(), theirs->SendKey());
    EXPECT_NE(ours->SendKey(), ours->ReceiveKey());
    EXPECT_EQ(ours->Keys.AttestationChallenge, theirs->Keys.AttestationChallenge);
    EXPECT_EQ(ours->PeerSessionID, 0x2222);
    EXPECT_EQ(theirs->PeerSessionID, 0x1111);
    EXPECT_EQ(ours->PeerNodeID, controllerID);
    EXPECT_EQ(theirs->PeerNodeID, deviceID);
    EXPECT_EQ(ours->PeerCATs, (std::vector<uint32_t>{0xABCD0002, 0xEF010001}));
    EXPECT_EQ(theirs->PeerCATs, std::vector<uint32_t>{0xABCD0001});
    EXPECT_EQ(ours->PeerParams, pase::DefaultParams);
    EXPECT_EQ(theirs->PeerParams, pase::DefaultParams);
    EXPECT_EQ(ours->Fabric->Index, 2);
    // The ID and the secret must be equal on both sides, or the next attempt to resume would fall
    // back to certificates.
    EXPECT_EQ(ours->Resumption.ID, theirs->Resumption.ID);
    EXPECT_EQ(ours->Resumption.Secret, theirs->Resumption.Secret);
}

TEST(Case, BothAgree) {
    // Covers both chains, with node certificates issued directly by the root and through an
    // intermediate.
    for (const bool withIntermediate : {false, true}) {
        home h(withIntermediate);
        EXPECT_EQ(h.Talk(), fullTalk);
        expectSameKeys(h);
        EXPECT_FALSE(h.Device->Session()->Resumed);
    }
}

TEST(Case, Resumes) {
    home h;
    h.Talk();
    // A copy, because the next Talk destroys the session it comes from.
    message::Key before = h.Device->Session()->SendKey();
    // The second pass resumes from the record of a session that was itself resumed, which shows
    // that such a record is complete and usable again.
    for (int time = 0; time < 2; time++) {
        h.DeviceRecord = h.Device->Session()->Resumption;
        h.ControllerRecord = h.Controller->Session()->Resumption;
        EXPECT_EQ(h.Talk(), resumedTalk);
        expectSameKeys(h);
        EXPECT_TRUE(h.Device->Session()->Resumed && h.Controller->Session()->Resumed);
        EXPECT_NE(h.Device->Session()->Resumption.ID, h.DeviceRecord->ID);
        EXPECT_NE(h.Device->Session()->SendKey(), before);
        before = h.Device->Session()->SendKey();
    }
}

// The proof of resumption identifies the fabric by itself. The destination only matters without it.
TEST(Case, ResumesWhateverTheDestination) {
    home h;
    h.Talk();
    h.DeviceRecord = h.Device->Session()->Resumption;
    h.ControllerRecord = h.Controller->Session()->Resumption;
    // With another IPK the controller computes a destination that the device does not recognise,
    // yet the record alone is enough to resume.
    h.OwnFabric.IPK[0] ^= 1;
    EXPECT_EQ(h.Talk(), resumedTalk);
    // Now the MAC does not match either, so the device falls back to the destination, and that
    // fails because of the changed IPK.
    h.DeviceRecord->Secret[0] ^= 1;
    EXPECT_EQ(h.Talk().front(), "0100000000000100, sigma: no fabric matches the destination");
}

// Reports are not encrypted, so anybody can send a success.
TEST(Case, ReportDoesNotStandInForSigma3) {
    home h;
    const auto claim = [](pase::Reply& message) {
        // The device still awaits Sigma3 here, so the success counts as an unexpected message. It
        // sends no report in answer to a report.
        if (message.Opcode == Sigma3Opcode) message = pase::SuccessReply();
    };
    EXPECT_EQ(h.Talk(claim), (home::Lines{"0x31", "0x32", "nothing, sigma: unexpected message"}));
    EXPECT_FALSE(h.Device->Session());
}

TEST(Case, GoesOnWithAClockThatIsFarBehind) {
    home h;
    // The case "before its time" below uses the same clock but also moves OwnFabric.Begins back to
    // it, and is refused. So it is Begins that lets this one pass.
    h.Now = WallTime();
    EXPECT_EQ(h.Talk(), fullTalk);
}

TEST(Case, GoesOnWithCertificatesWhenItCannotResume) {
    home h;
    h.Talk();
    const Resumption device = h.Device->Session()->Resumption;
    const Resumption controller = h.Controller->Session()->Resumption;
    // The controller itself drops the records of the last two cases in Start, so its Sigma1 does
    // not ask to resume. In the others it does ask, and the device finds no record, no matching
    // fabric or a wrong MAC. Index 3 matches nothing because the device's fabrics have 1 and 2.
    const struct {
        const char* name;
        std::function<void(home&)> change;
    } cases[] = {
        {"forgotten", [](home& h) { h.DeviceRecord.reset(); }},
        {"another secret", [](home& h) { h.DeviceRecord->Secret[0] ^= 1; }},
        {"of a fabric that was left", [](home& h) { h.DeviceRecord->FabricIndex = 3; }},
        {"under another root", [](home& h) { h.DeviceRecord->RootKey[1] ^= 1; }},
        {"saved without its root", [](home& h) { h.DeviceRecord->RootKey.clear(); }},
        {"the initiator's under another root",
         [](home& h) { h.ControllerRecord->RootKey[1] ^= 1; }},
        {"of another peer", [](home& h) { h.ControllerRecord->PeerNodeID = 1; }},
    };
    for (const auto& c : cases) {
        // Both records are restored for each case, since the change before spoiled one of them.
        h.DeviceRecord = device;
        h.ControllerRecord = controller;
        c.change(h);
        EXPECT_EQ(h.Talk(), fullTalk) << c.name;
        expectSameKeys(h);
    }
}

TEST(Case, Refusals) {
    const auto flip = [](uint8_t opcode) {
        // The opcode is captured by value because the inner function outlives the call. The
        // flipped bit has to fall where it shows as a failed decryption, so the offset depends on
        // the layout of Sigma2 and Sigma3.
        return [opcode](pase::Reply& message) {
            if (message.Opcode == opcode) message.Payload[message.Payload.size() - 40] ^= 1;
        };
    };
    const std::string failed = refused + "sigma: session establishment failed: ";
    // In each case the side that finds the fault gives the exact reason and sends a report, while
    // the other side learns only the code. The length of `want` shows how far the handshake came.
    const struct {
        const char* name;
        std::function<void(home&)> change;
        std::function<void(pase::Reply&)> alter;
        home::Lines want;
    } cases[] = {
        {"unknown node",
         [](home& h) { h.Wanted++; },
         {},
         {"0100000000000100, sigma: no fabric matches the destination",
          "nothing, sigma: no fabric matches the destination: pase: status general=1 protocol=0x0 "
          "code=0x0001"}},
        {"another node answers",
         [](home& h) {
             // Both sides use the changed ID for the destination, so the device accepts Sigma1.
             // Its certificate still says 0xDE, and only the controller's check of the opened
             // identity notices.
             h.Wanted = deviceID + 1;
             h.DeviceFabric.NodeID = deviceID + 1;
         },
         {},
         {"0x31", failed + "responder is node 00000000000000DE", failedReport}},
        {"certificate of another fabric",
         [](home& h) { h.DeviceFabric.FabricID = h.OwnFabric.FabricID = 0xAB; },
         {},
         {"0x31", refused + "sigma: peer is on fabric 000000000000FAB0", failedReport}},
        {"stolen certificate of the device",
         [](home& h) { h.DeviceFabric.Key = crypto::P256Key::Generate(); },
         {},
         {"0x31", failed + "Sigma2 signature", failedReport}},
        {"stolen certificate of the controller",
         [](home& h) { h.OwnFabric.Key = crypto::P256Key::Generate(); },
         {},
         {"0x31", "0x32", failed + "Sigma3 signature", failedReport}},
        {"certificate of another root",
         [](home& h) { h.OwnFabric.NOC = join(h.other, controllerID, 1).NOC; },
         {},
         {"0x31", "0x32",
          refused + "cert: chain does not validate: node authority key ID does not match",
          failedReport}},
        {"before its time",
         [](home& h) { h.Now = h.OwnFabric.Begins = WallTime(); },
         {},
         {"0x31", refused + "cert: outside its validity period: node certificate", failedReport}},
        {"Sigma2 changed on its way",
         {},
         flip(Sigma2Opcode),
         {"0x31", failed + "Sigma2 does not decrypt", failedReport}},
        {"Sigma3 changed on its way",
         {},
         flip(Sigma3Opcode),
         {"0x31", "0x32", failed + "Sigma3 does not decrypt", failedReport}},
    };
    for (const auto& c : cases) {
        // A new `home` for each case, so that no change reaches the next one.
        home h;
        if (c.change) c.change(h);
        EXPECT_EQ(h.Talk(c.alter), c.want) << c.name;
        EXPECT_FALSE(h.Device->Session()) << c.name;
        EXPECT_FALSE(h.Controller->Session()) << c.name;
    }
}

TEST(Case, RefusesAKeyThatIsNoPoint) {
    home h;
    const auto spoil = [](pase::Reply& message) {
        if (message.Opcode != Sigma1Opcode) return;
        // Parses and marshals again so that the message stays well-formed and only the key is bad.
        // Changing one bit of a coordinate takes the point off the curve, and the key agreement
        // rejects it.
        auto request = *sigma1::Unmarshal(message.Payload);
        request.InitiatorKey.back() ^= 1;
        message.Payload = *request.Marshal();
    };
    EXPECT_EQ(h.Talk(spoil), (home::Lines{refused + "sigma: malformed message", failedReport}));
}

TEST(Case, ResponderMustNameAResumption) {
    const home h;
    // Works on the key agreement directly, because a Responder puts an ID into every identity it
    // seals and could not produce this message.
    keyAgreement device(crypto::SystemRandom()), controller(crypto::SystemRandom());
    ASSERT_TRUE(device.Agree(controller.OwnKey()) && controller.Agree(device.OwnKey()));
    const auto sealed = device.SealIdentity(h.DeviceFabric, FromResponder, std::nullopt);
    const auto peer = controller.OpenIdentity(h.OwnFabric, FromResponder, *sealed, h.Now, deviceID);
    ASSERT_FALSE(peer);
    EXPECT_EQ(peer.error().Text(), "sigma: malformed message");
}

TEST(Case, ProofOfResumptionIsChecked) {
    home h;
    h.Talk();
    h.DeviceRecord = h.Device->Session()->Resumption;
    h.ControllerRecord = h.Controller->Session()->Resumption;
    const auto spoil = [](pase::Reply& message) {
        // The changed message still parses, as the expected text shows, so it is the MAC check
        // that has to stop it.
        if (message.Opcode == Sigma2ResumeOpcode) message.Payload[10] ^= 1;
    };
    EXPECT_EQ(
        h.Talk(spoil),
        (home::Lines{"0x33", refused + "sigma: session establishment failed: Sigma2Resume MIC",
                     failedReport}));
}

TEST(Case, MessagesOutOfOrder) {
    home h;
    h.Talk();
    const std::string unexpected = "sigma: unexpected message";
    // After the handshake further messages are refused without a reply, and the sessions that
    // exist stay valid, as the check below shows.
    EXPECT_EQ(Show(h.Device->Handle(Sigma3Opcode, {})), "nothing, " + unexpected);
    EXPECT_EQ(Show(h.Controller->Handle(Sigma2Opcode, {})), "nothing, " + unexpected);
    EXPECT_TRUE(h.Device->Session() && h.Controller->Session());

    const auto fabric = std::make_shared<const Fabric>(h.OwnFabric);
    // Sigma2Resume and Sigma3 are refused before their payload is read. Sigma2 is due, so its
    // empty payload reaches the parser and is malformed. For reports, eight zero octets are a
    // complete success and seven are too few to parse.
    const struct {
        uint8_t opcode;
        Bytes payload;
        std::string want;
    } cases[] = {
        {Sigma2ResumeOpcode, {}, refused + unexpected},  // it had not asked to resume
        {Sigma3Opcode, {}, refused + unexpected},
        {Sigma2Opcode, {}, refused + "sigma: malformed message"},
        {0x40, Bytes(8), "nothing, " + unexpected},  // success before its time
        {0x40, Bytes(7), "nothing, sigma: malformed message"},
    };
    for (const auto& c : cases) {
        // Each case needs an initiator that has just started and still awaits Sigma2.
        Initiator initiator({.Fabric = fabric, .PeerNodeID = 1, .SessionID = 1},
                            crypto::SystemRandom());
        ASSERT_TRUE(initiator.Start());
        EXPECT_EQ(Show(initiator.Handle(c.opcode, c.payload)), c.want);
    }
}

TEST(Fabric, NeedsMatchingParts) {
    const Administrator administrator(fabricID, true);
    const auto key = crypto::P256Key::Generate();
    const Bytes noc = administrator.Admit(deviceID, key.Public());
    // Varies only the intermediate certificate and the key; root and node certificate stay the
    // same.
    const auto make = [&](const std::optional<Bytes>& icac, const crypto::P256Key& with) {
        return NewFabric(administrator.Root(), icac, noc, with, Bytes(16));
    };
    const auto fabric = make(administrator.Intermediate(), key);
    ASSERT_TRUE(fabric) << fabric.error();
    EXPECT_EQ(fabric->FabricID, fabricID);
    EXPECT_EQ(fabric->NodeID, deviceID);
    EXPECT_EQ(fabric->CompressedID, cert::CompressedFabricID(fabric->Root.PublicKey, fabricID));
    // The key is valid in itself but is not the one in the node certificate.
    EXPECT_TRUE(Is(make(administrator.Intermediate(), crypto::P256Key::Generate()).error(),
                   ErrKeyMismatch));
    // This administrator issues through its intermediate, so the chain breaks without it.
    EXPECT_TRUE(Is(make(std::nullopt, key).error(), cert::ErrChain));
    // An empty certificate is not the same as none: it is parsed, and fails as malformed.
    EXPECT_TRUE(Is(make(Bytes(), key).error(), cert::ErrMalformedCert));
}

}  // namespace
}  // namespace tarnwel::sigma
