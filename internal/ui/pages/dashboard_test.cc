/*
 * Requests the dashboard from a test web page and checks the text, headers, status codes and log
 * that come back. The fixture adds a helper snapshot which the page reads through a callback, so a
 * test fills in the snapshot, the status and the handlers first and then makes its request. The
 * tests outside the fixture use a bare page, to see what is left out or said when parts are
 * absent. Times depend on the page's own clock, which the tests move by hand.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/text.h"
#include "tests/kit/page/page.h"

namespace tarnwel::ui::pages {
namespace {

using namespace std::chrono_literals;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

// With this header a post is answered with the redrawn cards; the cancel post without it gets a
// redirect to the dashboard.
const http::HeaderList htmx = {{"HX-Request", "true"}};

class DashboardPage : public testing::Test {
protected:
    DashboardPage() {
        Helper.Counts = {.Timers = 8, .Alerts = 4, .Dates = 1};
        // Returns a copy of the member at each call, so changes to Helper made after construction
        // show up in the next request.
        Page.Config.Helper = [this] { return Helper; };
    }

    // Replaces whatever was running with one timer of 300 seconds that has 150 left. It therefore
    // began 150 seconds ago, and the page shows "2m30s left of 5m0s".
    void StartTimer(int timer, const std::string& label) {
        Helper.Running = {{timer, label, 300, 150, Page.Config.Now() + 150s}};
    }

    helper::Snapshot Helper;
    kit::WebPage Page;
};

// Fills nearly every part of the page at once and looks for one phrase from each, so a failure
// names the part that broke.
TEST_F(DashboardPage, ShowsWhatIsGoingOn) {
    const auto now = Page.Config.Now();
    StartTimer(3, "Hall light");
    Helper.State.Alerts[2] = {"Water under the sink", now - 20s};
    Helper.Showing = {2};
    // The dates are month times 100 plus day: 401 to 1031 is expected as 1 Apr to 31 Oct. Number 2
    // lies beyond the single date range in Counts.
    Helper.State.Dates = {{1, {401, 1031}}, {2, {1201, 106}}};  // the second is no longer in use
    Helper.InRange[1] = true;
    Page.Status.Fabrics = {{1, 0x1349}};
    // One default device and no camera, which the tile must word as "1 device, 0 cameras". The
    // child bridge is left unpaired for the same kind of check.
    Page.Status.Bridge = {.Port = 51826, .Devices = {{}}, .Children = {{"Cameras"}}};
    Page.Status.Bridge->Drivers = {{.Name = "Valve",
                                    .State = health::State::Failing,
                                    .LastOK = now - 3min,
                                    .Err = "no answer"}};
    Page.Config.Discovered = [&] {
        return discover::Discovery{
            now - 47min, false, {{.Status = discover::Status::PairDirectly}}};
    };
    for (int i = 1; i <= 9; i++) Page.Config.Logf("line {} failed", i);

    const auto text = kit::TextOf(Page.Get("/"));
    // One of 8 timers is 12.5 percent and is expected as 12; one of 4 alerts is 25. The timer with
    // 150 of its 300 seconds gone must also appear in the timeline at its start, 19:39.
    for (const char* want : {
             "Matter Paired 1 Matter fabric",
             "HomeKit bridge Not paired 1 device, 0 cameras",
             "Timers running 1 of 8 peak 1 in 6h 12%",
             "Alerts showing 1 of 4 peak 1 in 6h 25%",
             "Hall light 2m30s left of 5m0s",
             "9 lines 9 problems",
             "child bridge Cameras (not paired)",
             "Valve no answer failing 3 min ago",
             "Water under the sink Alert 2 · today 19:41 showing",
             "Date ranges 1 Apr to 31 Oct in range",
             "On the network 1 can be added Scanned 47 min ago",
             "today 19:39 Hall light running 2m30s left",
             "The whole log line 2 failed",
         }) {
        EXPECT_THAT(text, HasSubstr(want));
    }
}

// Discovery is on but has found nothing and has no scan time, so its card must stay away like
// those of the timers and alerts.
TEST_F(DashboardPage, HasNoEmptyCardsOnTheFirstDay) {
    Page.Config.Discovered = [] { return discover::Discovery(); };
    const auto text = kit::TextOf(Page.Get("/"));
    for (const char* card : {"Running now", "Timers and alerts", "Timeline", "Alerts fired",
                             "Date ranges", "On the network", "Timers ran"}) {
        EXPECT_THAT(text, Not(HasSubstr(card)));
    }
}

TEST_F(DashboardPage, TellsHowManyDevicesDoNotAnswer) {
    using enum health::State;
    auto& bridge = Page.Status.Bridge.emplace(BridgeStatus{.Port = 51826, .Paired = true});
    // NoResponse and Crashed make the expected 2; Failing and Starting mustn't be counted. All
    // drivers share a name, so counting distinct names would give 1.
    for (const auto state : {NoResponse, OK, Crashed, Failing, Starting}) {
        bridge.Drivers.push_back({.Name = "Lamp", .State = state});
    }
    EXPECT_THAT(kit::TextOf(Page.Get("/")),
                HasSubstr("HomeKit bridge Paired 2 devices don’t answer"));
}

TEST_F(DashboardPage, TellsWhatToDoAboutASilentDevice) {
    // The host decides the advice: an address or a plain name leads to a question about the
    // device, a name with dots to one about the internet connection. An empty host gives advice
    // without a place, and no host at all leaves the driver's own error.
    const std::pair<std::optional<std::string>, const char*> cases[] = {
        {"192.168.77.78",
         "It doesn't answer at 192.168.77.78. Is it on, and is that still its address?"},
        {"garage", "It doesn't answer at garage. Is it on"},
        {"api.lamps.example", "api.lamps.example doesn't answer. Is the internet connection"},
        {"", "It doesn't answer. Is it on and connected?"},
        {std::nullopt, "connection refused"},
    };
    auto& bridge = Page.Status.Bridge.emplace();
    for (const auto& [host, want] : cases) {
        bridge.Drivers = {{.Name = "Garage", .Err = "connection refused", .Silent = host}};
        EXPECT_THAT(kit::TextOf(Page.Get("/")), HasSubstr(want));
    }
}

// The second half has a device but no driver. An empty driver list alone mustn't bring up the
// message.
TEST_F(DashboardPage, SaysThatNothingIsBridgedOnlyWhileThatIsTrue) {
    constexpr auto nothing = "No devices are bridged yet.";
    auto& bridge = Page.Status.Bridge.emplace();
    EXPECT_THAT(kit::TextOf(Page.Get("/")), HasSubstr(nothing));
    bridge.Devices = {{.Name = "Virtual switch"}};
    EXPECT_THAT(kit::TextOf(Page.Get("/")), Not(HasSubstr(nothing)));
}

TEST_F(DashboardPage, ShowsWhatStrangersNamedAsText) {
    // Holds both kinds of quote and a closing bracket, so it would end an attribute of either
    // style before opening its tag.
    const std::string hostile = R"("'><img src=x>)";
    StartTimer(1, hostile);
    Helper.State.Alerts[1] = {hostile, Page.Config.Now()};
    Page.Status.Fabrics = {{1, 1, hostile}};
    Page.Status.Bridge = {
        .Children = {{hostile}},
        .Drivers = {
            {.Name = hostile, .Err = hostile, .Panics = 1, .Restart = true, .PanicText = hostile}}};
    // Without this handler the restart button isn't drawn, and the name inside its label and
    // hidden field would go unchecked.
    Page.Config.RestartDriver = [](const std::string&) { return Result<void>(); };
    // Searches the raw body, because the question is whether the name became markup, which the
    // extracted text can't tell.
    EXPECT_THAT(Page.Get("/part/dashboard").Body, Not(HasSubstr("<img")));
}

TEST_F(DashboardPage, CountsUptimeRightWhenTheClockIsSetAfterTheStart) {
    Page.Clock.Advance(90s);
    // Moves the wall clock alone. The uptime must stay at the 90 seconds passed, and the start
    // must move along by the 24 hours.
    Page.Clock.StepWall(24h);
    EXPECT_THAT(kit::TextOf(Page.Get("/")), HasSubstr("Uptime 1m 30s since 18 Oct 19:41:48"));
}

TEST_F(DashboardPage, CancelsATimerAndKeepsTheRange) {
    Page.Config.Cancel = [&](int timer) -> Result<void> {
        if (timer != 3) return Error("it isn't running");
        Helper.Running.clear();
        return {};
    };
    StartTimer(3, "");
    EXPECT_EQ(kit::PollOf(Page.Get("/?range=24h")), "/part/dashboard?range=24h");
    // One more second runs, so the stopped timer has 150 + 1 = 151 seconds behind it, the 2m31s
    // expected below.
    Page.Clock.Advance(1s);

    const auto cards = Page.Post("/timers/3/cancel", {{"range", "24h"}}, htmx);
    EXPECT_EQ(kit::PollOf(cards), "/part/dashboard?range=24h");
    EXPECT_THAT(kit::TextOf(cards), HasSubstr("Timer 3 stopped 2m31s of 5m0s"));
    // The handler refuses timer 4, yet the answer is still a redirect; the refusal is found in the
    // log.
    EXPECT_EQ(Page.Post("/timers/4/cancel").Headers.Get("Location"), "/");
    EXPECT_EQ(Page.Post("/timers/x/cancel").Status, 404);
    // This is 2^32 + 3, which would become timer 3 if it were cut to 32 bits.
    EXPECT_EQ(Page.Post("/timers/4294967299/cancel").Status, 404);
    // The two posts answered with 404 leave no line here.
    EXPECT_EQ(Page.Logged(), "ui: cancelled timer 3\nui: cancel timer 4: it isn't running\n");
}

TEST_F(DashboardPage, RestartsADriver) {
    Page.Config.RestartDriver = [](const std::string&) -> Result<void> { return Error("busy"); };
    // A refused restart still answers 200, since the reply is markup to swap in. The reason goes
    // to the log.
    EXPECT_EQ(Page.Post("/drivers/restart", {{"driver", "Valve"}}, htmx).Status, 200);
    EXPECT_EQ(Page.Post("/drivers/restart").Status, 404);
    // The line break would let a name write a log line of its own, so the name is refused and
    // nothing of it is logged.
    EXPECT_EQ(Page.Post("/drivers/restart", {{"driver", "x\nui: a forged line"}}).Status, 404);
    EXPECT_EQ(Page.Logged(), "ui: restart Valve: busy\n");
}

TEST(Dashboard, LeavesOutMissingParts) {
    kit::WebPage page;
    const auto text = kit::TextOf(page.Get("/"));
    EXPECT_THAT(text, HasSubstr("Matter Not paired Pair it HomeKit bridge Off"));
    EXPECT_THAT(text, Not(HasSubstr("Running now")));
    EXPECT_EQ(page.Post("/timers/1/cancel").Status, 404);
    EXPECT_EQ(page.Post("/drivers/restart", {{"driver", "Valve"}}).Status, 404);
}

// Goes through three stages: on without a status or reason, then with a reason, then with a status
// and a fault together. None of them may be taken for a bridge that is switched off.
TEST(Dashboard, TellsABridgeThatCouldNotStartFromOneThatIsOff) {
    kit::WebPage page;
    page.Config.Running.Bridge = true;
    EXPECT_THAT(kit::TextOf(page.Get("/")),
                AllOf(HasSubstr("HomeKit bridge Not running See the log"),
                      HasSubstr("HomeKit bridge Not running It couldn’t start."),
                      Not(HasSubstr("Turn it on"))));
    EXPECT_THAT(kit::TextOf(page.Get("/devices")), HasSubstr("The HomeKit bridge couldn’t start."));

    page.Status.BridgeFault = "accounts.json: lamp: not a list";
    EXPECT_THAT(kit::TextOf(page.Get("/")),
                HasSubstr("The log says why. accounts.json: lamp: not a list"));
    page.Status.Bridge.emplace();  // without its main server
    page.Status.BridgeFault = "port 51826 is taken";
    EXPECT_THAT(kit::TextOf(page.Get("/")),
                AllOf(HasSubstr("HomeKit bridge Not running See the log"),
                      HasSubstr("Not reachable · 0 devices · 0 cameras port 51826 is taken")));
}

TEST(Dashboard, TellsThatTheDiskIsFull) {
    kit::WebPage page;
    page.Status.Unsaved = "write state.json: disk full";
    EXPECT_THAT(kit::TextOf(page.Get("/")),
                HasSubstr("it can’t save changes: write state.json: disk full."));
}

// The full page leads to the wizard, but the part that open pages poll is answered directly.
TEST(Dashboard, LeadsToTheWizardUntilThatIsDone) {
    kit::WebPage page(kit::WebPage::State::New);
    ASSERT_TRUE(page.Store->SetPassword(kit::WebPage::Password));
    EXPECT_EQ(page.Get("/").Headers.Get("Location"), "/wizard");
    EXPECT_EQ(page.Get("/part/dashboard").Status, 200);
}

}  // namespace
}  // namespace tarnwel::ui::pages
