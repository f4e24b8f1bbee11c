/*
 * Tests the update command and the page's updater against a small HTTP server on the loopback
 * address, and updateHow without any server. The tests change Latest to play a newer release or a
 * broken answer. Run joins the printed text and the result, so one comparison covers both.
 */
#include "cmd/tarnwel-server/update.h"

#include <gtest/gtest.h>

#include "base/wait.h"
#include "platform/files/files.h"
#include "platform/http/server.h"
#include "tests/kit/clock.h"
#include "tests/kit/folder.h"
#include "tests/kit/octets.h"

namespace tarnwel {
namespace {

// A release site that offers one version and nothing else.
struct UpdateCommand : testing::Test {
    SystemClock Clock;
    Context Root = Context::Root(Clock);
    // The expected texts need this to equal programVersion, so it has to change along with it.
    std::string Latest = "1.0.359";
    // The handler reads Latest at each request, so a test can change the answer while the server
    // runs. Server comes after the members it uses and is therefore destroyed before them.
    http::Server Server{Root, [this](const Context&, const http::Request& request) {
                            http::Response response;
                            response.Body = Latest;
                            if (request.Target != "/download/VERSION.txt") response.Status = 404;
                            return response;
                        }};
    update::Site Site;

    void SetUp() override {
        // Port 0 lets the system choose a free port, so the address has to be read back from the
        // listener.
        auto listener = *net::TcpListener::Listen({net::Address::Loopback4(), 0});
        Site.Bases = {"http://" + listener->Local().Text() + "/download"};
        Site.Keys = {"O2onvM62pC1io6jQKm8Nc2UyFXcd4kOmOsBIoYtZ2ik="};
        Server.Listen(std::move(listener));
    }

    // Gives its output and its result.
    std::string Run(const std::vector<std::string>& arguments) {
        std::string printed;
        const auto result =
            runUpdate(Root, Site, arguments, [&](std::string_view text) { printed += text; });
        return printed + kit::Show(result);
    }
};

TEST_F(UpdateCommand, SaysWhatItDoes) {
    EXPECT_EQ(Run({"-check"}), "This is 1.0.359; 127.0.0.1 offers 1.0.359.\nok");
    // Without -check the same version ends in "nothing to do", and nothing is replaced or
    // restarted.
    EXPECT_EQ(Run({}), "127.0.0.1 offers 1.0.359 and this is 1.0.359: nothing to do\nok");
    Latest = "1.0.360";
    EXPECT_EQ(Run({"-check"}), "Version 1.0.360 is out; this is 1.0.359.\nok");
    EXPECT_EQ(Run({"-check", "now", "then"}), "unexpected arguments: [now then]");
    EXPECT_NE(Run({"-help"}).find("-restart"), std::string::npos);
    // With an empty site the command already fails when it makes the client.
    Site = {};
    EXPECT_EQ(Run({"-check"}), "no release site is set");
}

TEST_F(UpdateCommand, ServesARequestOnce) {
    const kit::TemporaryFolder folder(kit::TemporaryFolder::Place::Memory);
    folder.Write("update-request", "1792266108\n");
    Run({"-check", "-dir", folder.Path()});
    EXPECT_TRUE(files::Exists(folder / "update-request"));
    Latest = "nothing";  // so the update fails
    // The request is removed before the site is asked, so it is gone although this run fails.
    // Otherwise the watching unit would start the update over and over.
    Run({"-dir", folder.Path()});
    EXPECT_FALSE(files::Exists(folder / "update-request"));
}

TEST_F(UpdateCommand, TheCardShowsTheLastAnswer) {
    const auto updates = newUpdater({}, Site, [](const std::string&) {});
    // Nothing has been checked yet, so Latest is empty and the sum is just the current version.
    EXPECT_EQ(updates->state().Current + updates->state().Latest, "1.0.359");
    Latest = "1.0.360";
    EXPECT_TRUE(updates->now(Root).Newer);
    Latest = "nothing";
    // A failed check keeps the last good answer: 1.0.360 still counts as newer, and only Err tells
    // of the failure.
    EXPECT_TRUE(updates->now(Root).Newer);
    EXPECT_EQ(updates->state().Err,
              "127.0.0.1 didn't answer (VERSION.txt doesn't start with a version: \"nothing\").");
}

TEST_F(UpdateCommand, NoUpdaterWithoutASiteOrUnderTheDesktopApp) {
    options chosen;
    EXPECT_EQ(newUpdater(chosen, {}, {}), nullptr);
    chosen.group = "team.helper";
    EXPECT_EQ(newUpdater(chosen, Site, {}), nullptr);
}

TEST_F(UpdateCommand, TheDailyCheckFollowsTheSavedSetting) {
    using namespace std::chrono_literals;
    const kit::TemporaryFolder folder;
    options chosen;
    chosen.dir = folder.Path();
    Latest = "1.0.360";
    // Only the updater's context runs on this clock, so a day passes at once. The HTTP server and
    // the wait for the signal keep the real clock.
    kit::FakeClock clock;
    Signal logged;
    const auto updates = newUpdater(chosen, Site, [&](const std::string&) { logged.Set(); });
    folder.Write("config.json", R"({"check_updates":false})");
    Scope life(Context::Root(clock));
    const Thread runner("runner", [&] { updates->run(life); });
    // The runner must be waiting on its timer before the clock moves, or the step would come too
    // early for it.
    clock.AwaitTimer(60s);
    clock.Advance(60s);
    // The first look found the check turned off, and the runner goes on to wait a day for the next
    // one.
    clock.AwaitTimer(24h);

    folder.Write("config.json", R"({"check_updates":true})");
    clock.Advance(24h);
    // The log line is the sign that the second look is over, so the state must be in place before
    // it is logged.
    EXPECT_TRUE(logged.WaitFor(Root, 60s).value());
    EXPECT_EQ(updates->state().Checked, clock.Now().Wall);
    EXPECT_EQ(updates->state().Latest, "1.0.360");
    // Ends run, so that the runner can finish before the locals it uses are destroyed.
    life.Cancel();
}

TEST(UpdateWay, DependsOnTheInstallation) {
    const update::Site site{{"https://a.test/download", "https://b.test/download"}, {}};
    // The slash at the end of the first folder must not reach the request path. The third folder
    // shows that a watcher isn't enough when the state is kept elsewhere.
    const struct {
        const char* folder;
        bool watched;
        const char* want;  // request file, command
    } cases[] = {
        {"/var/lib/tarnwel-server/", true, "/var/lib/tarnwel-server/update-request|"},
        {"/var/lib/tarnwel-server", false, "|curl -fsSL https://a.test/download/install.sh | sh"},
        {"/home/ann/.tarnwel-server", true, "|curl -fsSL https://a.test/download/install.sh | sh"},
    };
    for (const auto& c : cases) {
        const auto way = updateHow(c.folder, c.watched, site);
        EXPECT_EQ(way.Request + "|" + way.Card.Command, c.want) << c.folder;
        // The button, the request file and the missing steps have to go together, or the page
        // would offer a button that does nothing.
        EXPECT_EQ(way.Card.Button, !way.Request.empty());
        EXPECT_EQ(way.Card.Steps.empty(), way.Card.Button);
    }
}

TEST(UpdateWay, TheButtonLeavesARequestWithItsTime) {
    const kit::TemporaryFolder folder;
    updateWay way;
    way.Request = folder / "update-request";
    // An empty client will do, since start only writes the file.
    const updater updates({}, "a.test", way, {}, {});
    // The time is 1792266108.9 seconds, and the file gets whole seconds: the 0.9 is dropped, not
    // rounded up.
    ASSERT_TRUE(updates.start(WallTime(std::chrono::milliseconds(1'792'266'108'900))));
    EXPECT_EQ(folder.Read("update-request"), "1792266108\n");
}

}  // namespace
}  // namespace tarnwel
