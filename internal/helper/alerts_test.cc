/*
 * Drives alerts through a simulated home whose clock moves when a test advances it. Alert 1 has
 * its switch at endpoint 202 and its contact at 203, and alert 2 has them at 204 and 205. The
 * tests turn a switch on, advance the time, and compare the switch, the contact and the record of
 * saves and messages. Reading that record with Happened also empties it, so each check covers what
 * came after the previous one.
 */
#include "internal/helper/alerts.h"

#include <gtest/gtest.h>

#include "base/wait.h"
#include "internal/helper/trial_test.h"

namespace tarnwel::helper {
namespace {

TEST(Alerts, ShowForAWhile) {
    Trial home({.Alerts = 1});
    EXPECT_EQ(home.Write(202, 1, matter::Text("The tap drips")), "ok");
    EXPECT_EQ(home.Happened(), "saved, 202:1");
    EXPECT_TRUE(home.IsClosed(203));

    home.Switch(202, true);
    EXPECT_EQ(home.Happened(), "saved, alert 1: \"The tap drips\"");
    home.Advance(8s);
    // The second firing comes 8 s after the first. With a hold of 10 s the alert then ends at 18
    // s, so it still shows at 17 s and is over one second later.
    home.Switch(202, false);
    home.Switch(202, true);  // triggers it again and extends the time
    EXPECT_EQ(home.Happened(), "saved, alert 1: \"The tap drips\"");
    home.Advance(9s);
    EXPECT_TRUE(home.IsOn(202));
    EXPECT_FALSE(home.IsClosed(203));
    EXPECT_EQ(home.Own->Snapshot().Showing, std::vector<int>{1});
    home.Advance(1s);
    EXPECT_FALSE(home.IsOn(202));
    EXPECT_TRUE(home.IsClosed(203));
    EXPECT_EQ(home.Happened(), "");
}

TEST(Alerts, StayWhenFiredAgainAtTheirEnd) {
    Trial home({.Alerts = 2});
    home.Switch(202, true);
    home.Switch(204, true);
    // The tick has found that both are over, but has handled only the first.
    home.OnChange = [&](const dm::Change& change) {
        // Endpoint 203 changes when the first alert's contact closes, which is the moment between
        // the handling of the two alerts.
        if (change.Path.Endpoint != 203) return;
        home.OnChange = nullptr;
        home.Switch(204, false);
        home.Switch(204, true);
    };
    home.Advance(10s);
    EXPECT_FALSE(home.IsOn(202));
    // The new firing gave alert 2 a later end, so the tick must not close it on the strength of
    // what it found before.
    EXPECT_TRUE(home.IsOn(204));
    EXPECT_FALSE(home.IsClosed(205));
}

TEST(Alerts, SendTheirMessage) {
    Queue<std::string> sent(2);
    Trial home({.Alerts = 2}, {.Alerts = {{2, {.Message = "Door open"}}}}, [&](Config& config) {
        // Records the text and then fails, so one run covers both the message and the logging of
        // an error.
        config.Notify = [&](const Context&, const std::string& message) -> Result<void> {
            sent.Offer(message);
            return Error("no network");
        };
    });
    const auto context = Context::Root(home.Clock);
    EXPECT_EQ(home.Read(204, 1), "\"Door open\"");
    home.Switch(204, true);
    EXPECT_EQ(kit::Show(sent.Pop(context)), "Door open");
    home.Switch(202, true);
    // Alert 1 has no message of its own, so a standard text is sent.
    EXPECT_EQ(kit::Show(sent.Pop(context)), "A Pendrake rule ran.");
    home.Own.reset();  // waits for the senders
    const auto happened = home.Happened();
    // Searches for each entry separately, because the two messages are sent concurrently and may
    // fail in either order.
    EXPECT_NE(happened.find("alert 1: notify: no network"), std::string::npos) << happened;
    EXPECT_NE(happened.find("alert 2: notify: no network"), std::string::npos) << happened;
}

}  // namespace
}  // namespace tarnwel::helper
