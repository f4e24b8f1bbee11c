/*
 * Plays a TURN server against an allocation, on a fake clock. The loop in run does a caller's
 * work: it ticks, passes each captured request to answer, delivers the response unless it is to be
 * lost, and moves the clock to the next due time. The server side also notes how long its grants
 * last, and the tests compare those times with the clock.
 */
#include "media/turn/allocation.h"

#include <gtest/gtest.h>

#include <deque>

#include "tests/kit/clock.h"
#include "tests/kit/octets.h"
#include "tests/kit/random.h"

namespace tarnwel::turn {
namespace {

using namespace std::chrono_literals;
using stun::Attribute;
using stun::Method;

const auto relayed = net::Endpoint::Parse("192.0.2.1:50000").value();
const auto peer = net::Endpoint::Parse("198.51.100.7:4000").value();

// An allocation, and a server that uses the times of RFC 8656.
struct Relay : testing::Test {
    MonoTime now() const { return clock.Now().Mono; }

    Bytes answer(const stun::Message& request) {
        // A wrong or absent signature gets 401; a good one with an old nonce gets 438.
        if (!request.SignedWith(key) || request.Text(Attribute::Nonce) != nonce) {
            return stun::Writer(request.Method, stun::Class::Failure, request.ID)
                .AddError(request.SignedWith(key) ? 438 : 401, "")
                .Add(Attribute::Realm, AsBytes("realm"))
                .Add(Attribute::Nonce, AsBytes(nonce))
                .Finish();
        }
        stun::Writer response(request.Method, stun::Class::Success, request.ID);
        if (request.Method == Method::ChannelBind) {
            permittedUntil = now() + 5min;
        } else {
            const auto seconds = request.Number<uint32_t>(Attribute::Lifetime).value_or(600);
            allocatedUntil = now() + std::chrono::seconds(seconds);
            response.AddNumber(Attribute::Lifetime, seconds)
                .AddAddress(Attribute::RelayedAddress, relayed);
        }
        return response.Finish(forges ? AsBytes("forged") : key);
    }

    void run(Duration time) {
        const auto end = now() + time;
        while (now() < end) {
            allocation.Tick();
            // Receive can append new requests to sent while the front one is in use. A deque keeps
            // that element in place, and it is removed only afterwards.
            for (; !sent.empty(); sent.pop_front()) {
                const auto message = stun::Message::Parse(sent.front());
                if (!message || message->Class != stun::Class::Request) continue;
                if (++requests % losesEvery != 0) allocation.Receive(answer(*message));
            }
            // Otherwise the clock would stand still and the loop wouldn't end.
            ASSERT_GT(allocation.Due(), now());
            clock.Advance(std::min(end, allocation.Due()) - now());
        }
    }

    kit::FakeClock clock;
    kit::SeededRandom random{1};
    std::deque<Bytes> sent;
    Allocation allocation{clock, random, {{"user", "password"}, true, [this](ByteView m) {
                                              sent.push_back(Copy(m));
                                          }}};

    Bytes key = stun::LongTermKey("user", "realm", "password");
    std::string nonce = "first";
    bool forges = false;
    int losesEvery = 1000;
    int requests = 0;
    MonoTime allocatedUntil;
    MonoTime permittedUntil;
};

TEST_F(Relay, KeepsItsLeasesForHoursThroughLossAndNewNonces) {
    run(1s);
    ASSERT_EQ(allocation.Relayed(), relayed);
    allocation.SendTo(peer, AsBytes("hello"));
    // Allocating took two requests, so the first binding is the third and gets lost.
    losesEvery = 3;
    // 720 steps of 10 s are two hours: about 24 refreshes and 30 bindings, before repeats. The
    // nonce changes every 500 s.
    for (int step = 0; step < 720; step++) {
        nonce = std::to_string(step / 50);
        run(10s);
        ASSERT_GT(std::min(allocatedUntil, permittedUntil), now()) << step;
    }
    EXPECT_LT(requests, 150);
    allocation.Release();
    // The request asks for a lifetime of 0, so the server's deadline becomes now.
    answer(stun::Message::Parse(sent.at(0)).value());
    EXPECT_EQ(allocatedUntil, now());
}

TEST_F(Relay, CarriesDataInIndicationsUntilThereIsAChannel) {
    run(1s);
    allocation.SendTo(peer, AsBytes("hello"));
    EXPECT_EQ(stun::Message::Parse(sent.back()).value().Text(Attribute::Data), "hello");
    run(1s);
    allocation.SendTo(peer, AsBytes("hello"));
    const auto frame = sent.back();
    // Channel 4000, length 0005, five octets of data and three of padding.
    EXPECT_EQ(Hex(frame), "4000000568656c6c6f000000");
    EXPECT_EQ(FrameSize(frame), frame.size());

    const auto delivery = allocation.Receive(frame).value();
    EXPECT_EQ(delivery.From, peer);
    EXPECT_EQ(AsText(delivery.Octets), "hello");
    // Nine octets are announced but four follow. The next frame names a channel that has no peer.
    EXPECT_FALSE(allocation.Receive(kit::FromHex("4000 0009 68656c6c")));
    EXPECT_FALSE(allocation.Receive(kit::FromHex("4001 0001 68000000")));
}

TEST_F(Relay, GivesUpAfterAWrongPassword) {
    key = stun::LongTermKey("user", "realm", "another");
    run(1s);
    EXPECT_EQ(allocation.Status(), Allocation::State::Lost);
    // One unsigned request and three signed ones; the fourth challenge is final.
    EXPECT_LE(requests, 4);
}

TEST_F(Relay, IgnoresAForgedAnswer) {
    forges = true;
    // Longer than the 5 s within which a valid grant must come.
    run(10s);
    EXPECT_EQ(allocation.Status(), Allocation::State::Lost);
}

}  // namespace
}  // namespace tarnwel::turn
