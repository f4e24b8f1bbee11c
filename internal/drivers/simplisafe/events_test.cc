
/*
 * Checks how event messages become listener calls, and how the event socket is kept alive. The
 * messages go straight to Dispatch; the other tests run Listen on a thread of its own against a
 * local WebSocket server. The listener writes what it is told to the same log as Listen, so one
 * text shows both in order. Time is moved by hand: a test waits until a timer of the expected
 * length is set and only then advances the clock.
 */
#include "base/wait.h"
#include "internal/drivers/simplisafe/api.h"
#include "internal/drivers/simplisafe/cloud_test.h"
#include "internal/drivers/simplisafe/system.h"
#include "tests/kit/accessory/accessory.h"
#include "tests/kit/websocket/server.h"

namespace tarnwel::simplisafe {
namespace {

struct Events : CloudTest {
    kit::MemoryIDs ids;
    const Listener listener{
        .OnEvent =
            [this](const Event& event) {
                // The last two fields are printed with nothing between them, so a case should fill
                // only one.
                log.Print()(
                    Format("{} {} {}{}", event.CID, event.SID, event.SensorSerial, event.Camera));
            },
        .OnSubscribed = [this] { log.Print()("subscribed"); },
    };
};

TEST_F(Events, Messages) {
    // A missing sid becomes 0, but one of the wrong type drops the whole message, as do another
    // source, data that isn't an object, and text that isn't JSON. A type that ends in subscribed
    // wins over the eventCid beside it.
    const std::pair<const char*, const char*> cases[] = {
        {R"({"source":"messagequeue","data":{"eventCid":1409,"sid":5,"sensorSerial":"m"}})",
         "1409 5 m\n"},
        {R"({"source":"messagequeue","data":{"eventCid":1170,"videoStartedBy":"c"}})",
         "1170 0 c\n"},
        {R"({"source":"messagequeue","type":"x.subscribed","data":{"eventCid":1}})",
         "subscribed\n"},
        {R"({"source":"service","data":{"eventCid":1400}})", ""},
        {R"({"source":"messagequeue","data":"text"})", ""},
        {R"({"source":"messagequeue","data":{"eventCid":1400,"sid":"5"}})", ""},
        {"<html>", ""},
    };
    for (const auto& [message, want] : cases) {
        Dispatch(message, listener);
        EXPECT_EQ(log.Take(), want) << message;
    }
}

TEST_F(Events, IdentifiesItselfAndReconnectsWithBackOff) {
    Queue<std::string> greetings(4);
    const kit::WebSocketServer cloud(
        8080, kit::WebSocketServer::Security::Plain,
        [&](const Context& context, const std::string&, ws::Conn& socket) {
            greetings.Offer(socket.Read(context).value_or(ws::Message()).Payload);
            EXPECT_TRUE(socket.WriteText(context, R"({"type":"a.subscribed"})"));
            // Closing right after the subscription makes every connection short, so that the waits
            // between attempts can be seen.
            socket.Close();
            (void)Sleep(context, 1h);
        });
    // Gives the greeting a time with 7 ms, which shows that the fraction is padded to 007.
    clock.Advance(7ms);
    Worker listening(root, "events", [&](const Context& life) {
        Listen(life, client, "ws://127.0.0.1:8080", listener, log.Print());
    });

    ASSERT_TRUE(log.Await("was closed"));
    EXPECT_EQ(greetings.TryPop().value_or(""),
              R"({"data":{"auth":{"schema":"bearer","token":"a0"},"join":["uid:7"]},)"
              R"("datacontenttype":"application/json","id":"ts:1792266108007","source":")" +
                  std::string(UserAgent) +
                  R"(","specversion":"1.0","time":"2026-10-17T19:41:48.007Z",)"
                  R"("type":"com.simplisafe.connection.identify"})");
    // The first wait is 5 s and the next 10 s, although the second connection had got as far as
    // subscribing.
    clock.AwaitTimer(5s);
    clock.Advance(5s);
    ASSERT_TRUE(log.Await("subscribed", 2));
    clock.AwaitTimer(10s);
    // One second short of the 10 s, so a third connection would be a mistake. The log below would
    // show it as another "subscribed".
    clock.Advance(9s);
    listening.Stop();
    EXPECT_EQ(log.Text(),
              "subscribed\n"
              "simplisafe: event socket: simplisafe: the event socket was closed\n"
              "simplisafe: event socket: answering again\n"
              "subscribed\n");
}

TEST_F(Events, AreBackAsSoonAsAPollSucceedsAfterAnOutage) {
    const Worker listening(root, "events", [&](const Context& life) {
        Listen(life, client, "ws://127.0.0.1:8082", listener, log.Print());
    });
    // Nothing listens on the port yet, so the first attempt must have failed before the rest
    // starts.
    ASSERT_TRUE(log.Await("event socket"));
    System system(root, client, {.SID = 5, .Serial = "B1"}, Control::Full, log.Print());
    ASSERT_TRUE(system.Build(ids));
    const auto poll = [&] { system.Poll(root, [](const Result<void>&) {}); };
    poll();
    const kit::WebSocketServer cloud(
        8082, kit::WebSocketServer::Security::Plain,
        [](const Context& context, const std::string&, ws::Conn& socket) {
            EXPECT_TRUE(socket.WriteText(context, R"({"type":"a.subscribed"})"));
            (void)Sleep(context, 1h);
        });
    web->Answer(apiUrl, kit::Reply(R"({"subscription":{"location":{"system":)"
                                   R"({"alarmState":"OFF"}}}})"));
    // Far less than the 5 s that the listener waits after a first failure, so it is the successful
    // poll that brings the socket back.
    clock.Advance(1s);
    poll();
    EXPECT_TRUE(log.Await("subscribed"));
}

TEST_F(Events, AConnectionThatAnswersNoPingIsClosed) {
    const kit::WebSocketServer cloud(
        8081, kit::WebSocketServer::Security::Plain,
        [](const Context& context, const std::string&, ws::Conn& socket) {
            EXPECT_TRUE(socket.WriteText(context, R"({"type":"a.subscribed"})"));
            (void)Sleep(context, 1h);
        });
    const Worker listening(root, "events", [&](const Context& life) {
        Listen(life, client, "ws://127.0.0.1:8081", listener, log.Print());
    });
    ASSERT_TRUE(log.Await("subscribed"));
    // Waits for the 55 s timer first, so that the leap meets a connection that is already idle.
    clock.AwaitTimer(55s);
    clock.Leap(120s);
    EXPECT_TRUE(log.Await("no answer to pings"));
}

}  // namespace
}  // namespace tarnwel::simplisafe
