/*
 * Runs one System against scripted cloud answers and a clock that moves when a test advances it. A
 * test builds the system, sets what the cloud says with baseIs and sensorIs, then polls, sends an
 * event or writes, and compares the accessories' values as text such as "18=3 19=3 20=0", where
 * the numbers before the equals signs are characteristic ids. Writes go out in the background, so
 * tests wait for the request or the log line before they look at the result. Tests of wake-ups run
 * the polling loop in a worker, the others call Poll themselves.
 */
#include "internal/drivers/simplisafe/system.h"

#include "base/wait.h"
#include "base/worker.h"
#include "internal/drivers/simplisafe/cloud_test.h"
#include "tests/kit/accessory/accessory.h"
#include "tests/kit/eventually.h"

namespace tarnwel::simplisafe {
namespace {

constexpr uint64_t target = 19;  // the target state's id, in the alarm and in a lock
// A full poll asks for the base first and the sensors second. Tests compare the whole text, so the
// order counts.
const std::string pollRequests =
    "GET subscriptions/5/\nGET ss3/subscriptions/5/sensors?forceUpdate=false\n";

// An alarm with one sensor, "s".
struct Alarm : CloudTest {
    // Sets both answers to a disarmed alarm and an empty status, so a test has to set its own
    // answers after this call. It can be called again in a loop: emplace destroys the previous
    // system first.
    void build(SensorType type, Control control = Control::Full) {
        const SavedSystem saved{.SID = 5, .Serial = "B1", .Sensors = {{"s", type}}};
        system.emplace(root, client, saved, control, log.Print());
        accessories = system->Build(ids).value();
        baseIs(R"("alarmState":"OFF")");
        sensorIs(R"("status":{})");
    }
    // `members` goes inside the innermost object, so it is a list of JSON members without braces.
    // The answer serves later polls too, until it is replaced.
    void baseIs(const std::string& members) const {
        web->Answer(apiUrl + "subscriptions/5/",
                    kit::Reply(R"({"subscription":{"location":{"system":{)" + members + "}}}}"));
    }
    // The list starts with a sensor that the system doesn't have, so "s" must be found by its
    // serial number and not by its place. `members` may close the status and go on with "flags".
    void sensorIs(const std::string& members) const {
        web->Answer(sensorsUrl, kit::Reply(R"({"sensors":[{"serial":"other"},{"serial":"s",)" +
                                           members + "}]}"));
    }
    void poll() { system->Poll(root, report); }
    std::string alarm() const { return kit::ValuesText(*accessories[0]); }
    std::string sensor() const { return kit::ValuesText(*accessories[1]); }
    // The same id works for both accessories: 19 is the target state in the alarm (0) and in a
    // lock (1). Returns "ok" or the HomeKit status code.
    std::string write(size_t accessory, int value) const {
        return kit::WriteCharacteristic(*accessories[accessory], target, value);
    }

    const std::string sensorsUrl = apiUrl + "ss3/subscriptions/5/sensors";
    kit::Log reports;
    const driver::Report report = [this](const Result<void>& outcome) {
        reports.Print()(kit::Show(outcome));
    };
    kit::MemoryIDs ids;
    // Uses the client and clock of CloudTest, which as members of the base class outlive it.
    // Resetting it makes the destructor wait for writes in progress, which some tests rely on.
    std::optional<System> system;
    std::vector<hap::AccessoryPtr> accessories;
};

// In the next two tests, each row starts from the state of the previous one.
TEST_F(Alarm, States) {
    build(SensorType::Entry);
    kit::Events events(*accessories[0]);
    // A row expects just the values that changed. During the countdown the target is already away
    // (19=1) while the current state stays disarmed, and the first poll also clears 20. An alarm
    // shows as 18=4 whether the cloud says ALARM, ALARM_COUNT or isAlarming, so the rows after the
    // first of them expect nothing new.
    const std::pair<const char*, const char*> steps[] = {
        {R"("alarmState":"AWAY_COUNT")", "19=1 20=0"},
        {R"("alarmState":"AWAY")", "18=1"},
        {R"("alarmState":"ALARM")", "18=4"},
        {R"("alarmState":"AWAY","isAlarming":true)", ""},
        {R"("alarmState":"ALARM_COUNT")", ""},
        {R"("alarmState":"OFF")", "18=3 19=3"},
        {R"("alarmState":"HOME_COUNT","isOffline":true)", "19=0 20=1"},
        {R"("alarmState":"HOME")", "18=0 20=0"},
    };
    for (const auto& [base, want] : steps) {
        baseIs(base);
        poll();
        EXPECT_EQ(events.Take(), want) << base;
    }
}

TEST_F(Alarm, Events) {
    build(SensorType::Lock);
    poll();
    // Left of the bar is the alarm, right of it the lock, which starts as unknown (18=3) because
    // its status is empty. The event for system 6 changes nothing, but one with 0 is accepted.
    // 1409 leaves a lock as it was.
    const std::pair<Event, const char*> steps[] = {
        {{9407, 5}, "18=3 19=1 20=0 | 18=3 19=0"},
        {{3401, 0}, "18=1 19=1 20=0 | 18=3 19=0"},
        {{1400, 6}, "18=1 19=1 20=0 | 18=3 19=0"},
        {{1134, 5, "s"}, "18=4 19=1 20=0 | 18=3 19=0"},
        {{1406, 5}, "18=3 19=3 20=0 | 18=3 19=0"},
        {{9441, 5}, "18=3 19=0 20=0 | 18=3 19=0"},
        {{3491, 5}, "18=0 19=0 20=0 | 18=3 19=0"},
        {{9701, 5, "s"}, "18=0 19=0 20=0 | 18=1 19=1"},
        {{9703, 5, "s"}, "18=0 19=0 20=0 | 18=2 19=1"},
        {{1409, 5, "s"}, "18=0 19=0 20=0 | 18=2 19=1"},
        {{9700, 5, "s"}, "18=0 19=0 20=0 | 18=0 19=0"},
        {{1350, 5}, "unreachable 18=0 19=0 20=1 | 18=0 19=0"},
    };
    for (const auto& [event, want] : steps) {
        system->OnEvent(event);
        EXPECT_EQ(alarm() + " | " + sensor(), want) << event.CID;
    }
    // The last event made the alarm unreachable, so a write is refused.
    EXPECT_EQ(write(0, 1), "-70402");
}

TEST_F(Alarm, Readings) {
    using enum SensorType;
    // The expected text is the state after the last poll of a row. A value that is missing or null
    // leaves the earlier reading: 68 °F is 20 °C, from (68 - 32) * 5 / 9, and stays after a null.
    // A lock differs: null makes its current state unknown (18=3) and leaves the target at 1.
    const struct {
        SensorType type;
        std::vector<const char*> polls;
        const char* want;
    } cases[] = {
        {Entry, {R"({"triggered":true},"flags":{"lowBattery":true})"}, "18=1 19=0 20=1"},
        {GlassBreak, {R"({"triggered":true,"malfunction":true})"}, "18=true 19=1 20=0"},
        {Water, {R"({"triggered":true},"flags":{"offline":true})"}, "unreachable 18=1 19=1 20=0"},
        {Water, {R"({"triggered":true})", "{}"}, "18=1 19=0 20=0"},
        {CO, {R"({"coTriggered":true})"}, "18=1 19=0 20=0"},
        {Smoke, {R"({"smokeTriggered":true})", R"({"lockState":0})"}, "18=1 19=0 20=0"},
        {SmokeAndCO,
         {R"({"triggered":true,"coTriggered":true,"malfunction":true})"},
         "18=0 19=1 20=0 34=1 35=1 36=0"},
        {Temperature, {R"({"temperature":68})", R"({"temperature":null})"}, "18=20 19=0 20=0"},
        {Temperature, {R"({"temperature":32.9})"}, "18=0.5 19=0 20=0"},
        {Lock, {R"({"lockState":1})", R"({"lockState":2})"}, "18=0 19=0"},
        {Lock, {R"({"lockState":1})", R"({"lockState":0,"lockJamState":1})"}, "18=2 19=1"},
        {Lock, {R"({"lockState":1})", R"({"lockState":null})"}, "18=3 19=1"},
    };
    for (const auto& c : cases) {
        build(c.type);
        // The copy into a std::string is needed, because two C strings can't be joined with a
        // plus.
        for (const std::string status : c.polls) {
            sensorIs(R"("status":)" + status);
            poll();
        }
        EXPECT_EQ(sensor(), c.want) << c.polls.back();
    }
}

TEST_F(Alarm, MotionLastsTenSecondsAfterTheLastEvent) {
    build(SensorType::NewerMotion);
    accessories[1]->Service(hap::service::MotionSensor)->Chars[1]->Restore(true);  // the last run's
    poll();
    EXPECT_EQ(sensor(), "18=true 19=0 20=0");
    clock.Advance(10s);
    EXPECT_EQ(sensor(), "18=false 19=0 20=0");
    web->TakeRequests();
    // The second event, at 6 s, starts the ten seconds anew. At 15 s just 9 of them have passed
    // and motion still shows; at 16 s it ends.
    system->OnEvent({1409, 5, "s"});
    clock.Advance(6s);
    system->OnEvent({1409, 5, "s"});
    clock.Advance(9s);
    poll();
    // With no other sensor than this type, a poll leaves out the request for the sensors.
    EXPECT_EQ(asked(), "GET subscriptions/5/\n");
    EXPECT_EQ(sensor(), "18=true 19=0 20=0");
    clock.Advance(1s);
    EXPECT_EQ(sensor(), "18=false 19=0 20=0");
}

TEST_F(Alarm, TheThirdFailureIsAFaultUntilAPollSucceeds) {
    for (const auto type : {SensorType::GlassBreak, SensorType::Motion}) {
        build(type);
        poll();
        web->Answer(apiUrl + "subscriptions/5/", kit::Reply("", 502));
        std::string story;
        // Adds one character for each failed poll: "-" while the sensor shows no fault, "!" once
        // it does. Two failures are tolerated.
        for (int i = 0; i < 4; i++) {
            poll();
            story += sensor().ends_with("19=1 20=0") ? "!" : "-";
        }
        EXPECT_EQ(story, "--!!");
        EXPECT_EQ(alarm() + " " + write(0, 1), "unreachable 18=3 19=3 20=1 -70402");

        baseIs(R"("alarmState":"OFF")");
        poll();
        EXPECT_EQ(alarm() + " | " + sensor(), "18=3 19=3 20=0 | 18=false 19=0 20=0");
    }
}

TEST_F(Alarm, ARateLimitStopsAllRequestsForFiveMinutes) {
    build(SensorType::Entry);
    EXPECT_EQ(write(0, 1), "-70402") << "no poll has succeeded yet";
    // The base is answered and the sensors are refused, so the alarm must still take its new state
    // from this poll.
    baseIs(R"("alarmState":"AWAY")");
    web->Answer(sensorsUrl, kit::Reply("", 403));
    poll();
    EXPECT_EQ(alarm(), "18=1 19=1 20=0");
    EXPECT_FALSE(client.Outage.Lasts()) << "a refusal is an answer";

    // At 299 s neither the poll nor the write sends a request, and the skipped poll reports
    // nothing. At 300 s polls go out again.
    clock.Advance(299s);
    poll();
    EXPECT_EQ(write(0, 3), "-70402");
    EXPECT_EQ(asked(), pollRequests);
    EXPECT_EQ(reports.Text(), "simplisafe: sensors: HTTP 403\n");
    clock.Advance(1s);
    poll();
    EXPECT_EQ(asked(), pollRequests);
}

TEST_F(Alarm, WritesAllowedInEachMode) {
    const struct {
        Control control;
        size_t accessory;
        int value;
        const char* want;
    } cases[] = {
        {Control::Full, 0, 3, "ok POST ss3/subscriptions/5/state/off\n"},
        {Control::Full, 0, 2, "-70410 "},
        {Control::Full, 1, 0, "ok POST doorlock/5/s/state {\"state\":\"unlock\"}\n"},
        {Control::ArmOnly, 0, 0, "ok POST ss3/subscriptions/5/state/home\n"},
        {Control::ArmOnly, 0, 1, "ok POST ss3/subscriptions/5/state/away\n"},
        {Control::ArmOnly, 0, 3, "-70404 "},
        {Control::ArmOnly, 1, 1, "ok POST doorlock/5/s/state {\"state\":\"lock\"}\n"},
        {Control::ArmOnly, 1, 0, "-70404 "},
        {Control::ReadOnly, 0, 1, "-70404 "},
        {Control::ReadOnly, 1, 1, "-70404 "},
    };
    for (const auto& c : cases) {
        build(SensorType::Lock, c.control);
        poll();
        web->TakeRequests();
        const auto status = write(c.accessory, c.value);
        // "ok" comes before the request is sent, so wait for it. After a refusal there is nothing
        // to wait for, and the reset below makes sure that no request is still on its way.
        if (status == "ok") ASSERT_TRUE(web->AwaitRequests(1));
        system.reset();
        EXPECT_EQ(status + " " + asked(), c.want);
    }
}

TEST_F(Alarm, TheLastWriteCountsAndNoOldStateShowsMeanwhile) {
    build(SensorType::Lock);
    poll();
    kit::Events events(*accessories[0]);
    Signal arrived, answer;
    // Holds back the answer to the first write, so that the poll and the second write happen while
    // it is in progress.
    web->Handle(apiUrl + "ss3/subscriptions/5/state/away",
                [&](const Context& sending, const auto&) {
                    arrived.Set();
                    EXPECT_TRUE(answer.Wait(sending));
                    return kit::Reply("");
                });
    web->Answer(apiUrl + "ss3/subscriptions/5/state/home", kit::Reply(""));
    web->TakeRequests();

    EXPECT_EQ(write(0, 1), "ok");
    ASSERT_TRUE(arrived.Wait(root));
    poll();
    EXPECT_EQ(write(0, 0), "ok");
    answer.Set();
    // Four requests: away, the two of the poll, and home.
    ASSERT_TRUE(web->AwaitRequests(4));
    for (const auto* state : {"OFF", "AWAY_COUNT", "HOME"}) {  // the cloud catches up slowly
        baseIs(Format(R"("alarmState":"{}")", state));
        poll();
    }
    // The target doesn't go back to 3 or 1, although the polls still say OFF and AWAY_COUNT.
    EXPECT_EQ(events.Take(), "19=1 19=0 18=0");
    const auto sent = asked();
    EXPECT_LT(sent.find("state/away"), sent.find("state/home")) << sent;
}

TEST_F(Alarm, AnArmingThatTheCloudRefuses) {
    const struct {
        http::Response answer;
        const char* why;
    } cases[] = {
        {kit::Reply(R"({"type":"NoRemoteManagement"})", 403),
         "the SimpliSafe plan doesn't include remote control"},
        {kit::Reply(R"({"success":false})"), "the cloud didn't carry it out"},
    };
    build(SensorType::Entry);
    poll();
    for (const auto& c : cases) {
        web->Answer(apiUrl + "ss3/subscriptions/5/state/away", c.answer);
        EXPECT_EQ(write(0, 1), "ok");
        ASSERT_TRUE(
            log.Await(Format("simplisafe B1: setting away: simplisafe: set state: {}", c.why)));
        EXPECT_TRUE(kit::Eventually([&] { return alarm() == "18=3 19=3 20=0"; }));
        // This 403 names the plan as its reason, so unlike a bare 403 it doesn't stop further
        // requests.
        EXPECT_FALSE(system->Limited());
    }
}

TEST_F(Alarm, ABoltIsLockedOnceTheCloudCanBeReached) {
    build(SensorType::Lock);
    poll();
    web->Answer(apiUrl + "doorlock/", Error("no route", http::ErrNotSent));
    web->TakeRequests();
    EXPECT_EQ(write(1, 1), "ok");
    for (int tries = 1; tries <= 5; tries++) {
        ASSERT_TRUE(web->AwaitRequests(tries));
        // The retry's timer must be set before the clock moves, or the advance would come too
        // early for it. The first request and five retries, 2 s apart, make six.
        clock.AwaitTimer(2s);
        if (tries == 5) web->Answer(apiUrl + "doorlock/", kit::Reply(""));
        clock.Advance(2s);
    }
    ASSERT_TRUE(web->AwaitRequests(6));
    system.reset();
    EXPECT_EQ(web->Requests().size(), 6U);
    EXPECT_FALSE(log.Has("no route"));
}

TEST_F(Alarm, AChangeWithoutAnEventShowsWhenTheAnswersAreNewEnough) {
    build(SensorType::Motion);
    const Worker loop(root, "poll", [&](const Context& life) { system->Run(life, report); });
    ASSERT_TRUE(reports.Await("ok"));
    // The poll a second after the event still says OFF, but its answer is too fresh to overrule
    // the event. The one at 13 s (1 + 11 + 1) is believed.
    system->OnEvent({3441, 5});
    clock.AwaitTimer(1s);
    clock.Advance(1s);
    ASSERT_TRUE(reports.Await("ok", 2));
    EXPECT_EQ(alarm(), "18=0 19=0 20=0");
    clock.Advance(11s);
    clock.AwaitTimer(1s);
    clock.Advance(1s);
    ASSERT_TRUE(reports.Await("ok", 3));
    EXPECT_EQ(alarm(), "18=3 19=3 20=0");
}

TEST_F(Alarm, AFailedWriteIsUndoneAndPollsFollow) {
    build(SensorType::Entry);
    const Worker loop(root, "poll", [&](const Context& life) { system->Run(life, report); });
    ASSERT_TRUE(reports.Await("ok"));

    EXPECT_EQ(write(0, 1), "ok");
    ASSERT_TRUE(log.Await("simplisafe B1: setting away: simplisafe: set state: HTTP 404"));
    EXPECT_TRUE(kit::Eventually([&] { return alarm() == "18=3 19=3 20=0"; }));

    // Three polls, each a second after its wake-up: at once, after 3 s and after 15 s.
    size_t polls = 1;
    // Adding up the steps, the wake-ups are at 0, 3 and 15 s and the polls at 1, 4 and 16 s.
    for (const auto untilWakeUp : {0s, 2s, 11s}) {
        clock.Advance(untilWakeUp);
        clock.AwaitTimer(1s);
        clock.Advance(1s);
        ASSERT_TRUE(reports.Await("ok", ++polls));
    }
}

}  // namespace
}  // namespace tarnwel::simplisafe
