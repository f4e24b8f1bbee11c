/*
 * Runs two complete agents against each other in simulated time, so that half a minute of checks
 * or silence needs no real waiting. What an agent sends leaves through its router, may be lost,
 * stays in flight for the delay, and reaches a side that admits it. The clock jumps from one due
 * moment to the next. Most tests build a world, exchange credentials and candidates, let time run,
 * and then look at states or try data in both directions. Random draws are seeded, so a failure
 * repeats.
 */
#include "media/ice/agent.h"

#include <gtest/gtest.h>

#include <map>
#include <set>

#include "tests/kit/clock.h"
#include "tests/kit/random.h"

namespace tarnwel::ice {
namespace {

using namespace std::chrono_literals;

net::Endpoint at(std::string_view text) { return net::Endpoint::Parse(text).value(); }

const auto stunServer = at("192.0.2.1:3478");

// Two agents, each perhaps behind a router, and a STUN server. The network delays and loses
// packets.
class world {
public:
    enum class router : uint8_t {
        none,
        cone,       // one outer port, open only to addresses that the inside has written to
        symmetric,  // the same, with another port for each address
    };

    // The send callback keeps references to this side and to the world, so neither may move once
    // built.
    struct side {
        side(world& all, const net::Endpoint& address, const net::Endpoint& outer, router kind)
            : address(address),
              outer(outer),
              kind(kind),
              paths(all.clock, all.random, {address},
                    [this, &all](Link, const net::Endpoint& to, ByteView octets) {
                        all.post(leave(to), to, octets);
                    }),
              agent(all.clock, all.random, paths) {}

        // Returns the sender's address as the receiver will see it. Lost packets are counted and
        // open holes too, since loss is drawn later.
        net::Endpoint leave(const net::Endpoint& to) {
            sent++;
            if (kind == router::none) return address;
            auto seen = outer;
            // The first address written to gets port 5000, say, and the second 5001. If the
            // address already has a hole, emplace ignores this value and the old port stays.
            if (kind == router::symmetric) seen.Port += static_cast<uint16_t>(holes.size());
            return holes.emplace(to, seen).first->second;
        }
        // Behind a router, a packet must come from an address already written to, and go to the
        // very port opened for it. So the port that a STUN server sees at a symmetric router is
        // useless to the peer.
        bool admits(const net::Endpoint& from, const net::Endpoint& to) const {
            if (kind == router::none) return to == address;
            return holes.contains(from) && holes.at(from) == to;
        }

        const net::Endpoint address;
        const net::Endpoint outer;
        const router kind;
        std::map<net::Endpoint, net::Endpoint> holes;
        Paths paths;
        Agent agent;
        std::string data;
        int sent = 0;
    };

    world(router first, router second, uint64_t seed = 1)
        : random(seed),
          a(*this, at("10.0.1.2:1000"), at("198.51.100.1:5000"), first),
          b(*this, at("10.0.2.2:2000"), at("198.51.100.2:6000"), second) {
        a.agent.SetControlling(true);
    }

    void gather() {
        for (auto* one : {&a, &b}) {
            one->paths.AddStunServer(at("192.0.2.66:3478"));  // dead
            one->paths.AddStunServer(stunServer);
        }
        run(1s);
    }

    static void tell(side& to, const side& of) {
        for (const auto& one : of.paths.Candidates()) {
            to.agent.AddCandidate(ParseCandidate(one.Text()).value().value());
        }
        to.agent.Start(of.agent.Local());
    }

    void connect() {
        tell(b, a);
        tell(a, b);
    }

    // An event due exactly at the end is left for the next call.
    void run(Duration time) {
        const auto end = clock.Now().Mono + time;
        for (int steps = 0; steps < 20'000; steps++) {
            const auto next = std::min(
                {end, a.agent.Due(), b.agent.Due(), flying.empty() ? end : flying.begin()->first});
            // An agent can be due at a moment already past; the clock then stands still instead of
            // going back.
            clock.Advance(std::max(Duration(), next - clock.Now().Mono));
            if (next == end) return;
            if (!flying.empty() && flying.begin()->first == next) {
                deliver(flying.extract(flying.begin()).mapped());
            }
            for (auto* one : {&a, &b}) {
                if (one->agent.Due() <= next) one->agent.Tick();
            }
        }
        FAIL() << "an agent never waits";
    }

    // Waits two delays, because data that arrived just at the end of the run would not be handled.
    // Loss is off meanwhile, so the answer depends on the routes alone.
    bool carriesData() {
        const auto lossBefore = std::exchange(loss, 0);
        a.data = b.data = "";
        a.agent.Send(AsBytes("from a"));
        b.agent.Send(AsBytes("from b"));
        run(2 * delay);
        loss = lossBefore;
        return a.data == "from b" && b.data == "from a";
    }

    // The clock and the generator must come before the sides, whose agents draw their credentials
    // while they are constructed.
    kit::FakeClock clock;
    kit::SeededRandom random;
    side a;
    side b;
    uint64_t loss = 0;  // percent
    Duration delay = 20ms;
    std::set<std::string> nominators;

private:
    struct datagram {
        net::Endpoint from;
        net::Endpoint to;
        Bytes octets;
    };

    // A loss of 15 drops the draws 0 to 14. Later changes of loss or delay don't touch packets
    // already in flight.
    void post(const net::Endpoint& from, const net::Endpoint& to, ByteView octets) {
        if (random.Below(100) < loss) return;
        flying.emplace(clock.Now().Mono + delay, datagram{from, to, Copy(octets)});
    }

    void deliver(const datagram& one) {
        const auto message = stun::Message::Parse(one.octets);
        if (one.to == stunServer) {
            post(stunServer, one.from,
                 stun::Writer(stun::Method::Binding, stun::Class::Success, message.value().ID)
                     .AddAddress(stun::Attribute::MappedAddress, one.from)
                     .Finish());
        }
        for (auto* to : {&a, &b}) {
            if (!to->admits(one.from, one.to)) continue;
            if (message && message->Find(stun::Attribute::UseCandidate)) {
                nominators.insert(to == &a ? "b" : "a");
            }
            to->data += AsText(to->agent.Receive(Link::Socket, one.from, one.octets));
        }
    }

    std::multimap<MonoTime, datagram> flying;
};

using enum world::router;

TEST(Agent, FindsTheRouteWhereThereIsOne) {
    const struct {
        const char* name;
        world::router a, b;
        uint64_t loss;
        Duration delay;
        State want;
    } cases[] = {
        {"direct", none, none, 0, 1ms, State::Connected},
        {"two routers", cone, cone, 0, 20ms, State::Connected},
        {"two routers, a bad and slow line", cone, cone, 15, 200ms, State::Connected},
        {"an address that nobody announced", symmetric, none, 5, 20ms, State::Connected},
        {"the same on the controlled side", none, symmetric, 5, 20ms, State::Connected},
        {"only a relay could help", symmetric, symmetric, 0, 20ms, State::Failed},
    };
    for (const auto& c : cases) {
        for (uint64_t seed = 0; seed < 5; seed++) {
            SCOPED_TRACE(c.name + (" " + std::to_string(seed)));
            world all(c.a, c.b, seed);
            all.gather();
            all.loss = c.loss;
            all.delay = c.delay;
            all.connect();
            // Without a route an agent fails 30 s after Start, so 31 s are enough for the last
            // case too.
            all.run(31s);
            EXPECT_EQ(all.a.agent.Status(), c.want);
            EXPECT_EQ(all.b.agent.Status(), c.want);
            EXPECT_EQ(all.carriesData(), c.want == State::Connected);
        }
    }
}

TEST(Agent, ADeadServerAndDeadPairsDelayNothing) {
    world all(cone, none);
    all.gather();
    EXPECT_EQ(all.a.paths.Candidates().back().Address, all.a.outer);
    EXPECT_TRUE(all.a.paths.Gathering());
    // This priority puts the dead address first. The real pair's check follows 10 ms later and
    // needs a round trip of 40 ms, which fits into the 100 ms below.
    all.a.agent.AddCandidate({CandidateType::Host, at("10.9.9.9:9"), UINT32_MAX});
    all.connect();
    all.run(100ms);
    EXPECT_TRUE(all.carriesData());
    all.run(2s);
    EXPECT_FALSE(all.a.paths.Gathering());
}

TEST(Agent, AnswersChecksThatComeBeforeTheDescription) {
    world all(none, none);
    // Agent a can't check anything yet, but it answers b's signed checks and remembers their
    // route. That pair is all it has to check once it starts.
    world::tell(all.b, all.a);
    all.run(100ms);
    EXPECT_EQ(all.b.agent.Status(), State::Connected);
    all.a.agent.Start(all.b.agent.Local());  // and no candidates at all
    all.run(100ms);
    EXPECT_TRUE(all.carriesData());
}

TEST(Agent, SettlesARoleConflict) {
    for (uint64_t seed = 0; seed < 8; seed++) {
        world all(none, none, seed);
        all.a.agent.SetControlling(seed % 2 == 0);
        all.b.agent.SetControlling(seed % 2 == 0);
        all.connect();
        all.run(1s);
        EXPECT_TRUE(all.carriesData()) << seed;
        EXPECT_EQ(all.nominators.size(), 1U) << seed;
    }
}

TEST(Agent, TrustsNobodyWithoutThePassword) {
    world all(none, none);
    all.a.agent.AddCandidate(all.b.paths.Candidates()[0]);
    // The fragment is right, so the signature alone must keep b silent.
    all.a.agent.Start({all.b.agent.Local().Fragment, "a guess"});
    all.run(10s);
    EXPECT_EQ(all.b.sent, 0);
    EXPECT_EQ(all.a.agent.Status(), State::Checking);
    EXPECT_TRUE(all.a.agent.Receive(Link::Socket, all.b.address, AsBytes("data")).empty());
}

TEST(Agent, SilenceDisconnectsAndThenFails) {
    world all(none, none);
    all.connect();
    all.run(1s);
    all.a.sent = 0;
    all.run(20s);
    EXPECT_EQ(all.a.sent, 20);  // a check and an answer every 2 s

    const auto after = [&](Duration time) {
        all.run(time);
        return all.a.agent.Status();
    };
    all.loss = 100;
    EXPECT_EQ(after(6s), State::Disconnected);
    all.loss = 0;
    EXPECT_EQ(after(3s), State::Connected);
    ASSERT_TRUE(all.carriesData());
    all.loss = 100;
    // The data above arrived 20 ms before its run ended. The silence therefore reaches about 4.92,
    // 5.12, 29.92 and 30.12 s in these four steps, just around the limits of 5 and 30 s.
    EXPECT_EQ(after(4900ms), State::Connected);
    EXPECT_EQ(after(200ms), State::Disconnected);
    EXPECT_EQ(after(24800ms), State::Disconnected);
    EXPECT_EQ(after(200ms), State::Failed);
}

TEST(Agent, ARestartKeepsTheDataFlowingAndFindsANewRoute) {
    world all(cone, none);
    all.connect();
    all.run(1s);
    all.a.agent.Restart();
    // Agent a now sends no checks of its own. It stays connected by answering b's consent checks,
    // which still use the old password.
    all.run(3s);
    EXPECT_TRUE(all.carriesData());

    // Data from b now meets a closed port, and data from a comes from a port unknown to b, which
    // withholds it.
    all.a.holes[all.b.address].Port++;  // the router has forgotten us
    EXPECT_FALSE(all.carriesData());
    all.b.agent.Restart();
    all.connect();
    all.run(1s);
    EXPECT_TRUE(all.carriesData());
    all.run(60s);
    EXPECT_EQ(all.a.agent.Status(), State::Connected);
    EXPECT_EQ(all.b.agent.Status(), State::Connected);
}

TEST(Agent, FollowsAPeerThatRestartsButKeepsOurOldCredentials) {
    world all(cone, none);
    all.connect();
    all.run(1s);
    // This must be a copy, since Restart replaces what Local refers to.
    const auto old = all.b.agent.Local();
    all.a.holes[all.b.address].Port++;
    all.a.agent.Restart();
    all.b.agent.Restart();
    world::tell(all.b, all.a);
    all.a.agent.AddCandidate(all.b.paths.Candidates()[0]);
    // The checks of a carry b's old password but end their user name with a's new fragment. By
    // that b knows the new round and checks the new route as well; otherwise it would merely
    // answer.
    all.a.agent.Start(old);
    all.run(1s);
    EXPECT_TRUE(all.carriesData());
}

TEST(Candidate, Parse) {
    const std::pair<const char*, const char*> cases[] = {
        {"candidate:a 1 UDP 7 2001:db8::1 9 typ srflx raddr :: rport 0 generation 0",
         "candidate:7 1 udp 7 2001:db8::1 9 typ srflx raddr 0.0.0.0 rport 0"},
        {"candidate:1 1 udp 7 1f4712db.local 9 typ host", "unused"},
        {"candidate:1 1 tcp 7 10.0.0.1 9 typ host tcptype active", "unused"},
        {"candidate:1 2 udp 7 10.0.0.1 9 typ host", "unused"},
        {"candidate:1 1 udp 7 224.0.0.251 5353 typ host", "unused"},
        {"candidate:1 1 udp 7 10.0.0.1 65536 typ host", "ice: malformed candidate"},
        {"candidate:1 1 udp 7 10.0.0.1 9 typ", "ice: malformed candidate"},
    };
    // A well-formed candidate that the agent can't use gives an empty value, not an error: here a
    // host name, TCP, a second component and a multicast address.
    for (const auto& [text, want] : cases) {
        const auto read = ParseCandidate(text);
        EXPECT_EQ(!read ? read.error().Text() : *read ? (*read)->Text() : "unused", want);
    }
}

}  // namespace
}  // namespace tarnwel::ice
