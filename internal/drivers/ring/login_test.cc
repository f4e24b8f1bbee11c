/*
 * Drives a Login from outside, with a fake web, hub socket and clock. The rig holds an account
 * with one item; a test plays the cloud with web.Answer or the hub with hub.Tell, and compares the
 * accessory's values as text, such as "18=1 19=0", where the left numbers are the ids that Write
 * takes. Tests of hub devices begin with Connect and answer commands while a second thread waits
 * in the write. Tests of cloud devices go through Poll, which moves the clock by one period and
 * waits for the report.
 */
#include "internal/drivers/ring/login.h"

#include <gtest/gtest.h>

#include "base/thread.h"
#include "base/worker.h"
#include "internal/drivers/ring/cloud/fixture_test.h"
#include "tests/kit/accessory/accessory.h"
#include "tests/kit/clock.h"
#include "tests/kit/log.h"

namespace tarnwel::ring {
namespace {

using namespace std::chrono_literals;
using fake::Hub;
using kit::Reply;

// An account with one item, whose id is 7.
struct rig {
    explicit rig(Item item) : home(bridge, client, {named(std::move(item))}, ids, log.Print()) {}

    static Item named(Item item) {
        // The id that the hub's messages and the cloud's listings below use, so they concern this
        // item.
        item.ID = "7";
        item.Name = "Thing";
        return item;
    }

    void Start() {
        runner.emplace(root, "home", [this](const Context& context) {
            home.Run(context, [this](const Result<void>& how) { polls.Offer(fake::Said(how)); });
        });
    }
    // The message dropped by Next is the request for the device list. The empty answer leaves the
    // device unlisted, so a test can choose its first fields itself.
    void Connect() {
        Start();
        hub.Accept();
        hub.Next();
        List("");
    }
    void List(const std::string& fields) { hub.Tell(ListOf(fields)); }
    // The hub's list: the device with these fields, or nothing.
    static std::string ListOf(const std::string& fields) {
        const auto device = R"({"general":{"v2":{"zid":"7"}},"device":{"v1":{)" + fields + "}}}";
        return R"({"msg":{"msg":"DeviceInfoDocGetList","src":"hub","body":[)" +
               (fields.empty() ? "" : device) + "]}}";
    }
    // The values after the hub has reported these fields.
    std::string Tell(const std::string& fields) {
        hub.Tell(Hub::Update("7", fields));
        return Values();
    }
    // The same after the next poll.
    std::string Poll(const http::Response& listing) {
        web.Answer(fake::ListingURL, listing);
        if (runner) {
            // The poller must be asleep before the clock moves, or the step would be lost on it.
            // Reports still queued are dropped before the step, so that the Pop below gets the
            // outcome of this poll and not of an older one. The first Poll of a test starts the
            // runner instead, which polls at once.
            clock.AwaitTimer(20s);
            while (polls.TryPop()) continue;  // drop earlier polls
            clock.Advance(20s);
        } else {
            Start();
        }
        polls.Pop(root).value();
        return Values();
    }

    const hap::Accessory& Accessory() const { return *home.Accessories().at(0); }
    std::string Values() const { return kit::ValuesText(Accessory()); }
    std::string Write(uint64_t iid, const hap::Value& value) const {
        return kit::WriteCharacteristic(Accessory(), iid, value);
    }
    // Writes to a hub's device while this thread plays the hub. Gives the command.
    std::string Command(uint64_t iid, const hap::Value& value) {
        // A write to a hub's device returns only when the hub has answered, so it needs a thread
        // of its own. `written` is read after the Join.
        Thread writing("write", [&] { written = Write(iid, value); });
        auto command = hub.Next();
        hub.Tell(Hub::AnswerTo(command));
        writing.Join();
        EXPECT_EQ(written, "ok");
        return command;
    }
    // The same, followed by the requests to the cloud.
    std::string WriteThrough(uint64_t iid, const hap::Value& value) {
        // Drops older requests, so that the wait below is for this write's own. It is needed
        // because a cloud device's write says "ok" before its request has been answered.
        web.TakeRequests();
        EXPECT_EQ(Write(iid, value), "ok");
        EXPECT_TRUE(web.AwaitRequests(1));
        return fake::TakeWrites(web);
    }
    bool Becomes(const std::string& values) const {
        return kit::Eventually([&] { return Values() == values; });
    }
    bool IsAwaited() const {
        return kit::Eventually([&] { return Accessory().Presence() == hap::Presence::Unheard; });
    }

    kit::FakeClock clock;
    const Context root = Context::Root(clock);
    // Apart from `root`, so that a test can stop the login's context while the runner and the
    // fakes go on.
    Scope bridge{root};
    kit::Log log;
    kit::FakeClient web;
    fake::Tokens tokens{web};
    Hub hub{web, clock};
    kit::MemoryIDs ids;
    const std::shared_ptr<Client> client =
        std::make_shared<Client>(fake::Borrow(web), "hw", "r0", hub.Dial());
    Queue<std::string> polls{8};
    std::string written;  // the status of the latest command
    // Declared after the client, ids, log and bridge, which its constructor takes.
    Login home;
    // Last, so that the runner is destroyed before the Login it runs.
    std::optional<Worker> runner;
};

// "80: 23 6A 77 | 96: 68 8F 79": the types of all services but the first, each with its
// characteristics' types.
std::string layout(const hap::Accessory& accessory) {
    const std::vector own(accessory.Services.begin() + 1, accessory.Services.end());
    return JoinTexts(own, " | ", [](const hap::ServicePtr& service) {
        return service->Type + ": " + JoinTexts(service->Chars, " ", &hap::Characteristic::Type);
    });
}

TEST(HubDevices, EveryKindFollowsItsDocument) {
    // `fields` are what the hub reports and `values` what Home then sees. Some rows check limits:
    // a battery of 19.9 is cut to 19, one of 1e300 becomes 100, and a missing one also reads 100;
    // a level of 0.456 gives 46 and 0.504 gives 50; a set point of 45 is held to 38. In the
    // flood-freeze row the sensor's own parts win over the "faulted" beside them, so 18=0 but
    // 50=1. In the smoke-co row only the carbon monoxide part is active, so 18=0 but 34=1.
    const struct {
        Item item;
        const char* layout;
        const char* fields;
        const char* values;
    } cases[] = {
        {{"contact"},
         "80: 23 6A 77 | 96: 68 8F 79",
         R"("faulted":true,"tamperStatus":"tamper","batteryLevel":19.9,"batteryStatus":"low")",
         "18=1 19=1 33=19 34=2 35=1"},
        {{"motion"},
         "85: 23 22 77 | 96: 68 8F 79",
         R"("motionStatus":"faulted","batteryLevel":1e300)",
         "18=true 19=0 33=100 34=2 35=0"},
        {{"freeze"},
         "86: 23 71 77 | 96: 68 8F 79",
         R"("faulted":true)",
         "18=1 19=0 33=100 34=2 35=0"},
        {{"flood"},
         "83: 23 70 77 | 96: 68 8F 79",
         R"("faulted":true)",
         "18=1 19=0 33=100 34=2 35=0"},
        {{.Kind = "flood", .Type = "sensor.flood-freeze"},
         "83: 23 70 77 | 96: 68 8F 79 | 86: 23 71 77",
         R"("faulted":true,"flood":{"faulted":false},"freeze":{"faulted":true})",
         "18=0 19=0 33=100 34=2 35=0 50=1 51=0"},
        {{"temperature"},
         "8A: 23 11 77 | 96: 68 8F 79",
         R"("celsius":-3.5)",
         "18=-3.5 19=0 33=100 34=2 35=0"},
        {{"smoke"},
         "87: 23 76 77 | 96: 68 8F 79",
         R"("deviceType":"alarm.smoke","alarmStatus":"active")",
         "18=1 19=0 33=100 34=2 35=0"},
        {{"co"},
         "7F: 23 69 77 | 96: 68 8F 79",
         R"("co":{"alarmStatus":"active"})",
         "18=1 19=0 33=100 34=2 35=0"},
        {{"smoke-co"},
         "87: 23 76 77 | 7F: 23 69 77 | 96: 68 8F 79",
         R"("alarmStatus":"active","components":{"alarm.co":{"alarmStatus":"active"}})",
         "18=0 19=0 34=1 35=0 49=100 50=2 51=0"},
        {{"security-panel"},
         "7E: 23 66 67 77",
         R"("mode":"some","alarmInfo":{"state":"fire-alarm"})",
         "18=4 19=0 20=0"},
        {{"security-panel"},
         "7E: 23 66 67 77",
         R"("mode":"all","alarmInfo":{"state":"entry-delay"})",
         "18=1 19=1 20=0"},
        {{"lock"},
         "45: 23 1D 1E | 96: 68 8F 79",
         R"("locked":"locked")",
         "18=1 19=1 33=100 34=2 35=0"},
        {{"valve"}, "D0: 23 B0 D2 D5 77", R"("valveState":"open")", "18=1 19=1 20=0 21=0"},
        {{"switch"}, "49: 23 25", R"("on":true)", "18=true"},
        {{"dimmer"}, "43: 23 25 8", R"("level":0.456)", "18=false 19=46"},
        {{"beam"}, "43: 23 25", R"("on":true)", "18=true"},
        {{.Kind = "beam-dimmer", .Motion = true},
         "43: 23 25 8 | 85: 23 22",
         R"("level":0.504,"motionStatus":"faulted")",
         "18=false 19=50 34=true"},
        {{"thermostat"},
         "4A: 23 F 33 11 35 36 77",
         R"("mode":"aux","setPoint":45)",
         "18=0 19=1 20=0 21=38 22=1 23=0"},
    };
    for (const auto& c : cases) {
        rig at(c.item);
        EXPECT_EQ(layout(at.Accessory()), c.layout) << c.item.Kind;
        at.Connect();
        EXPECT_EQ(at.Tell(c.fields), c.values) << c.item.Kind;

        // The same report once more changes nothing, so Home must not get an event for it.
        kit::Events events(at.Accessory());
        at.Tell(c.fields);
        EXPECT_EQ(events.Take(), "") << c.item.Kind;
    }
}

TEST(HubDevices, Writes) {
    // `want` is only a part of the command. Writing 0, 1 or 3 to the panel gives the mode "some",
    // "all" or "none", and a dimmer's 35 becomes a level of 0.35.
    const struct {
        const char* kind;
        uint64_t iid;
        hap::Value value;
        const char* want;
    } cases[] = {
        {"security-panel", 19, 0, R"("data":{"mode":"some","bypass":[]})"},
        {"security-panel", 19, 1, R"("data":{"mode":"all","bypass":[]})"},
        {"security-panel", 19, 3, R"("data":{"mode":"none","bypass":[]})"},
        {"lock", 19, 1, R"("command":{"v1":[{"commandType":"lock.lock","data":{}}]})"},
        {"lock", 19, 0, R"("commandType":"lock.unlock")"},
        {"valve", 18, 0, R"("commandType":"valve.close")"},
        {"switch", 18, true, R"("body":[{"zid":"7","device":{"v1":{"on":true}}}])"},
        {"dimmer", 19, 35, R"({"level":0.35})"},
        {"beam", 18, false, R"("light-mode.set","data":{"lightMode":"default"})"},
        {"thermostat", 19, 2, R"({"mode":"cool"})"},
        {"thermostat", 21, 21.5, R"({"setPoint":21.5})"},
    };
    for (const auto& c : cases) {
        rig at({c.kind});
        // Before the hub is connected the write is refused at once, with no command kept for
        // later; the first one seen after Connect must be the one written then.
        EXPECT_EQ(at.Write(c.iid, c.value), "-70402") << c.kind;
        at.Connect();
        at.Tell(R"("deviceType":"security-panel")");
        EXPECT_PRED_FORMAT2(testing::IsSubstring, c.want, at.Command(c.iid, c.value));
    }
}

// An alarm that is off, and a write of "away" that its hub has got but not answered.
struct Arming : testing::Test {
    void SetUp() override {
        at.Connect();
        at.Tell(R"("deviceType":"security-panel","mode":"none")");
        writing = Thread("write", [this] { at.written = at.Write(19, 1); });
        // Once the command has been read here, the write is surely under way, and a test can break
        // the socket or let time pass.
        EXPECT_TRUE(arms(at.hub.Next()));
    }
    static bool arms(const std::string& message) {
        return message.find(R"("mode":"all")") != std::string::npos;
    }
    // The hub reports the mode on the next socket.
    void reconnect(const std::string& mode) {
        at.hub.HangUp();
        // The panel still shows the old mode, 3, while the write is open, and 20=1 marks the lost
        // connection. Waiting for it makes sure that the login has noticed the hang-up before the
        // clock moves.
        ASSERT_TRUE(at.Becomes("18=3 19=3 20=1"));
        at.clock.AwaitTimer(5s);
        at.clock.Advance(5s);
        at.hub.Accept();
        at.hub.Next();
        at.hub.Send(rig::ListOf(R"("deviceType":"security-panel","mode":")" + mode + '"'));
    }

    rig at{{"security-panel"}};
    // Declared after the rig, so that it is destroyed before the rig it writes to.
    Thread writing;
};

TEST_F(Arming, GoesOverTheNextSocketIfTheHubHasNotAnswered) {
    // The list on the new socket still says "none", so the command didn't take effect and has to
    // be sent again.
    reconnect("none");
    const auto command = at.hub.Next();
    EXPECT_TRUE(arms(command));
    // Still empty: the write has not returned, because the repeated command has no answer yet.
    EXPECT_EQ(at.written, "");
    at.hub.Send(Hub::AnswerTo(command));
    writing.Join();
    EXPECT_EQ(at.written, "ok");
}

TEST_F(Arming, IsNotRepeatedIfTheHubHasCarriedItOut) {
    reconnect("all");
    writing.Join();
    EXPECT_EQ(at.written, "ok");
    // The next command on the socket is the new one, for "none". A repeated "all" would have come
    // first.
    EXPECT_FALSE(arms(at.Command(19, 3)));
}

TEST_F(Arming, IsDoneWhenTheHubReportsTheMode) {
    // No answer to the command is sent here; the reported mode alone completes the write.
    at.Tell(R"("mode":"all")");
    writing.Join();
    EXPECT_EQ(at.written, "ok");
}

TEST_F(Arming, IsRefusedAndLoggedIfTheHubDoesNotAnswer) {
    at.clock.AwaitTimer(10s);
    // News of something else within the ten seconds is no answer, so the write still fails when
    // they are over.
    at.Tell(R"("batteryLevel":90)");
    at.clock.Advance(10s);
    writing.Join();
    EXPECT_EQ(at.written, "-70402");
    // The panel is back at its old mode, and 20=0 shows that the connection itself still counts as
    // good.
    EXPECT_EQ(at.Values(), "18=3 19=3 20=0");
    EXPECT_EQ(at.log.Text(), "ring 7: no answer from the hub\n");
}

TEST(HubDevices, AValveThatHasOpenedIsNotToldAgain) {
    rig at({"valve"});
    at.Connect();
    at.Tell(R"("valveState":"closed")");
    Thread writing("write", [&] { at.written = at.Write(18, 1); });
    at.hub.Next();
    at.hub.HangUp();
    ASSERT_TRUE(at.IsAwaited());
    at.clock.AwaitTimer(5s);
    at.clock.Advance(5s);
    at.hub.Accept();
    at.hub.Next();
    at.hub.Send(rig::ListOf(R"("valveState":"open")"));
    writing.Join();
    EXPECT_EQ(at.written, "ok");
    // Again the next command tells: it is the close written now, not a second open.
    EXPECT_PRED_FORMAT2(testing::IsSubstring, "valve.close", at.Command(18, 0));
}

TEST(HubDevices, AWriteIsHeldUntilItIsReportedOrAMinuteIsOver) {
    rig at({"valve"});
    at.Connect();
    at.Tell(R"("valveState":"closed")");
    at.Command(18, 1);
    // 18 is what was asked for and 19 what the valve does. The hub's "closed" may be older than
    // the write, so 18 keeps the written 1 for now.
    EXPECT_EQ(at.Tell(R"("valveState":"closed")"), "18=1 19=0 20=0 21=0");
    EXPECT_EQ(at.Tell(R"("valveState":"open")"), "18=1 19=1 20=0 21=0");
    // The "open" before this has confirmed the write and ended the hold, so now a "closed" is
    // believed.
    EXPECT_EQ(at.Tell(R"("valveState":"closed")"), "18=0 19=0 20=0 21=0");

    at.Command(18, 1);
    // At 59 seconds the unconfirmed write still holds. One second later 18 falls back to the last
    // reported state, without a new message from the hub.
    at.clock.Advance(59s);
    EXPECT_EQ(at.Values(), "18=1 19=0 20=0 21=0");
    at.clock.Advance(1s);
    EXPECT_EQ(at.Values(), "18=0 19=0 20=0 21=0");

    at.hub.HangUp();
    EXPECT_TRUE(at.Becomes("18=0 19=0 20=0 21=1"));
    EXPECT_EQ(at.Write(18, 1), "-70402");
}

TEST(HubDevices, AreAwaitedAfterARestartOfTheLogin) {
    rig at({"lock"});
    at.Connect();
    at.List(R"("locked":"locked")");
    ASSERT_EQ(at.Accessory().Presence(), hap::Presence::There);
    at.runner.reset();
    EXPECT_EQ(at.Accessory().Presence(), hap::Presence::There) << "as at the program's stop";
    at.Start();
    at.hub.Accept();
    at.hub.Next();
    // What was known before the restart no longer counts once the new run has connected; the
    // device has to be listed again.
    EXPECT_EQ(at.Accessory().Presence(), hap::Presence::Unheard);
    at.List(R"("locked":"locked")");
    EXPECT_EQ(at.Accessory().Presence(), hap::Presence::There);
}

// The cloud's socket opens even if the devices' hub has no power or only another hub answers. A hub
// that is back may tell of a battery first, which says nothing about the door.
TEST(HubDevices, AreThereOnceTheirHubHasListedThemOnThisSocket) {
    for (const auto* kind : {"security-panel", "lock", "switch"}) {
        rig at({kind});
        EXPECT_EQ(at.Accessory().Presence(), hap::Presence::Unheard);
        at.Start();
        // Goes round twice, the second time on a new socket, to show that the first socket's list
        // doesn't vouch for the device there.
        for (const bool isLast : {false, true}) {
            at.hub.Accept();
            at.hub.Next();
            // Neither news of another device, 8, nor a battery report of this one, 7, makes it
            // There. Only the list below does.
            for (const auto* zid : {"8", "7"}) {
                at.hub.Tell(Hub::Update(zid, R"("batteryLevel":90)"));
                EXPECT_EQ(at.Accessory().Presence(), hap::Presence::Unheard) << kind << zid;
            }
            at.List(R"("deviceType":"security-panel")");
            EXPECT_EQ(at.Accessory().Presence(), hap::Presence::There) << kind;
            if (isLast) break;

            at.hub.HangUp();
            EXPECT_TRUE(at.IsAwaited()) << kind;
            at.clock.AwaitTimer(5s);
            at.clock.Advance(5s);
        }
    }
}

// From now on the cloud names this hub, or none.
void nameHub(rig& at, const std::string& uuid) {
    // An empty uuid leaves "assets" empty, so the ticket names no hub.
    const auto hub = R"({"kind":"beams_bridge_v1","uuid":")" + uuid + "\"}";
    at.web.Answer(
        fake::AppAPI + "/api/v1/clap/tickets",
        Reply(R"({"host":"h","ticket":"t","assets":[)" + (uuid.empty() ? "" : hub) + "]}"));
}

TEST(HubDevices, AreAwayMinutesAfterTheirHubHasLostItsPower) {
    // In the first round the ticket names no hub, in the second only another one, which accepts
    // the socket and answers.
    for (const std::string other : {"", "bridge"}) {
        rig at({"lock"});
        at.Connect();
        at.List(R"("locked":"locked")");
        nameHub(at, other);
        at.hub.HangUp();
        ASSERT_TRUE(at.IsAwaited());
        const auto lost = at.clock.Now().Mono;
        at.clock.AwaitTimer(5s);
        at.clock.Advance(5s);
        if (!other.empty()) at.hub.Accept();
        EXPECT_TRUE(kit::Eventually([&] {
            // Goes on in steps of a second, so that timers set on the way can run out in turn and
            // the other hub can answer between them. One big jump would leave it no time to do so.
            at.clock.Advance(1s);
            if (!other.empty()) at.hub.Sync();  // this one answers
            return !at.Accessory().Reachable();
        })) << other;
        // The accessory must stay reachable for more than a minute, so that a short loss of the
        // hub isn't shown in Home.
        EXPECT_GT(at.clock.Now().Mono - lost, 1min) << other;
    }
}

TEST(HubDevices, AreBackWithTheirHubThoughAnotherHasKeptTheSocketOpen) {
    rig at({"lock"});
    nameHub(at, "bridge");
    at.Start();
    at.hub.Accept();
    at.hub.Next();
    // The hub that does answer has no devices, which says nothing about the lock.
    at.hub.Tell(R"({"msg":{"msg":"DeviceInfoDocGetList","src":"bridge","body":[]}})");
    nameHub(at, "hub");
    at.clock.AwaitTimer(60s);
    // After a minute the login asks for the hubs again and finds "hub" among them. No second
    // Accept follows: the new hub is asked for its list over the socket that is already open.
    at.clock.Advance(60s);
    while (at.hub.Next().find(R"("dst":"hub")") == std::string::npos) continue;
    at.hub.Send(rig::ListOf(R"("locked":"locked")"));
    EXPECT_TRUE(at.Becomes("18=1 19=1 33=100 34=2 35=0"));
}

TEST(HubDevices, TheProgramsStopSaysNothingAboutThem) {
    rig at({"contact"});
    at.Connect();
    at.Tell(R"("faulted":true)");
    kit::Events events(at.Accessory());
    at.runner.reset();
    EXPECT_EQ(events.Take(), "");
}

TEST(HubDevices, AJammedLockKeepsItsTarget) {
    rig at({"lock"});
    at.Connect();
    at.Tell(R"("locked":"locked")");
    // The current state goes to 2 for "jammed" and to 3 for an unknown word, while the target in
    // 19 stays at the last clear state, 1.
    EXPECT_EQ(at.Tell(R"("locked":"jammed")"), "18=2 19=1 33=100 34=2 35=0");
    EXPECT_EQ(at.Tell(R"("locked":"?")"), "18=3 19=1 33=100 34=2 35=0");
}

TEST(HubDevices, AThermostatHasASensorAndBoundsOfItsOwn) {
    rig at({"thermostat"});
    at.Connect();
    // The temperature comes from a device of its own, 8, tied to the thermostat by parentZid. Its
    // 20.05 is shown as 20.1.
    at.hub.Tell(
        Hub::Update("8", R"("parentZid":"7","deviceType":"sensor.temperature","celsius":20.05)"));
    EXPECT_EQ(at.Tell(R"("mode":"heat","setPoint":22,"setPointMin":15,"setPointMax":30)"),
              "18=1 19=1 20=20.1 21=22 22=1 23=0");
    // 31 is above the reported setPointMax of 30, so the write is refused without a command to the
    // hub.
    EXPECT_EQ(at.Write(21, 31.0), "-70402");
    EXPECT_EQ(at.log.Last(), "ring Thing: hap: status -70410");
    EXPECT_EQ(at.Tell(R"("mode":"cool","setPoint":18)"), "18=2 19=2 20=20.1 21=18 22=1 23=0");
}

http::Response camera(const std::string& members) {
    return Reply(R"({"stickup_cams":[{"id":7,"description":"Yard",)" + members + "}]}");
}

TEST(CloudDevices, ALightKeepsItsWrittenValueUntilTheWriteFails) {
    const auto dark = camera(R"("led_status":"off")");
    const auto lit = camera(R"("led_status":"on")");
    const auto address = fake::API + "/clients_api/doorbots/7/floodlight_light_on";
    rig at({kind::Light});
    at.Poll(dark);

    // The address has no answer yet, so the web gives 404. The write has already said "ok" by
    // then; the failure shows only in the log and in the value going back.
    EXPECT_EQ(at.Write(18, true), "ok");
    ASSERT_TRUE(at.log.Await("ring camera 7: light: ring: HTTP 404"));
    EXPECT_TRUE(at.Becomes("18=false"));

    at.web.Answer(address, Reply(""));
    EXPECT_EQ(at.WriteThrough(18, true), "PUT " + address);
    // The listing still says "off", but it may lag behind the write, so the written value stays.
    EXPECT_EQ(at.Poll(dark), "18=true");
    EXPECT_EQ(at.Poll(camera(R"("led_status":"off","alerts":{"connection":"offline"})")),
              "unreachable 18=true");
    at.clock.Leap(1h);
    EXPECT_EQ(at.Poll(dark), "18=true") << "it may still be told";
    // The hour's leap alone didn't end the hold. It ends 60 seconds after the poll that found the
    // camera online again.
    at.clock.Advance(60s);
    EXPECT_TRUE(at.Becomes("18=false"));

    at.WriteThrough(18, true);
    // This listing confirms the write and so ends the hold, which is why the "off" after it counts
    // at once.
    EXPECT_EQ(at.Poll(lit), "18=true");
    EXPECT_EQ(at.Poll(dark), "18=false");
}

TEST(CloudDevices, QuickWritesArriveInOrderEvenIfTheFirstIsSlowAndTheBridgeStops) {
    // Cut off after the "o", so that one handler gets both addresses, which end in "on" and "off".
    const auto address = fake::API + "/clients_api/doorbots/7/floodlight_light_o";
    rig at({kind::Light});
    at.Poll(camera(R"("led_status":"off")"));
    at.web.TakeRequests();
    Signal entered;
    Signal release;
    at.web.Handle(address, [&](const Context& context, const http::ClientRequest& request) {
        if (request.Url.ends_with("on")) {
            entered.Set();
            // Keeps the first request open. The wait must not be cut short, so it also checks that
            // the bridge's stop leaves a running write alone.
            EXPECT_TRUE(release.Wait(context));
        }
        return Reply("");
    });
    EXPECT_EQ(at.Write(18, true), "ok");
    ASSERT_TRUE(entered.Wait(at.root));
    EXPECT_EQ(at.Write(18, false), "ok");
    // Only "on" has been sent. The second write was accepted but waits its turn, since the two
    // could otherwise overtake each other.
    EXPECT_EQ(fake::TakeWrites(at.web), "PUT " + address + "n");
    at.bridge.Cancel();
    // The bridge has stopped by now, yet the waiting "off" must still go out, or the light would
    // stay on.
    release.Set();
    EXPECT_TRUE(at.web.AwaitRequests(1));
    EXPECT_EQ(fake::TakeWrites(at.web), "PUT " + address + "ff");
}

TEST(CloudDevices, TheThirdMissedPollTakesTheCloudOffline) {
    const auto down = Reply("", 503);
    const auto loud = [](int rssi, const char* category) {
        return camera(Format(
            R"("siren_status":{{"seconds_remaining":9}},"health":{{"rssi":{},"rssi_category":"{}"}})",
            rssi, category));
    };
    rig at({kind::Siren});
    at.Poll(down);
    EXPECT_EQ(at.Write(18, true), "ok") << "one lost answer is no reason not to try";
    ASSERT_TRUE(at.log.Await("ring camera 7: siren: ring: HTTP 404"));
    at.log.Take();

    at.Poll(loud(-50, "good"));
    // The signal is logged when its category changes: -55 is still "good" and adds no line, -80 is
    // "poor" and does.
    at.Poll(loud(-55, "good"));
    at.Poll(loud(-80, "poor"));
    EXPECT_EQ(at.log.Take(),
              "ring camera Yard (7): signal -50 dBm (good)\n"
              "ring camera Yard (7): signal -80 dBm (poor)\n");
    // The polls that worked in between have reset the count, so this is the first miss again. The
    // second leaves the siren reachable; with the third it is unreachable, and writes are refused
    // at once instead of being tried.
    at.Poll(down);
    EXPECT_EQ(at.Poll(down), "18=true");
    EXPECT_EQ(at.Poll(down), "unreachable 18=true");
    EXPECT_EQ(at.Write(18, true), "-70402");
    // A wait of zero seconds: it must fail straight away, although the listing knew the camera
    // before.
    EXPECT_FALSE(at.home.Listing().AwaitCamera(Scope(at.root, 0s), 7));
    at.Poll(loud(-80, "poor"));
    EXPECT_EQ(at.home.Listing().AwaitCamera(at.root, 7).value().Description, "Yard");
}

TEST(Login, ADeadHubInOneHomeIsNotAFailureOfTheWholeLogin) {
    rig at({"light"});
    at.web.Answer(fake::AppAPI + "/api/v1/clap/tickets?locationID=away", Reply("", 503));
    // The rig only lends its fakes here; its own Login isn't run. Both locks belong to hubs, so
    // this one reports the hubs' connections and not polls.
    Login homes(at.bridge, at.client,
                {{.Kind = "lock", .ID = "7", .Location = "here"},
                 {.Kind = "lock", .ID = "8", .Location = "away"}},
                at.ids, at.log.Print());
    const Worker runner(at.root, "homes", [&](const Context& context) {
        homes.Run(context, [&](const Result<void>& how) {
            const bool isThere = homes.Accessories()[0]->Presence() == hap::Presence::There;
            at.polls.Offer(fake::Said(how) + (isThere ? ", there" : ""));
        });
    });
    const auto report = [&] { return at.polls.Pop(at.root).value(); };
    at.hub.Accept();
    at.hub.Next();
    // No lock is There yet, so the failure of "away" is reported.
    EXPECT_EQ(report(), "ring: HTTP 503 ");
    at.clock.AwaitTimer(5s);
    at.hub.Tell(Hub::Update("7", R"("batteryLevel":90)"));  // says nothing about the lock
    // The hub "here" answers, but has not listed its lock, so the report lacks "there" and the
    // next failure of "away" still counts.
    EXPECT_EQ(report(), "ok");
    at.clock.Advance(5s);
    at.hub.Next();  // it is asked for its list again
    EXPECT_EQ(report(), "ring: HTTP 503 ");
    at.clock.AwaitTimer(10s);
    at.List(R"("locked":"locked")");
    EXPECT_EQ(report(), "ok, there") << "so the next failure in the other home doesn't count";
    at.clock.Advance(10s);
    // The pauses between tries grow from 5 to 10 to 20 seconds. A timer of 20 shows that the third
    // try has failed, and no report of it may be in the queue.
    at.clock.AwaitTimer(20s);
    at.hub.HangUp();
    // With its own hub gone the lock is no longer There, so failures are reported again.
    EXPECT_EQ(report(), "end of input");
}

// Cameras use separate contexts and close one after another, so their waits would add up.
TEST(Login, NoGrantStartsDuringTheStop) {
    rig at({"light"});
    Scope bridge(at.root);
    {
        const Login closing(bridge, at.client, {}, at.ids, at.log.Print());
        bridge.Cancel();
        // The client is bound to the life of `closing`, which has ended, so it asks for no token
        // while that Login still exists.
        EXPECT_EQ(fake::Said(at.client->Session(at.root)), "cancelled");
        EXPECT_EQ(at.tokens.Granted(), 0);
    }
    (void)at.client->Session(at.root);
    // The destructor has released the client, which can now get a session again.
    EXPECT_EQ(at.tokens.Granted(), 1);
}

TEST(CloudDevices, Chime) {
    const auto post = "POST " + fake::API + "/clients_api/chimes/7/";
    rig at({kind::Chime});
    EXPECT_EQ(layout(at.Accessory()), "49: 23 25 | 49: 23 25 | 49: 23 25");
    EXPECT_EQ(at.Write(34, false), "ok");
    at.web.Answer(fake::API, Reply(""));
    // Half a second of "do not disturb" left still counts as on.
    EXPECT_EQ(at.Poll(Reply(R"({"chimes":[{"id":7,"do_not_disturb":{"seconds_left":0.5}}]})")),
              "18=true 34=false 50=false");

    // Switching it off posts no time; switching it on posts 1440.
    EXPECT_EQ(at.WriteThrough(18, false), post + "do_not_disturb");
    EXPECT_EQ(at.WriteThrough(18, true), post + R"(do_not_disturb {"time":1440})");
    EXPECT_EQ(at.WriteThrough(34, true), post + R"(play_sound {"kind":"ding"})");
    EXPECT_EQ(at.WriteThrough(50, true), post + R"(play_sound {"kind":"motion"})");
    EXPECT_EQ(at.Values(), "18=true 34=true 50=true");
    at.clock.Advance(1s);
    // The two sound switches act as buttons and go back by themselves after a second, while 18
    // keeps its state.
    EXPECT_EQ(at.Values(), "18=true 34=false 50=false");
    EXPECT_EQ(at.Poll(Reply(R"({"chimes":[{"id":7,"alerts":{"connection":"offline"}}]})")),
              "unreachable 18=true 34=false 50=false");
}

TEST(CloudDevices, Intercom) {
    // These stay the same throughout: 34, the bell, has no value outside its event, and 49=19 is
    // the listing's battery_life.
    const std::string rest = " 34=null 49=19 50=2 51=1";
    rig at({kind::Intercom});
    EXPECT_EQ(layout(at.Accessory()), "45: 23 1D 1E | 121: 23 73 | 96: 68 8F 79");
    EXPECT_EQ(
        at.Poll(Reply(R"({"other":[{"id":7,"kind":"intercom_handset_audio","battery_life":19}]})")),
        "18=1 19=1" + rest);

    // Three kinds of failure follow: an HTTP error, a result with a code other than zero, and an
    // "error" object in an answer that HTTP calls a success. In each case the write says "ok"
    // first and the lock then shows locked.
    EXPECT_EQ(at.Write(19, 0), "ok");
    ASSERT_TRUE(at.log.Await("ring Thing: unlock: ring: HTTP 404"));
    EXPECT_EQ(at.Values(), "18=1 19=1" + rest);

    at.web.Answer(fake::API, Reply(R"({"result":{"code":1}})"));
    EXPECT_EQ(at.Write(19, 0), "ok");
    ASSERT_TRUE(at.log.Await("ring Thing: unlock: ring: the intercom refused (code 1)"));
    EXPECT_EQ(at.Values(), "18=1 19=1" + rest);

    at.web.Answer(fake::API, Reply(R"({"error":{"code":-32000,"message":"busy"}})"));
    EXPECT_EQ(at.Write(19, 0), "ok");
    ASSERT_TRUE(at.log.Await("ring Thing: unlock: ring: the intercom refused (code -32000)"));
    EXPECT_EQ(at.Values(), "18=1 19=1" + rest);

    // An answer that isn't JSON carries no refusal, so it counts as success.
    at.web.Answer(fake::API, Reply("done"));
    EXPECT_EQ(
        at.WriteThrough(19, 0),
        "PUT " + fake::API +
            R"(/commands/v1/devices/7/device_rpc {"command_name":"device_rpc","request":)"
            R"({"jsonrpc":"2.0","method":"unlock_door","params":{"door_id":0,"user_id":0}}})");
    ASSERT_TRUE(at.log.Await("ring Thing: unlocked from Home"));
    EXPECT_EQ(at.Values(), "18=0 19=0" + rest);
    // The lock shows itself locked again after five seconds, without a poll.
    at.clock.Advance(5s);
    EXPECT_EQ(at.Values(), "18=1 19=1" + rest);

    kit::Events events(at.Accessory());
    EXPECT_FALSE(at.home.PressBell(8));
    // The presses come at 0, 10 and 15 seconds. The second is too soon and gives no event, though
    // PressBell still returns true. The third does, as the pause counts from the last press that
    // rang, not from the silent one.
    for (const auto& [pause, want] : {std::pair{0s, "34=0"}, {10s, ""}, {5s, "34=0"}}) {
        at.clock.Advance(pause);
        EXPECT_TRUE(at.home.PressBell(7));
        EXPECT_EQ(events.Take(), want);
    }
    EXPECT_TRUE(at.Poll(Reply(R"({"other":[{"id":7,"kind":"intercom_handset_audio",)"
                              R"("alerts":{"connection":"offline"}}]})"))
                    .starts_with("unreachable"));
}

TEST(CloudDevices, AnOlderModeDoesNotUndoAWrite) {
    const auto address = fake::AppAPI + "/api/v1/mode/location/7";
    const auto nothing = Reply(R"({"doorbots":[]})");
    rig at({kind::Mode});
    // An answer without a mode leaves the state unknown, 3, and the accessory unheard.
    at.web.Answer(address, Reply("{}"));
    EXPECT_EQ(at.Poll(nothing), "18=3 19=3");
    EXPECT_EQ(at.Accessory().Presence(), hap::Presence::Unheard);
    at.web.Answer(address, Reply(R"({"mode":"home"})"));
    EXPECT_EQ(at.Poll(nothing), "18=0 19=0");

    at.web.Handle(address, [&](const Context&, const http::ClientRequest& request) {
        if (request.Method == "GET") {
            // Writes while the poll's request is being answered, so the "home" returned below is
            // older than the write and must not undo it.
            EXPECT_EQ(at.Write(19, 1), "ok");
            EXPECT_TRUE(at.Becomes("18=1 19=1"));
        }
        return Reply(R"({"mode":"home"})");
    });
    EXPECT_EQ(at.Poll(nothing), "18=1 19=1");
    EXPECT_EQ(fake::TakeWrites(at.web), "POST " + address + R"( {"mode":"away"})");
    at.web.Answer(address, Reply(R"({"mode":"home"})"));
    EXPECT_EQ(at.Poll(nothing), "18=1 19=1") << "Ring's answers may lag behind";
    // Now the cloud confirms "away", which becomes the state that a failed write returns to.
    at.web.Answer(address, Reply(R"({"mode":"away"})"));
    EXPECT_EQ(at.Poll(nothing), "18=1 19=1");

    at.web.Answer(address, Reply("", 500));
    EXPECT_EQ(at.Write(19, 3), "ok");
    ASSERT_TRUE(at.log.Await("ring Thing: ring: HTTP 500"));
    // The refused write of 3 is taken back, and the confirmed 1 shows again.
    EXPECT_TRUE(at.Becomes("18=1 19=1"));
    at.Poll(nothing);
    const auto told = at.log.Text();
    // A second poll that fails in the same way must add nothing to the log.
    at.Poll(nothing);
    EXPECT_EQ(at.log.Text(), told) << "once is enough";
}

}  // namespace
}  // namespace tarnwel::ring
