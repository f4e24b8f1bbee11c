/*
 * Follows the log as a browser does: each poll's address is taken from the answer before it, so
 * the number of the last line, the boot and the filter travel along. Other tests check the times
 * and the download.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/kit/page/page.h"

namespace tarnwel::ui::pages {
namespace {

using kit::TextOf;

TEST(LogPage, FollowsTheLinesThatMatchAcrossARestart) {
    kit::WebPage page;
    page.Logs.Write("a&b one\nother\n");
    const auto first = page.Get("/logs?q=A%26B");
    EXPECT_THAT(TextOf(first), testing::HasSubstr("Download a&b one The last"));

    page.Logs.Write("a&b <img src=x>\nother\n");
    const auto second = page.Get(kit::PollOf(first));
    EXPECT_EQ(TextOf(second), "a&b <img src=x>");
    EXPECT_EQ(TextOf(page.Get(kit::PollOf(second))), "");

    // A second page stands for the restarted program. The old poll names another boot, so its line
    // number is ignored and reading begins at the first line again.
    kit::WebPage restarted;
    restarted.Logs.Write("a&b anew\n");
    const auto third = restarted.Get(kit::PollOf(second));
    EXPECT_EQ(TextOf(third), "— the helper restarted — a&b anew");
    EXPECT_EQ(TextOf(restarted.Get(kit::PollOf(third))), "");
}

TEST(LogPage, ShowsTheTimesOfItsOwnZone) {
    kit::WebPage page;
    page.Config.Zone = *zone::Zone::Load("Asia/Tokyo");
    page.Logs.Write("2026/10/17 12:41:48 bridge: ready\n");
    page.Logs.Write("2026/10/17 12:41:48 TÜR offen\n");
    for (const char* found : {"/logs", "/logs?q=18+04:41:48+BRIDGE", "/logs.txt?q=10/18"}) {
        EXPECT_THAT(TextOf(page.Get(found)),
                    testing::HasSubstr("2026/10/18 04:41:48 bridge: ready"));
    }
    EXPECT_THAT(TextOf(page.Get("/logs?q=t%C3%BCr")), testing::HasSubstr("TÜR offen"));
    // The filter sees the line as shown, with the time in Tokyo, so the date that was written no
    // longer matches.
    EXPECT_THAT(TextOf(page.Get("/logs?q=10/17")), testing::Not(testing::HasSubstr("ready")));
}

TEST(LogPage, DownloadsMoreThanThePageShows) {
    kit::WebPage page;
    std::string wanted;
    for (int i = 0; i < 1500; i++) wanted += Format("line {}\n", i);
    page.Logs.Write(wanted + "other\n");
    // The page takes the newest 1000 of the 1500 matches, 500 to 1499, while the download has no
    // such limit.
    EXPECT_THAT(TextOf(page.Get("/logs?q=line")), testing::HasSubstr("Download line 500 "));
    const auto file = page.Get("/logs.txt?q=line");
    EXPECT_EQ(file.Body, wanted);
    EXPECT_EQ(file.Headers.Get("Content-Disposition"),
              R"(attachment; filename="tarnwel-server-log.txt")");
}

}  // namespace
}  // namespace tarnwel::ui::pages
