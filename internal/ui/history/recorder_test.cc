/*
 * Checks the file of the graphs as it is written and read: its text, what comes back after a
 * restart, and which time it goes by. The Graphs tests use the configuration, folder, log and
 * hand-driven clock of a kit::WebPage, and a restart is another Recorder on the same
 * configuration. The GraphsFile tests call EncodeGraphs() and DecodeGraphs() directly, with small
 * limits that force points out.
 */
#include "internal/ui/history/recorder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/text.h"
#include "base/thread.h"
#include "platform/archive/gzip.h"
#include "platform/files/files.h"
#include "tests/kit/page/page.h"

namespace tarnwel::ui::history {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;

constexpr auto fileName = "graphs.json.gz";

std::string packed(std::string_view text) {
    return std::string(AsText(archive::Gzip(AsBytes(text))));
}

class Graphs : public testing::Test {
protected:
    std::string SavedText() {
        return std::string(AsText(*archive::Gunzip(AsBytes(Page.Folder.Read(fileName)), 1 << 20)));
    }

    kit::WebPage Page;
    home::State Home;
};

TEST_F(Graphs, HaveTheirLayoutInTheFile) {
    Recorder recorder(Page.Config, Home);
    recorder.Save();
    EXPECT_EQ(SavedText(), R"({"version":1,"saved":"2026-10-17T19:41:48Z",)"
                           R"("dashboard":{"since":"0001-01-01T00:00:00Z"}})");

    const auto now = Page.Config.Now();
    helper::Snapshot helper{.Running = {{3, "a secret label", 60, 60, now + 1min}}};
    helper.State.Alerts[2] = {"a secret message", now};
    recorder.History.Record({now, &helper, {}, 22020096});
    recorder.Save();
    // The minute's number is 1792266108 / 60, cut to 29871101. Memory must appear as a whole
    // number, though a minute is a list of doubles. The open run has no fields for its end, and
    // the label and the message must not show up.
    EXPECT_THAT(SavedText(),
                HasSubstr(R"("minutes":[[29871101,1,0,0,0,22020096,0,0]],"runs":[{"timer":3,)"
                          R"("start":"2026-10-17T19:41:48Z","deadline":"2026-10-17T19:42:48Z"}],)"
                          R"("fires":[{"alert":2,"at":"2026-10-17T19:41:48Z"}]}})"));
}

TEST_F(Graphs, StartAgainAfterAFileThatCantBeRead) {
    // The third text is one octet above MaxSize once it is unpacked, although its packed file is
    // small.
    const std::pair<std::string, const char*> cases[] = {
        {packed(R"({"version":2})"), "layout 2, not 1"},
        {packed("{}"), "layout 0, not 1"},
        {packed(std::string((64 << 20) + 1, ' ')), "too big"},
        {packed("{"), "json"},
        {"not gzip", "archive"},
    };
    const Recorder withoutAFile(Page.Config, Home);
    EXPECT_EQ(Page.Logged(), "");
    for (const auto& [content, why] : cases) {
        Page.Folder.Write(fileName, content);
        const Recorder recorder(Page.Config, Home);
        const auto line = Page.Logs.Since(0, {}, 1).Lines.at(0).Text;
        EXPECT_THAT(line, HasSubstr(Format("ui: graphs.json.gz: {}", why)));
        EXPECT_TRUE(line.ends_with("; the graphs start again")) << line;
    }
}

TEST_F(Graphs, LoseOnlyTheMinuteThatHasTheWrongLength) {
    // The first list has two values instead of a number and seven figures. The second is complete
    // and belongs to the minute before the present one.
    Page.Folder.Write(fileName, packed(R"({"version":1,"dashboard":{"minutes":)"
                                       R"([[29871099,1],[29871100,2,0,0,0,0,0,0]]}})"));
    Recorder(Page.Config, Home).Save();
    EXPECT_THAT(SavedText(), HasSubstr(R"("minutes":[[29871100,2,0,0,0,0,0,0]])"));
}

TEST_F(Graphs, OfTheHomeComeBackOnlyWhileItsAppIsPaired) {
    const auto now = Page.Config.Now();
    const auto app = Page.Store->AddSender("Phone", now)->Sender.ID;
    Recorder recorder(Page.Config, Home);
    Home.Put({.Accessories = {{.ID = "a", .Controls = {{.ID = "c", .Value = {true}}}}}}, app, "",
             Page.Clock.Now());
    recorder.Save();
    const auto restored = [&] {
        home::State later;
        const Recorder again(Page.Config, later);
        return later.View(now).Tracks.size();
    };
    EXPECT_EQ(restored(), 1u);
    // The file is still the same, so it is the missing sender that keeps the home's part out.
    ASSERT_TRUE(Page.Store->ForgetSender(app));
    EXPECT_EQ(restored(), 0u);
}

TEST_F(Graphs, OutlastStartsWithTheClockInThePast) {
    const auto now = Page.Config.Now();
    const auto app = Page.Store->AddSender("Phone", now)->Sender.ID;
    {
        Recorder recorder(Page.Config, Home);
        recorder.Sample();
        Home.Put({.Accessories = {{.ID = "a", .Controls = {{.ID = "c", .Value = {true}}}}}}, app,
                 "", Page.Clock.Now());
        recorder.Save();
    }
    // The old minute and point must survive a load, a sample and a save in the past, and the
    // second round reads what the first one saved. 50 years back, the clock counts as not set. At
    // 90 days, the file is less than 366 days ahead of a recorder that has just started.
    for (const auto back : {24h * 90 + 5h, 24h * 365 * 50 + 5h}) {
        Page.Clock.StepWall(-back);
        home::State later;
        Recorder again(Page.Config, later);
        again.Sample();
        again.Save();
        Page.Clock.StepWall(back);
        EXPECT_THAT(SavedText(), HasSubstr(R"("minutes":[[29871101,)"));
        EXPECT_THAT(SavedText(), HasSubstr(R"("c":[[1792266108000,1]])"));
    }
}

// Without the internet, the clock stays there.
TEST_F(Graphs, OutlastAnHourWithTheClockInThePast) {
    Recorder before(Page.Config, Home);
    before.Sample();
    before.Save();
    Page.Clock.StepWall(-24h * 365 * 50);
    // The hour counts from this start. It exceeds the ten minutes in which asOf() prefers a later
    // file, so the file's time holds here only because the clock counts as not set.
    Page.Config.Started = Page.Clock.Now();
    Recorder again(Page.Config, Home);
    Page.Clock.Advance(1h);
    again.Save();
    EXPECT_THAT(SavedText(), HasSubstr(R"("minutes":[[29871101,)"));
}

TEST_F(Graphs, ComeBackAlthoughTheClockWasAheadAtAnEarlierStop) {
    Page.Clock.StepWall(24h * 5);
    Recorder(Page.Config, Home).Save();
    Page.Clock.StepWall(-24h * 5);
    {
        Page.Config.Started = Page.Clock.Now();
        Recorder recorder(Page.Config, Home);
        // At exactly ten minutes the recorder no longer counts as just started, so asOf() gives
        // the clock's time and the file loses the one that is five days ahead.
        Page.Clock.Advance(10min);
        recorder.Sample();
        recorder.Save();
    }
    Page.Config.Started = Page.Clock.Now();
    const Recorder again(Page.Config, Home);
    EXPECT_TRUE(again.History.Buckets(Page.Config.Now(), 1min, 1).at(0));
}

TEST_F(Graphs, AreSavedEveryTenMinutesWhenTheClockGoesBackAndAtTheEnd) {
    Recorder recorder(Page.Config, Home);
    const auto start = Page.Config.Now();
    const auto savedAt = [&]() -> int64_t {
        const auto file = ReadGraphs(Page.Folder / fileName);
        return file ? (file->Saved - start) / 1s : -1;
    };
    const auto tick = [&] {
        // Waits until the sampler sleeps again, so its sample and a save that was due are done
        // before the test looks.
        Page.Clock.Advance(5s);
        Page.Clock.AwaitTimer(5s);
    };
    Scope running(Context::Root(Page.Clock));
    Thread sampler("sampler", [&] { recorder.Run(running); });
    Page.Clock.AwaitTimer(5s);
    EXPECT_NE(recorder.History.Events().Since, WallTime{}) << "the first sample is taken at once";
    // 119 steps make 595 seconds, just short of the interval, and the step after the loop reaches
    // 600. The extra samples must not shift the saves.
    for (int i = 1; i < 120; i++) {
        tick();
        recorder.Sample();  // as an open page does
    }
    EXPECT_EQ(savedAt(), -1);
    tick();
    EXPECT_EQ(savedAt(), 600);
    // The clock goes from 600 back to 540. The next sample, at 545, is earlier than the last save
    // and so leads to one at once. The sample at 550 doesn't; that time comes from the save at the
    // end.
    Page.Clock.StepWall(-1min);
    tick();
    EXPECT_EQ(savedAt(), 545);
    tick();
    running.Cancel();
    sampler.Join();
    EXPECT_EQ(savedAt(), 550);
}

TEST_F(Graphs, OfADemoAreNeitherSampledNorSaved) {
    Page.Config.Demo = true;
    Recorder recorder(Page.Config, Home);
    recorder.Sample();
    recorder.Save();
    EXPECT_EQ(recorder.History.Events().Since, WallTime{});
    EXPECT_FALSE(files::Exists(Page.Folder / fileName));
}

TEST_F(Graphs, ThatCantBeSavedAreLogged) {
    // This folder doesn't exist until the test writes a file into it, so the first two saves fail,
    // and only the first of them is logged.
    Page.Config.Dir = Page.Folder / "gone";
    Recorder recorder(Page.Config, Home);
    recorder.Save();
    EXPECT_THAT(Page.Logged(), HasSubstr("ui: couldn't save the graphs: " + recorder.Unsaved()));
    const auto logged = Page.Logged();
    recorder.Save();
    EXPECT_EQ(Page.Logged(), logged);
    Page.Folder.Write("gone/x", "");
    recorder.Save();
    EXPECT_THAT(Page.Logged(), HasSubstr("ui: the graphs are saved again"));
    EXPECT_EQ(recorder.Unsaved(), "");
}

TEST(GraphsFile, IsThinnedWhileItIsReadIfItHasTooManyValues) {
    GraphsFile file{.Version = 1, .Dashboard = Saved(), .Home = home::Saved{"app"}};
    file.Dashboard->Minutes = {{1, 2, 3, 4, 5, 6, 7, 8}};
    auto& controls = file.Home->Points["[\"a"];
    controls["c"] = {{9, 1}, {1, 1}};  // the oldest last
    // This makes 501 points. A quarter of 1000 values allows 250, so the times up to 250 go: both
    // points of "c" and 2 to 250 of "d". The bracket and the quote in the accessory's name must
    // not count as structure.
    for (int at = 2; at <= 500; at++) controls["d"].push_back({1.0 * at, 0.5});
    const auto read = DecodeGraphs(EncodeGraphs(file), {.MaxValues = 1000});
    ASSERT_TRUE(read) << read.error().Text();
    EXPECT_EQ(read->Dashboard->Minutes, file.Dashboard->Minutes);
    const auto& left = read->Home->Points.at("[\"a");
    EXPECT_FALSE(left.contains("c") && !left.at("c").empty());
    EXPECT_EQ(left.at("d").size(), 250u);
    EXPECT_EQ(left.at("d").back()[0], 500);
}

TEST(GraphsFile, IsThinnedUntilItsReaderAcceptsIt) {
    GraphsFile file{.Version = 1, .Dashboard = Saved(), .Home = home::Saved{"app"}};
    auto& points = file.Home->Points;
    points["old"]["c"] = {{1, 0}, {2, 1}};
    for (int at = 3; at <= 1000; at++)
        points["new"][at % 2 ? "odd" : "even"].push_back({1.0 * at, 0});

    // By values, 333 points are still too many and 249 fit. By size, at about 8 characters a
    // point, the rounds keep 1000, 750, 562, 421, 315 and then 236.
    for (const Limits limits : {Limits{.MaxValues = 1000}, Limits{.MaxSize = 2500}}) {
        auto read = DecodeGraphs(EncodeGraphs(file, limits), limits);
        ASSERT_TRUE(read) << read.error().Text();
        EXPECT_FALSE(read->Home->Points.contains("old"));
        const auto& even = read->Home->Points["new"]["even"];
        ASSERT_GT(even.size(), 100u) << "no more than needed goes";
        EXPECT_EQ(even.back()[0], 1000);
    }
    EXPECT_EQ(DecodeGraphs(EncodeGraphs(file))->Home->Points, points);
    // With 2 points, then 1, then none, there are still more than 6 values, so the home's part
    // goes as a whole.
    EXPECT_FALSE(DecodeGraphs(EncodeGraphs(file, {.MaxValues = 6}))->Home);
}

}  // namespace
}  // namespace tarnwel::ui::history
