/*
 * Plays Ring's side of a live view over a fake socket, with a fake clock, so timers run out only
 * when a test moves the time. The fixture's constructor already dials the first call through
 * Watch. A test then accepts the socket, sends JSON messages as Ring would, and checks the view's
 * messages, its log and whether its Done context has ended. The code in a close message decides
 * what follows: after 8 the view calls again, after 6 it ends.
 */
#include "internal/drivers/ring/live/call.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "internal/drivers/ring/cloud/fixture_test.h"
#include "tests/kit/clock.h"
#include "tests/kit/log.h"
#include "tests/kit/threads.h"

namespace tarnwel::ring {
namespace {

using namespace std::chrono_literals;

class LiveView : public testing::Test {
protected:
    LiveView() {
        // Set before anything else, because Watch below dials the first call on this thread.
        setenv("TARNWEL_RING_STUN", "127.0.0.1:9", 1);
        // The ampersand in the ticket lets a test see that it reaches the socket's address
        // escaped, as a%26b.
        web.Answer(fake::AppAPI + "/api/v1/clap/ticket/request", kit::Reply(R"({"ticket":"a&b"})"));
        const auto dial = [this](const Context& own) {
            return Call::Dial(own, client, {.ID = 7}, {}, log.Print());
        };
        stream = Watch(context, dial, "Porch", log.Print()).value();
    }

    // The method and body of the next message, skipping candidates and pings.
    std::string next() {
        for (;;) {
            const auto sent = json::Parse(socket.Next()).value();
            const auto& method = sent["method"].Text();
            if (method == "live_view") return method;
            if (method != "ice" && method != "ping") return method + json::Encode(sent["body"]);
        }
    }

    void closeWith(int code) {
        // Doubled braces are literal ones for Format, so code 8 gives
        // {"method":"close","body":{"reason":{"code":8}}}. It names no session, and the call takes
        // it as its own.
        socket.Send(Format(R"({{"method":"close","body":{{"reason":{{"code":{}}}}}}})", code));
    }

    kit::FakeClock clock;
    const Context context = Context::Root(clock);
    kit::Log log;
    kit::FakeClient web;
    fake::Tokens tokens{web};
    fake::Hub socket{web, clock};
    Client client{fake::Borrow(web), "hw", "r0", socket.Dial()};
    // Last, so that it is destroyed first: its dialer uses the client and the log above.
    std::unique_ptr<hapcam::Stream> stream;
};

TEST_F(LiveView, IgnoresOtherCamerasAndSessions) {
    EXPECT_TRUE(socket.Accept().ends_with("&token=a%26b"));
    EXPECT_EQ(next(), "live_view");
    for (const char* message : {
             R"({"method":"session_created","body":{"doorbot_id":8,"session_id":"other"}})",
             R"({"method":"session_created","body":{"doorbot_id":7,"session_id":"s"}})",
             R"({"method":"session_started","body":{"session_id":"other"}})",
             R"({"method":"close","body":{"session_id":"other"}})",
             R"({"method":"notification","body":{"text":"camera_connected"}})",
             "nonsense",
             R"({"method":"ping"})",
         }) {
        socket.Send(message);
    }
    // The pong carries session "s", so the other camera's session was not adopted, and neither the
    // foreign close nor the nonsense ended the call.
    EXPECT_EQ(next(), R"(pong{"doorbot_id":7,"session_id":"s"})");

    // Only the first packet turns the speaker on: the message after camera_options is already the
    // close.
    stream->Talk({});
    stream->Talk({});
    EXPECT_EQ(next(), R"(camera_options{"stealth_mode":false,"doorbot_id":7,"session_id":"s"})");
    stream->Close();
    EXPECT_TRUE(next().starts_with(R"(close{"reason":{"code":0,"text":""})"));
    stream.reset();
    EXPECT_EQ(log.Text(), "");
}

TEST_F(LiveView, CallsUpToThreeTimesIfTheCameraDoesNotJoin) {
    for (int call = 1; call <= 3; call++) {
        EXPECT_FALSE(stream->Done().Ended());
        socket.Accept();
        closeWith(8);
        if (call == 3) break;
        ASSERT_TRUE(log.Await(Format("asking again ({} of 3)", call + 1)));
        // The view must be asleep before the clock moves. A sleep that began afterwards would wait
        // for two more seconds that nobody gives it.
        clock.AwaitTimer(2s);
        clock.Advance(2s);
    }
    EXPECT_TRUE(kit::Eventually([&] { return stream->Done().Ended(); }));
    EXPECT_EQ(log.Count("asking again"), 2);
}

TEST_F(LiveView, EndsWhenTheSocketHasBeenSilentForTwoMinutes) {
    socket.Accept();
    EXPECT_EQ(next(), "live_view");
    socket.Send(R"({"method":"ping"})");
    EXPECT_TRUE(next().starts_with("pong"));
    socket.Sync();
    clock.Leap(130s);  // the view's own pings, every 5 s, have a timeout too
    EXPECT_TRUE(kit::Eventually([&] { return stream->Done().Ended(); }));
    EXPECT_EQ(log.Text(), "ring 7: ring: no answer to pings\n");
}

TEST_F(LiveView, EndsWhenTheSystemHasNoThreadForIt) {
    socket.Accept();
    closeWith(8);
    ASSERT_TRUE(log.Await("asking again"));
    clock.AwaitTimer(2s);
    // The next call can't start its threads and throws. The view must log that and end, rather
    // than take the program down or leave Done open.
    kit::WithoutThreads([&] {
        clock.Advance(2s);
        EXPECT_TRUE(kit::Eventually([&] { return stream->Done().Ended(); }));
    });
    EXPECT_TRUE(log.Has("ring Porch: live view: crashed: ")) << log.Text();
}

TEST_F(LiveView, EndsForAnyOtherReason) {
    socket.Accept();
    closeWith(6);
    EXPECT_TRUE(kit::Eventually([&] { return stream->Done().Ended(); }));
    EXPECT_EQ(log.Text(), "ring 7: ring: live view closed by Ring: 6 \n");
}

}  // namespace
}  // namespace tarnwel::ring
