/*
 * Plays the handshake from both ends and checks the messages, the failures and the session that
 * results. Some tests let a real Initiator and Responder talk to each other; others step in by
 * hand, with a prover built directly on spake2p or with messages written in hex. The tables of
 * refusals run each case on a fresh object, since a failure ends a handshake for good. Show turns
 * an outcome into text: the reply's opcode or report, or \"nothing\", and then the failure if
 * there is one.
 */
#include "matter/pase/pase.h"

#include <gtest/gtest.h>

#include "base/text.h"
#include "matter/pase/message.h"
#include "tests/kit/octets.h"
#include "tests/kit/outcome.h"
#include "tests/kit/random.h"

namespace tarnwel::pase {
namespace {

using kit::FromHex;
using kit::Show;

constexpr uint32_t passcode = 20202021;
// 16 octets long, which is within the range that Responder accepts; the 12 octets used further
// down are too few.
const Bytes salt = Copy(AsBytes("SPAKE2P Key Salt"));

Responder::Config device() {
    // Static because deriving a verifier takes 1000 iterations; each call then copies the same one
    // into its Config.
    static const auto verifier = *spake2p::NewVerifier(passcode, salt, 1000);
    return {.Verifier = verifier, .Salt = salt, .Iterations = 1000, .SessionID = 0x1111};
}

Responder newDevice(Responder::Config config = device()) {
    return {std::move(config), crypto::SystemRandom()};
}

Initiator commissioner(uint32_t code = passcode) {
    // The ID differs from the device's 0x1111, so a mix-up of the two session IDs would show.
    return {{.Passcode = code, .SessionID = 0x2222}, crypto::SystemRandom()};
}

// Runs the handshake until one side sends nothing. Gives each message, and the reason of a failure.
std::vector<std::string> talk(Initiator& initiator, Responder& responder) {
    std::vector<std::string> all;
    Reply message = *initiator.Start();
    // Opcode 0 marks the empty reply. The sides take turns, and the device is first because the
    // initiator has made the opening message.
    for (bool toDevice = true; message.Opcode != 0; toDevice = !toDevice) {
        auto outcome = toDevice ? responder.Handle(message.Opcode, message.Payload)
                                : initiator.Handle(message.Opcode, message.Payload);
        // Has to come before the reply is moved out of the outcome.
        all.push_back(Show(outcome));
        message = std::move(outcome.Reply);
    }
    return all;
}

TEST(Pase, BothAgree) {
    Initiator initiator = commissioner();
    Responder responder = newDevice();
    // The answers alternate, beginning with the device's 0x21. Its last one is the report of
    // success, eight zero octets, to which the initiator sends nothing.
    EXPECT_EQ(
        talk(initiator, responder),
        (std::vector<std::string>{"0x21", "0x22", "0x23", "0x24", "0000000000000000", "nothing"}));
    const Session* const ours = responder.Session();
    const Session* const theirs = initiator.Session();
    ASSERT_TRUE(ours && theirs);
    // What one side sends with, the other receives with. The two directions must not share a key.
    EXPECT_EQ(ours->SendKey(), theirs->ReceiveKey());
    EXPECT_EQ(ours->ReceiveKey(), theirs->SendKey());
    EXPECT_NE(ours->SendKey(), ours->ReceiveKey());
    EXPECT_EQ(ours->Keys.AttestationChallenge, theirs->Keys.AttestationChallenge);
    EXPECT_EQ(ours->PeerSessionID, 0x2222);
    EXPECT_EQ(theirs->PeerSessionID, 0x1111);
    EXPECT_EQ(ours->PeerParams, DefaultParams);
    EXPECT_EQ(theirs->PeerParams, DefaultParams);
    // A late message is refused, but it doesn't take away the finished session.
    EXPECT_EQ(Show(responder.Handle(Pake3Opcode, {})), "nothing, pase: unexpected message");
    EXPECT_TRUE(responder.Session());
}

TEST(Pase, WrongPasscodeIsAGuess) {
    Initiator initiator = commissioner(passcode + 1);
    Responder responder = newDevice();
    EXPECT_FALSE(responder.Guessed());
    const std::string failed = "pase: session establishment failed: ";
    // The initiator notices first, from the MAC in Pake2, and sends a report of failure instead of
    // Pake3. The device learns of it from that report and sends nothing back.
    EXPECT_EQ(talk(initiator, responder),
              (std::vector<std::string>{
                  "0x21", "0x22", "0x23",
                  "0100000000000200, " + failed + "spake2p: key confirmation failed",
                  "nothing, " + failed + "pase: status general=1 protocol=0x0 code=0x0002"}));
    // The device had answered Pake1, which is enough to count as a guess although no Pake3 came.
    EXPECT_TRUE(responder.Guessed());
    EXPECT_FALSE(responder.Session());
    EXPECT_FALSE(initiator.Session());
}

// This commissioner encodes numbers wider than needed, adds a member, and already knows the salt
// and the iteration count. Its request must be hashed as it was sent, not as we would encode it.
TEST(Responder, ServesAnotherKindOfCommissioner) {
    Responder responder = newDevice();
    // Session 0x2222 takes four octets here and passcode ID 0 takes two, where our own writer
    // would use two and one. The true flag in field 4 is why the response has no Pbkdf.
    const Bytes request =
        FromHex("15 300120" + std::string(64, '7') + "2602 22220000 2503 0000 2904 240901 18");
    const Bytes response = responder.Handle(PBKDFParamRequestOpcode, request).Reply.Payload;
    EXPECT_FALSE(pbkdfParamResponse::Unmarshal(response)->Pbkdf);

    // Computed from the raw octets without contextOf, so a change to what the responder hashes
    // makes the confirmation fail.
    const auto context = crypto::Sha256({AsBytes("CHIP PAKE V1 Commissioning"), request, response});
    auto prover =
        *spake2p::Session::NewProver(context, *spake2p::ComputeW0W1(passcode, salt, 1000));
    const pake1 first{*prover.Share(crypto::SystemRandom())};
    const auto second =
        pake2::Unmarshal(responder.Handle(Pake1Opcode, *first.Marshal()).Reply.Payload);
    ASSERT_TRUE(second);
    // The prover's MAC comes from Finish, which needs the device's share. Confirm has to succeed
    // before Key is asked for below.
    const pake3 third{*prover.Finish(second->VerifierShare)};
    ASSERT_TRUE(prover.Confirm(second->VerifierMac));
    ASSERT_EQ(Show(responder.Handle(Pake3Opcode, *third.Marshal())), "0000000000000000");

    // The 32 octets cover both keys: first the one from commissioner to device, which the
    // responder receives with, then the one for the other direction. A shorter HKDF output is the
    // beginning of a longer one, so it doesn't matter if more is derived.
    const Bytes keys = crypto::HkdfSha256(*prover.Key(), {}, AsBytes("SessionKeys"), 32);
    const Session& session = *responder.Session();
    EXPECT_EQ(Hex(session.ReceiveKey()) + Hex(session.SendKey()), Hex(keys));
    // The request had no field 5, so the parameters are absent and not merely zero.
    EXPECT_FALSE(session.PeerParams);
}

TEST(Responder, WrongConfirmation) {
    Initiator initiator = commissioner();
    Responder responder = newDevice();
    const auto request = *initiator.Start();
    const auto response = responder.Handle(request.Opcode, request.Payload).Reply;
    const auto share = initiator.Handle(response.Opcode, response.Payload).Reply;
    // The Pake2 in reply is dropped; a Pake3 of the right form but with a MAC of zeros follows in
    // place of the initiator's.
    responder.Handle(share.Opcode, share.Payload);
    const auto outcome =
        responder.Handle(Pake3Opcode, FromHex("15 300120" + std::string(64, '0') + "18"));
    // The error is of both kinds, so a caller can ask for the cause or for the general failure.
    EXPECT_TRUE(Is(*outcome.Failure, spake2p::ErrConfirmation));
    EXPECT_TRUE(Is(*outcome.Failure, ErrFailed));
    EXPECT_EQ(Show(outcome),
              "0100000000000200, pase: session establishment failed: spake2p: key confirmation "
              "failed");
    EXPECT_FALSE(responder.Session());
}

TEST(Responder, Refuses) {
    const std::string refused = "0100000000000200, ";
    const Bytes good = commissioner().Start()->Payload;
    Bytes otherPasscode = good;
    // The structure's start takes 1 octet, field 1 takes 3 + 32, and field 2 takes 4 because
    // 0x2222 needs two octets. That makes 40, so field 3 has its control octet at 40, its tag at
    // 41 and its value at 42. A session ID below 256 would move it to 41.
    otherPasscode[42] = 1;  // the value of field 3
    Responder::Config shortSalt = device(), noSession = device();
    shortSalt.Salt.resize(12);
    noSession.SessionID = 0;
    // The salt case has an empty payload and still gets the salt's error, since the configuration
    // is checked first. The cases with opcode 0x40 get no reply: a report isn't answered with
    // another.
    const struct {
        const char* name;
        Responder::Config config;
        uint8_t opcode;
        Bytes payload;
        std::string want;
    } cases[] = {
        {"another passcode", device(), 0x20, otherPasscode,
         refused + "pase: passcode ID 1, want 0"},
        {"out of order", device(), 0x22, {}, refused + "pase: unexpected message: opcode 0x22"},
        {"not a message", device(), 0x20, {}, refused + "pase: end of input"},
        {"salt",
         shortSalt,
         0x20,
         {},
         refused + "pase: Responder salt or iteration count out of range"},
        {"session ID", noSession, 0x20, good,
         refused + "pase: Responder needs Verifier, SessionID and Rand"},
        {"success before its time", device(), 0x40, Bytes(8),
         "nothing, pase: session establishment failed: pase: status general=0 protocol=0x0 "
         "code=0x0000"},
        {"broken report", device(), 0x40, {}, "nothing, pase: malformed message"},
    };
    for (const auto& c : cases) {
        Responder responder = newDevice(c.config);
        EXPECT_EQ(Show(responder.Handle(c.opcode, c.payload)), c.want) << c.name;
        // Even a good request is refused after a failure, so one Responder serves one attempt.
        EXPECT_EQ(Show(responder.Handle(0x20, good)), "nothing, pase: unexpected message")
            << c.name;
        // None of the cases gets as far as an answered Pake1.
        EXPECT_FALSE(responder.Guessed()) << c.name;
    }
}

TEST(Initiator, Refuses) {
    // Makes the initiator's random 32 zero octets, so that responses written in advance can echo
    // it.
    kit::ScriptedRandom zeros({0});
    const std::string refused = "0100000000000200, ";
    const std::string random = "300120" + std::string(64, '0');
    // Echoes the right random and lacks the session ID, field 3, so a case that builds on it gets
    // past the check of the echo.
    const std::string start = "15" + random + "300220" + std::string(64, '0');
    // The count ffffffff must be refused by its range; working through 4294967295 iterations would
    // hang the test.
    const struct {
        const char* name;
        uint8_t opcode;
        std::string payload;
        std::string want;
    } cases[] = {
        {"another's answer", 0x21,
         "15 300120" + std::string(64, '1') + "300220" + std::string(64, '0') + "240307 18",
         refused + "pase: response does not echo our random"},
        {"session 0", 0x21, start + "240300 18", refused + "pase: device chose session ID 0"},
        {"no parameters", 0x21, start + "240307 18",
         refused + "pase: response has no PBKDF parameters"},
        {"endless work", 0x21,
         start + "240307 3504 2601ffffffff 300210" + std::string(32, '0') + "18 18",
         refused + "spake2p: 4294967295 PBKDF2 iterations, want 1000 to 100000"},
        {"out of order", 0x23, "", refused + "pase: unexpected message: opcode 0x23"},
        {"success before its time", 0x40, "0000000000000000",
         "nothing, pase: session establishment failed: pase: status general=0 protocol=0x0 "
         "code=0x0000"},
    };
    for (const auto& c : cases) {
        Initiator initiator({.Passcode = passcode, .SessionID = 1}, zeros);
        // Before Start nothing is awaited. The message is refused without spoiling the handshake,
        // which can still be started.
        EXPECT_EQ(Show(initiator.Handle(0x21, {})), "nothing, pase: unexpected message") << c.name;
        ASSERT_TRUE(initiator.Start());
        // The second Start fails but changes nothing: the next message still gets the answer that
        // its case wants.
        EXPECT_TRUE(Is(initiator.Start().error(), ErrUnexpected)) << c.name;
        EXPECT_EQ(Show(initiator.Handle(c.opcode, FromHex(c.payload))), c.want) << c.name;
        EXPECT_FALSE(initiator.Session()) << c.name;
    }
}

}  // namespace
}  // namespace tarnwel::pase
