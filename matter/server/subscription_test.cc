/*
 * Plays the controller's side against a server on a simulated clock, and checks when reports come,
 * what they hold and when a subscription leaves the lists. `establish` brings a subscription to
 * its confirmed state, `after` and `afterExactly` move the clock until the device calls, and the
 * test then confirms or fails that exchange. What a peer hears is text: a leading 5 marks a
 * report, 4 the answer that establishes the subscription, 1 a status. A Resume that reports waits
 * for its subscriber, so one of the two sides runs on a thread of its own.
 */
#include "matter/server/trial_test.h"
#include "platform/json/record.h"
#include "tests/kit/threads.h"

namespace tarnwel::server {
namespace {

class SubscriptionTest : public ServerTest {
protected:
    // Subscribes, and confirms the first report until the subscription is established.
    void establish(Peer& by, const matter::Asked& what, uint16_t min, uint16_t max,
                   bool keep = false) {
        const auto on =
            by.Say(Opcode::SubscribeRequest, matter::SubscribeRequest(what, min, max, keep));
        std::string heard = by.Hear(on);
        // The first report may take several messages, and each has to be confirmed before the next
        // one comes.
        while (heard.starts_with("5 ")) {
            Peer::Confirm(on);
            heard = by.Hear(on);
        }
        ASSERT_TRUE(heard.starts_with("4 ")) << heard;
        EXPECT_TRUE(log.Await("established"));
        log.Take();
    }

    // Moves the clock until the device calls. That must take at least this many seconds.
    Peer::Exchange after(Peer& by, int seconds) {
        // `gone` counts the seconds that the clock was moved, while the 1ms is how long each round
        // waits for a call. After 10000 rounds the caller gets null, which its ASSERT_TRUE
        // reports.
        for (int gone = 0; gone < 10000; gone++) {
            if (auto on = by.Called(1ms)) {
                EXPECT_GE(gone, seconds);
                return on;
            }
            clock.Advance(1s);
        }
        return nullptr;
    }

    // Gives the report that comes after exactly this time. The device is waiting for it, or is
    // about to.
    Peer::Exchange afterExactly(Peer& by, Duration time) {
        // The timer has to be set before the clock moves. Otherwise the device would count from
        // the later time, and the report would come too late for this check.
        clock.AwaitTimer(time);
        // For 10s this moves the clock by 9.999s, where no call may come, and then by the last
        // millisecond, where it must.
        clock.Advance(time - 1ms);
        EXPECT_FALSE(by.Called(20ms)) << "too early";
        clock.Advance(1ms);
        return by.Called();
    }

    const matter::Asked light1{.Attributes = {Attribute(1, 6, 0)}};
};

// The three changes share one path, which `dirty` holds once, so a single report follows after 2
// seconds with the last value. Without more news the next one comes after 60 seconds.
TEST_F(SubscriptionTest, CombinesChangesAndReportsRegularly) {
    establish(*admin, light1, 2, 60);
    light->Set(true);
    light->Set(false);
    light->Set(true);
    auto on = after(*admin, 2);
    ASSERT_TRUE(on);
    EXPECT_NE(admin->Hear(on).find("2: true"), std::string::npos);
    Peer::Confirm(on);
    on = after(*admin, 60);
    ASSERT_TRUE(on);
    const auto idle = admin->Hear(on);
    // A report without news has no list of attributes.
    EXPECT_EQ(idle.find("1: ["), std::string::npos) << idle;
    // A failure status is an answer and not silence, so the subscription is forgotten instead of
    // waiting to be called back.
    Peer::Confirm(on, Status::Failure);
    until([&] { return list().empty(); });
    EXPECT_EQ(server->Subscriptions(), 0U);
}

TEST_F(SubscriptionTest, IntervalsCountFromTheEndOfTheLastReport) {
    establish(*admin, light1, 2, 10);
    auto on = afterExactly(*admin, 10s);
    ASSERT_TRUE(on);
    admin->Hear(on);
    // The report is sent at 10s and confirmed at 17s, and the next is due at 27s. Counted from the
    // sending, it would be due at 20s, and the timer would show 3s instead of 10s.
    clock.Advance(7s);  // a slow subscriber
    Peer::Confirm(on);
    clock.AwaitTimer(10s);
    // The change comes right after the last report ended, so the whole minimum of 2 seconds is
    // still to pass.
    light->Set(true);
    on = afterExactly(*admin, 2s);
    ASSERT_TRUE(on);
    EXPECT_NE(admin->Hear(on).find("2: true"), std::string::npos);
}

// Otherwise it would report without pause.
TEST_F(SubscriptionTest, LeavesASecondBetweenReportsWithoutNews) {
    // Both intervals are asked for as 0. The server raises the longer one to 1, which the saved
    // list shows as well.
    establish(*admin, light1, 0, 0);
    ASSERT_FALSE(admin->Called(20ms));
    EXPECT_EQ(list().at(0).MaxInterval, 1);
    EXPECT_TRUE(afterExactly(*admin, 1s));
}

TEST_F(SubscriptionTest, ChangesDuringAReportAreReportedAgain) {
    int changes = 2;  // in the first report, and in the next
    oddCluster->onRead = [&] {
        // The first read, while priming, marks the path again, and so does the read for the first
        // report after it. The second report reads without a change, so two calls are expected and
        // then none.
        if (changes-- > 0) oddCluster->notifier.Changed({odd::Text});
    };
    establish(*admin, {.Attributes = {Attribute(1, oddID, odd::Text)}}, 0, 600);
    for (int i = 0; i < 2; i++) {
        const auto on = admin->Called();
        ASSERT_TRUE(on);
        EXPECT_NE(admin->Hear(on).find("xxxxx"), std::string::npos);
        Peer::Confirm(on);
    }
    EXPECT_FALSE(admin->Called(20ms));
    // `onRead` refers to the local `changes`, so the server is closed before the test returns.
    server->Close();
}

TEST_F(SubscriptionTest, WithoutRightsNothingIsReported) {
    establish(*admin, light1, 0, 600);
    // The change is still marked, because Mark looks at the paths and not at the rights. So the
    // device calls at once, but its report has no list of attributes.
    access->held = dm::Privilege::None;
    light->Set(true);
    const auto on = admin->Called();
    ASSERT_TRUE(on);
    EXPECT_EQ(admin->Hear(on).find("1: ["), std::string::npos);
}

TEST_F(SubscriptionTest, OnlyUrgentEventsAreReportedEarlyAndEachOnce) {
    // The first path asks for the events of cluster 0x3B, which is 59, as urgent. The second
    // covers all of endpoint 1 without urgency, so the button's events match both.
    establish(*admin, {.Events = {matter::Event(1, 0x3B, {}, true), matter::Event(1)}}, 0, 600);
    oddCluster->notifier.Emit(0, dm::Priority::Info);
    // The event matches the second path alone, and so has to wait for a report that goes out for
    // another reason.
    EXPECT_FALSE(admin->Called(20ms));
    // The first press brings the waiting event along. After the second press it must be missing,
    // since it was confirmed before.
    for (const bool withTheOneThatWaited : {true, false}) {
        button->Press();
        std::string told;
        while (told.find("[1, 59, 3]") == std::string::npos) {  // up to the release
            const auto on = admin->Called();
            ASSERT_TRUE(on);
            told += admin->Hear(on);
            Peer::Confirm(on);
        }
        EXPECT_EQ(told.find("[1, 4294048769, 0]") != std::string::npos, withTheOneThatWaited);
        // The first place where it is found must also be the last: two matching paths don't report
        // an event twice.
        EXPECT_EQ(told.find("[1, 59, 1]"), told.rfind("[1, 59, 1]")) << told;
    }
}

TEST_F(SubscriptionTest, ItCanBeReplacedWhileItIsPrimed) {
    const auto first =
        admin->Say(Opcode::SubscribeRequest, matter::SubscribeRequest(light1, 0, 500));
    // The first report is heard but not confirmed, so the server is still priming when the second
    // request arrives.
    admin->Hear(first);
    const auto second =
        admin->Say(Opcode::SubscribeRequest, matter::SubscribeRequest(light1, 0, 600));
    EXPECT_EQ(admin->Hear(first), "nothing");
    // Neither is listed: the first was replaced before it was kept, and the second isn't confirmed
    // yet.
    EXPECT_TRUE(list().empty());
    admin->Hear(second);
    Peer::Confirm(second);
    until([&] { return list().size() == 1; });
    EXPECT_EQ(list().at(0).MaxInterval, 600);
    EXPECT_EQ(server->Subscriptions(), 1U);
}

TEST_F(SubscriptionTest, ItEndsWithItsSession) {
    establish(*admin, light1, 0, 600);
    EXPECT_TRUE(admin->Session->Held());
    admin->Session->Close();
    until([&] { return server->Subscriptions() == 0; });
    // The hold on the session belongs to the subscription, so it goes when the subscription is
    // destroyed, which may be a moment after it has left the table.
    until([&] { return !admin->Session->Held(); });
}

TEST_F(SubscriptionTest, PlacesAndReplacement) {
    // With `keep` set, a new subscription leaves the earlier ones of the same controller alone, so
    // all 64 places go to one.
    for (int i = 0; i < 64; i++) establish(*admin, light1, 0, 600, true);
    const Bytes more = matter::SubscribeRequest(light1, 0, 600, true);
    // The table is full and the peer that asks has all the places, so nobody gives way for it.
    EXPECT_EQ(admin->Ask(Opcode::SubscribeRequest, more), "1 {0: 137, 255: 12}");
    const auto other = peer(77, true, 2);
    for (int i = 0; i < 3; i++) establish(*other, light1, 0, 600, true);
    // The other fabric had none, so it may go beyond the 64 until it has three.
    EXPECT_EQ(server->Subscriptions(), 67U) << "each home gets a few";

    // Another controller of the first home replaces a subscription of the one that has so many.
    // That one learns of it by the end of its session, and subscribes again.
    const auto hub = peer(88);
    establish(*hub, light1, 0, 600, true);
    EXPECT_TRUE(admin->Session->Lifetime().Ended());
    // The closed session takes its other 63 subscriptions along. The three of the other fabric and
    // the new one are left.
    until([&] { return list().size() == 4; });

    const auto back = peer(77);
    for (int i = 0; i < 5; i++) establish(*back, light1, 0, 600, true);
    const auto again = peer(77);  // the same controller on a new session
    establish(*again, light1, 0, 600);
    // These are the three of the other fabric, the hub's and the new one. The five on the session
    // before were replaced, since this request came without `keep` from the same node.
    EXPECT_EQ(server->Subscriptions(), 5U);
    EXPECT_EQ(again->Ask(Opcode::SubscribeRequest, matter::SubscribeRequest({}, 0, 1)),
              "1 {0: 128, 255: 12}");
    // The minimum is above the maximum. The request is refused before anything is replaced, so a
    // bad one doesn't cost a controller its subscription.
    EXPECT_EQ(again->Ask(Opcode::SubscribeRequest, matter::SubscribeRequest(light1, 2, 1)),
              "1 {0: 128, 255: 12}");
}

// Otherwise any bulb of the home could take all places.
TEST_F(SubscriptionTest, NeedsSomethingReadable) {
    const struct {
        Peer& by;
        matter::Asked what;
        const char* answer;
    } cases[] = {
        {*stranger, light1, "1 {0: 128, 255: 12}"},
        {*stranger,
         {.Attributes = {Attribute({})}, .Events = {matter::Event({})}},
         "1 {0: 128, 255: 12}"},
        {*admin, {.Attributes = {Attribute(1, oddID, odd::Hidden)}}, "1 {0: 128, 255: 12}"},
        {*admin, {.Attributes = {Attribute(9, 6, 0), Attribute(1, 6, 0)}}, "5 "},
        {*admin, {.Events = {matter::Event({}, oddID)}}, "5 "},
    };
    for (const auto& c : cases) {
        const auto answer =
            c.by.Ask(Opcode::SubscribeRequest, matter::SubscribeRequest(c.what, 0, 600, true));
        EXPECT_TRUE(answer.starts_with(c.answer)) << answer;
    }
}

TEST_F(SubscriptionTest, FreesItsPlaceIfNoThreadStarts) {
    const auto request = matter::SubscribeRequest(light1, 0, 600);
    const auto on =
        kit::WithoutThreads([&] { return admin->Say(Opcode::SubscribeRequest, request); });
    // The server drops the exchange without an answer, and takes the subscription out of the table
    // again.
    EXPECT_EQ(admin->Hear(on), "nothing");
    EXPECT_EQ(server->Subscriptions(), 0U);
    establish(*admin, light1, 0, 600);
}

// After a power cut, the subscriber would wait in vain for reports.
TEST_F(SubscriptionTest, ItIsOnTheDiskBeforeItIsConfirmed) {
    size_t onDisk = 0;
    // Notes at each flush how many subscriptions the list has, so the count can be compared with
    // what the peer has heard by then.
    onFlush = [&] { onDisk = list().size(); };
    const auto on = admin->Say(Opcode::SubscribeRequest, matter::SubscribeRequest(light1, 0, 600));
    admin->Hear(on);
    // The report is out but not confirmed, so nothing is kept yet. The confirmation leads to the
    // save, the flush and then the answer, in this order.
    EXPECT_EQ(onDisk, 0U);
    Peer::Confirm(on);
    EXPECT_TRUE(admin->Hear(on).starts_with("4 "));
    EXPECT_EQ(onDisk, 1U);
}

TEST_F(SubscriptionTest, SurvivesARestart) {
    establish(*commissioner, light1, 0, 600);
    // Such a session doesn't lead to a node that could be found again after a restart.
    EXPECT_TRUE(list().empty()) << "not over PASE";
    establish(*admin, light1, 1, 600);
    until([&] { return list().size() == 1; });
    const auto text = json::Encode(list());
    start(*json::Decode<std::vector<Saved>>(text));
    // The list must come through the closing unchanged, although the table is emptied then.
    EXPECT_EQ(json::Encode(list()), text) << "closing changed nothing";

    const auto saved = server->Pending().at(0);
    // Subscriber 0x4d is node 77, whose subscription can't be resumed over the session of another
    // node.
    EXPECT_NE(kit::Show(server->Resume(stranger->Session, saved)).find("isn't to subscriber 0x4d"),
              std::string::npos);
    const auto back = peer(77);
    Thread resume("resume",
                  [&] { EXPECT_EQ(kit::Show(server->Resume(back->Session, saved)), "ok"); });
    auto on = back->Called();
    ASSERT_TRUE(on);
    EXPECT_NE(back->Hear(on).find(Format("0: {}", saved.ID)), std::string::npos);
    Peer::Confirm(on);
    resume.Join();
    // It moved from the waiting list to the table, so the same saved entry can't be resumed twice.
    EXPECT_EQ(kit::Show(server->Resume(back->Session, saved)),
              "server: subscription not waiting to be resumed");
    light->Set(true);
    on = after(*back, 1);
    ASSERT_TRUE(on);
    EXPECT_NE(back->Hear(on).find("2: true"), std::string::npos);
}

TEST_F(SubscriptionTest, WaysForAWaitingOneToLeaveTheList) {
    const auto of = [](uint32_t id, uint64_t node) {
        return Saved{.ID = id,
                     .FabricIndex = 1,
                     .NodeID = node,
                     .MaxInterval = 60,
                     .Attributes = {Attribute(1, 6, 0)}};
    };
    const auto listed = [&] {
        std::string ids;
        // The subscription established below has a random ID. The filter leaves it out and shows
        // the four given ones.
        for (const auto& one : list()) ids += one.ID <= 4 ? Format("{} ", one.ID) : "";
        return ids;
    };
    const auto hub = peer(88);
    start({of(4, 79), of(3, 77), of(2, 78), of(1, 88)});

    establish(*admin, light1, 0, 600);  // its subscriber has connected by itself
    // Node 77 subscribed without `keep`, which also drops its waiting entry 3. The rest comes in
    // the order of the IDs.
    EXPECT_EQ(listed(), "1 2 4 ");

    // This status is an answer, so the entry is dropped. After silence it would stay.
    Thread refusing("refusing", [&] { Peer::Confirm(hub->Called(), Status::InvalidSubscription); });
    EXPECT_EQ(kit::Show(server->Resume(hub->Session, of(1, 88))),
              "server: resuming subscription 0x1: server: peer answered with a failure status");
    EXPECT_EQ(listed(), "2 4 ");

    EXPECT_EQ(kit::Show(server->Resume(stranger->Session, of(2, 78))),
              "server: no more rights for subscription 0x2");
    EXPECT_EQ(listed(), "4 ");
}

TEST_F(SubscriptionTest, AllAreResumedAfterARestart) {
    std::vector<Saved> saved;
    for (uint32_t id = 1; id <= 67; id++) {
        saved.push_back({.ID = id,
                         .FabricIndex = 1,
                         .NodeID = 77,
                         .MaxInterval = 60,
                         .Attributes = {Attribute(1, 6, 0)}});
    }
    start(saved);
    for (const auto& one : saved) {
        const Thread answering("answering", [&] { Peer::Confirm(admin->Called()); });
        EXPECT_EQ(kit::Show(server->Resume(admin->Session, one)), "ok");
    }
    // Three more than the 64 places: resuming doesn't ask for room, so all that could be active
    // before the restart come back.
    EXPECT_EQ(server->Subscriptions(), 67U);
    EXPECT_EQ(list().size(), 67U);
}

// As after some minutes without Wi-Fi.
TEST_F(SubscriptionTest, ASilentSubscriberCanBeCalledBack) {
    establish(*admin, light1, 0, 3600);
    light->Set(true);
    admin->Called()->Fail(transport::ErrNoAck);
    until([&] { return silent == 1; });
    // Still in the saved list, now as one that waits.
    EXPECT_EQ(list().size(), 1U);
    ASSERT_EQ(server->Pending().size(), 1U);
    const auto saved = server->Pending().front();
    light->Set(false);

    const auto back = peer(77);
    // After the silent round the entry has to be waiting still, so that the second round can
    // resume it. Both rounds tell the present value, as resuming reports everything.
    for (const bool answers : {false, true}) {
        const Thread hub("hub", [&] {
            const auto on = back->Called();
            ASSERT_TRUE(on);
            EXPECT_NE(back->Hear(on).find("2: false"), std::string::npos);
            answers ? Peer::Confirm(on) : on->Fail(transport::ErrNoAck);
        });
        EXPECT_EQ(
            kit::Show(server->Resume(back->Session, saved)),
            answers ? "ok" : Format("server: the subscriber doesn't answer: {:#x}", saved.ID));
        EXPECT_EQ(server->Pending().empty(), answers);
    }
    light->Set(true);
    EXPECT_NE(back->Hear(back->Called()).find("2: true"), std::string::npos);
}

// Otherwise a rule that runs when a button is pressed would run once more.
TEST_F(SubscriptionTest, EachEventIsHeardOnceHoweverOftenTheSubscriberIsCalledBack) {
    std::vector<uint64_t> presses;
    const auto press = [&] { presses.push_back(oddCluster->notifier.Emit(0, dm::Priority::Info)); };
    std::vector<uint64_t> heard;
    // Confirms so many messages of the next report, and never answers the one after them.
    const auto hear = [&](Peer& by, int messages) {
        const auto on = by.Called();
        ASSERT_TRUE(on);
        for (; messages > 0; messages--) {
            const auto told = by.Hear(on);
            for (const auto number : presses) {
                if (told.find(Format("1: {},", number)) != std::string::npos) {
                    heard.push_back(number);
                }
            }
            Peer::Confirm(on);
        }
        by.Hear(on);
        on->Fail(transport::ErrNoAck);
    };

    establish(*admin, {.Events = {matter::Event(1, oddID, 0, true)}}, 0, 3600);
    press();
    hear(*admin, 1);
    press();
    hear(*admin, 0);
    until([&] { return silent == 1; });
    // Together with the unconfirmed press before, 61 events wait. They must need more than one
    // message, or the round that confirms one would already succeed.
    for (int i = 0; i < 60; i++) press();
    const auto back = peer(77);
    for (const int messages : {0, 1, 5}) {
        // Read anew in each round, because a failed call still moves `NextEvent` past what was
        // confirmed. With the first entry, the events of the round with one message would be heard
        // again.
        const auto saved = server->Pending().at(0);
        const Thread hub("hub", [&] { hear(*back, messages); });
        EXPECT_EQ(server->Resume(back->Session, saved).has_value(), messages == 5);
    }
    press();
    hear(*back, 1);
    // Equal lists mean that no press is missing, doubled or out of order.
    EXPECT_EQ(heard, presses);
}

// Otherwise a controller that subscribes and never answers could fill the memory.
TEST_F(SubscriptionTest, OnlySoManyWaitToBeCalledBack) {
    // The value alternates so that each round has a change to report. `keep` lets the earlier
    // entries wait on, so the first two rounds fill the 128 waiting places and the third finds
    // none.
    for (const bool on : {true, false, true}) {
        for (int i = 0; i < 64; i++) establish(*admin, light1, 0, 3600, true);
        light->Set(on);
        for (int i = 0; i < 64; i++) admin->Called()->Fail(transport::ErrNoAck);
        until([&] { return server->Subscriptions() == 0; });
    }
    EXPECT_EQ(server->Pending().size(), 128U);
}

TEST(Saved, FormInTheStateFile) {
    const Saved one{.ID = 7,
                    .FabricIndex = 1,
                    .NodeID = UINT64_MAX,
                    .MaxInterval = 60,
                    .Attributes = {Attribute(1)},
                    .Events = {matter::Event({}, 6, {}, true)}};
    // A restart reads this text back, so names and form matter. The largest node ID must keep all
    // its digits. `FabricFiltered` and `NextEvent`, which aren't set here, are left out, while a
    // `MinInterval` of 0 is written.
    EXPECT_EQ(json::Encode(one),
              R"({"ID":7,"FabricIndex":1,"NodeID":18446744073709551615,"MinInterval":0,)"
              R"("MaxInterval":60,"Attributes":[{"EnableTagCompression":null,"Node":null,)"
              R"("Endpoint":1,"Cluster":null,"Attribute":null,"ListIndex":null,)"
              R"("ListAppend":false}],"Events":[{"Node":null,"Endpoint":null,"Cluster":6,)"
              R"("Event":null,"IsUrgent":true}]})");
}

}  // namespace
}  // namespace tarnwel::server
