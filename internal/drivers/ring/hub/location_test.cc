/*
 * Plays the cloud and a hub against the location, using a fake web client, a fake hub and a clock
 * that the tests advance. In the socket tests a worker thread runs the location while the test
 * body accepts its socket, reads what it sends, then answers, stays silent or hangs up. Time and
 * messages are taken in turn, so the order of calls in a test matters. The documents are tested by
 * themselves, without threads.
 */
#include "internal/drivers/ring/hub/location.h"

#include <gtest/gtest.h>

#include "base/thread.h"
#include "base/worker.h"
#include "internal/drivers/ring/cloud/fixture_test.h"
#include "tests/kit/clock.h"
#include "tests/kit/log.h"

namespace tarnwel::ring {
namespace {

using namespace std::chrono_literals;
using fake::Hub;
using fake::Said;

TEST(Documents, AnUpdateMergesAndAListReplaces) {
    const auto list = [](const std::string& element) {
        return R"({"msg":{"msg":"DeviceInfoDocGetList","body":[)" + element + "]}}";
    };
    // The rows share one Documents, so each result builds on those before it. An update touches
    // just the fields it names: null, or a number for a name, clears the field. A list starts the
    // device afresh, so `faulted` falls back to false, and the name under "device" wins over that
    // under "general". An unusable zid or an overlong name changes nothing.
    const std::pair<std::string, const char*> steps[] = {
        {Hub::Update("z", R"("name":"Door","mode":"all")"), "true: Door all false hub"},
        {Hub::Update("z", R"("faulted":true,"mode":null)"), "true: Door  true hub"},
        {Hub::Update("z", R"("name":7,"mode":"some")"), "true:  some true hub"},
        {list(R"({"general":{"v2":{"zid":"z","name":"a"}},"device":{"v1":{"name":"b"}}})"),
         "true: b  false hub"},
        {list(R"({"general":{"v2":{"zid":7}}},3)"), "false: b  false hub"},
        {Hub::Update("z", R"("name":")" + std::string(20'000, 'x') + '"'), "false: b  false hub"},
        {R"({"channel":"DataUpdate","msg":"?"})", "false: b  false hub"},
        {R"({"msg":{"datatype":"HubDisconnectionEventType"}})", "ring: hub disconnected"},
        {"[]", "ring: the hub's message isn't a JSON object"},
    };
    Documents documents;
    for (const auto& [message, want] : steps) {
        const auto changed = documents.Handle(json::Parse(message).value());
        const auto z = documents.Find("z");
        EXPECT_EQ(changed
                      ? Format("{}: {} {} {} {}", *changed, z->Name, z->Mode, z->Faulted, z->Hub)
                      : changed.error().Text(),
                  want);
    }
    for (int i = 0; i < 1100; i++) {
        (void)documents.Handle(json::Parse(Hub::Update(std::to_string(i), "")).value());
    }
    EXPECT_EQ(documents.All().size(), Documents::MaxDevices);
}

// The runner is declared last, so that it is built after all that its thread uses and destroyed
// before them.
struct Socket : testing::Test {
    kit::FakeClock clock;
    kit::Log log;
    kit::FakeClient web;
    fake::Tokens tokens{web};
    Hub hub{web, clock};
    Client client{fake::Borrow(web), "hw", "r0", hub.Dial()};
    Location location{client, "home", [] {}};
    const Context context = Context::Root(clock);
    Worker runner{Context::Root(clock), "hub",
                  [this](const Context& context) { location.Run(context, log.Print()); }};
};

const std::string list = R"({"msg":{"msg":"DeviceInfoDocGetList","src":"hub","body":[]}})";
constexpr const char* askForList =
    R"({"channel":"message","msg":{"msg":"DeviceInfoDocGetList","dst":"hub","seq":1}})";

TEST_F(Socket, ArmsThePanelAndRestartsItsSequenceAfterAReconnection) {
    EXPECT_EQ(hub.Accept(), "wss://hubs.example/ws?authcode=t%2F1&ack=false");
    EXPECT_EQ(hub.Next(), askForList);
    // The refused calls send nothing and use up no number: the next message the hub gets is the
    // arming command, with 2 right after the list request's 1.
    EXPECT_EQ(Said(location.SetMode(context, "all")), "ring: no security panel");
    EXPECT_EQ(Said(location.SetInfo(context, "Z", {})), "ring: no device Z");

    hub.Tell(Hub::Update("Z", R"("deviceType":"security-panel")"));
    EXPECT_EQ(Said(location.SetMode(context, "away")), "ring: mode \"away\"");
    std::string outcome;
    const auto arm = [&] { outcome = Said(location.SetMode(context, "all")); };
    Thread arming("arm", arm);
    EXPECT_EQ(hub.Next(),
              R"({"channel":"message","msg":{"msg":"DeviceInfoSet","datatype":"DeviceInfoSetType",)"
              R"("dst":"hub","body":[{"zid":"Z","command":{"v1":[{"commandType":)"
              R"("security-panel.switch-mode","data":{"mode":"all","bypass":[]}}]}}],"seq":2}})");
    // Number 1 was the list request, so this answer must not end the wait for 2.
    hub.Tell(R"({"channel":"message","msg":{"msg":"DeviceInfoSet","src":"hub","seq":1}})");
    EXPECT_EQ(outcome, "");
    hub.Tell(R"({"channel":"message","msg":{"msg":"DeviceInfoSet","src":"hub","seq":2}})");
    arming.Join();
    EXPECT_EQ(outcome, "ok");

    arming = Thread("arm", arm);
    hub.Next();
    hub.HangUp();
    arming.Join();
    EXPECT_EQ(outcome, "ring: location not connected");
    ASSERT_TRUE(log.Await("end of input"));  // from here on, the next timer is the pause's
    clock.AwaitTimer(5s);
    EXPECT_EQ(Said(location.SetMode(context, "all")), "ring: location not connected");
    clock.Advance(5s);
    hub.Accept();
    EXPECT_EQ(hub.Next(), askForList);
    hub.Sync();
    // The hub sent no list or update in this session, and the pause grows from 5 s to 10 s.
    hub.HangUp();
    clock.AwaitTimer(10s);
    EXPECT_EQ(log.Text(), "ring location home: end of input\n") << "once is enough";
}

TEST_F(Socket, OpensSoonAfterANewSignIn) {
    hub.Accept();  // with the token "r0"
    std::string saved;
    Client signedOut(fake::Borrow(web), "hw", "void", hub.Dial());
    signedOut.KeepTokenWith({.Load = [&] { return saved; }});
    Location shed(signedOut, "shed", [] {});
    const Worker runner(context, "shed", [&](const Context& own) { shed.Run(own, log.Print()); });
    for (int tries = 0; tries < 5; tries++) {
        clock.AwaitTimer(5s);
        // Stored during the fifth pause, so the next try finds it. Each pause lasts 5 s here: it
        // doesn't grow while the client is signed out.
        if (tries == 4) saved = "r1";
        clock.Advance(5s);
    }
    hub.Accept();
    EXPECT_EQ(log.Count("shed"), 1);
}

// There is no message when a hub has power again, neither on an open socket nor before one.
TEST_F(Socket, ASilentOrMissingHubIsAskedForAgain) {
    // Waits for the timer before moving the clock; else time could pass before the location has
    // begun to wait, and its timer would be set too late.
    const auto pass = [&](Duration time) {
        clock.AwaitTimer(time);
        clock.Advance(time);
    };
    hub.Accept();
    EXPECT_EQ(hub.Next(), askForList);
    hub.Sync();
    pass(60s);
    EXPECT_TRUE(hub.Next().find("DeviceInfoDocGetList") != std::string::npos);
    EXPECT_EQ(hub.Next(), "ping");
    // A list without devices is an answer too, so the next minute brings just a ping.
    hub.Tell(list);
    pass(60s);
    EXPECT_EQ(hub.Next(), "ping") << "it has answered";

    web.Answer(fake::AppAPI + "/api/v1/clap/tickets",
               kit::Reply(R"({"host":"hubs.example","ticket":"t","assets":[]})"));
    hub.HangUp();
    ASSERT_TRUE(log.Await("end of input"));
    pass(5s);
    // A ticket that names no hub leads to a wait of 60 s instead of a socket.
    clock.AwaitTimer(60s);
    const Hub back(web, clock);
    clock.Advance(60s);
    hub.Accept();
    EXPECT_EQ(hub.Next(), askForList);
}

// It was without power when the socket was opened, so the ticket doesn't name it.
TEST_F(Socket, AHubThatSpeaksUnaskedIsAskedAtOnce) {
    hub.Accept();
    EXPECT_EQ(hub.Next(), askForList);
    auto update = Hub::Update("Z", R"("batteryLevel":90)");
    hub.Send(update.replace(update.find(R"("hub")"), 5, R"("back")"));
    EXPECT_TRUE(hub.Next().find(R"("dst":"back")") != std::string::npos);
    // An update alone isn't a report; that takes the hub's list.
    EXPECT_FALSE(location.Reported("Z"));
}

TEST_F(Socket, AQuietLinkStaysOpenAndADeadOneIsClosed) {
    const auto pass = [&](Duration time) {
        clock.AwaitTimer(time);
        clock.Advance(time);
        return hub.Next();
    };
    hub.Accept();
    hub.Next();
    hub.Tell(list);
    for (int minute = 0; minute < 5; minute++) {
        EXPECT_EQ(pass(60s), "ping");
        hub.Sync();
    }
    EXPECT_EQ(pass(60s), "ping");
    EXPECT_EQ(pass(60s), "ping");
    // The pings of the last two minutes got no answer; the socket is closed 10 s after the second.
    EXPECT_EQ(pass(10s), "close");
    EXPECT_TRUE(log.Await("ring location home: ring: no answer to pings"));
}

}  // namespace
}  // namespace tarnwel::ring
