/*
 * Plays both sides of a PASE handshake from one `credentials`, replaces the window before the last
 * message, and checks whether the called side still accepts it.
 */
#include "matter/transport/credentials.h"

#include <gtest/gtest.h>

#include "matter/pase/pase.h"
#include "tests/kit/clock.h"

namespace tarnwel::transport {
namespace {

// An attacker knows a revoked code, and holds the last message back until the next window is open.
TEST(Credentials, AnOldCodeDoesNotOpenANewWindow) {
    const auto windowFor = [](uint32_t passcode) {
        return credentials::window{*spake2p::NewVerifier(passcode, Bytes(16), 1000), Bytes(16),
                                   1000};
    };
    // The first pass reopens with the same passcode, salt and iterations, hence the same L, and
    // must succeed. The second must fail.
    for (const uint32_t next : {20202021, 34567890}) {
        kit::FakeClock clock;
        credentials node(clock, crypto::SystemRandom(), {});
        node.set(windowFor(20202021));
        const auto caller = node.callPASE(20202021, 1);
        const auto called = node.answer(pase::PBKDFParamRequestOpcode, 2);
        auto said = *caller->Start();
        // After two rounds `said` holds the caller's last message, not yet delivered.
        for (int round = 0; round < 2; round++) {
            said = called->Handle(said.Opcode, said.Payload).Reply;
            said = caller->Handle(said.Opcode, said.Payload).Reply;
        }
        // No message arrives while the window is closed, so `called` can notice the change only in
        // the Handle below.
        node.set({});
        node.set(windowFor(next));
        const auto outcome = called->Handle(said.Opcode, said.Payload);
        EXPECT_EQ(called->Session() != nullptr, next == 20202021);
        EXPECT_EQ(outcome.Failure.has_value(), next != 20202021);
        const auto told = pase::StatusReport::Unmarshal(outcome.Reply.Payload);
        ASSERT_TRUE(told) << "the peer learns the result";
        EXPECT_EQ(told->Success(), next == 20202021);
    }
}

}  // namespace
}  // namespace tarnwel::transport
