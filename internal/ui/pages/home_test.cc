/*
 * Checks the home page from outside: a test puts in a home as a paired app would, moves a clock by
 * hand, changes single values and compares what the page then answers. Put has to come first,
 * since Change names accessories that the home brought in. The tests of redrawing take the token
 * from the page's `drawn` field, send it to /part/home and look at what comes back.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <regex>

#include "internal/ui/history/recorder.h"
#include "platform/archive/gzip.h"
#include "tests/kit/page/page.h"

namespace tarnwel::ui::pages {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::Not;

// Holds the edge cases for the tests: the attic has no accessory and must not show up, the plug's
// room isn't in the list, so it lands under "No room", and the shared temperature graph needs both
// thermometers.
constexpr auto house = R"({"version":1,"home":"Maple Street","rooms":[
    {"id":"attic","name":"Attic"},{"id":"hall","name":"Hall"}],"accessories":[
    {"id":"plug","name":"Plug","room":"gone","reachable":false,"controls":[
        {"id":"on","kind":"power","name":"Left socket","value":false}]},
    {"id":"door","name":"Door","room":"hall","manufacturer":"Acme","controls":[
        {"id":"open","kind":"contact","value":0},{"id":"hue","kind":"hue","value":3}]},
    {"id":"heat","name":"Thermostat","room":"hall","controls":[
        {"id":"is","kind":"currentTemperature","value":19},
        {"id":"set","kind":"targetTemperature","value":22}]},
    {"id":"sensor","name":"Sensor","room":"hall","controls":[
        {"id":"is","kind":"currentTemperature","value":17}]}]})";

class HomePage : public testing::Test {
protected:
    HomePage() { Page.Config.Running.HistoryHours = 24; }

    void Put(std::string_view text = house) {
        Page.Home.Put(*home::Decode(text), App, "Mac", Page.Clock.Now());
    }
    // A failed ASSERT leaves only this helper, so the test itself goes on after a change that was
    // refused.
    void Change(const char* accessory, const char* control, double value) {
        const home::Changes changes{1, {{accessory, control, home::Value{.Num = value}}}};
        ASSERT_TRUE(Page.Home.Apply(changes, App, Page.Clock.Now()));
    }
    std::string Text() { return kit::TextOf(Page.Get("/home")); }
    bool FileHasAHome() {
        return history::ReadGraphs(Page.Folder / "graphs.json.gz")->Home.has_value();
    }

    // Page has to stay above App: members are set up in this order, and App's ID comes from Page's
    // store.
    kit::WebPage Page;
    const std::string App = Page.Store->AddSender("Mac", Page.Config.Now())->Sender.ID;
};

TEST_F(HomePage, ShowsRoomsWithTheirStatesAndGraphs) {
    Put();
    EXPECT_THAT(Text(), Not(testing::AnyOf(HasSubstr("Activity"), HasSubstr("over the day:"))));
    Page.Clock.Advance(1min);
    Change("door", "open", 1);
    Change("plug", "on", 1);
    Change("heat", "is", 20);
    EXPECT_THAT(Text(), Not(HasSubstr("Temperatures"))) << "one thermometer has no graph yet";
    Change("sensor", "is", 18);
    Page.Clock.Advance(5min);

    const auto text = kit::TextOf(Page.Get("/home"));
    // The changes came at one minute and the page is read at six, hence the 5 min in the ages and
    // in the door's time open. The 2 changes are the door's and the plug's; those of the
    // thermometers don't count.
    for (const char* want : {
             "Maple Street Seen 5 min ago · from Mac",
             "2 changes in the day: doors, locks, motion, power",
             "now: Thermostat 20 °C, Sensor 18 °C",
             "Door · open",
             "now Hall Door Acme Contact Open 5 min ago Open over the day: 1 time, 5 min",
             "now: Temperature 20 °C, Set to 22 °C",
             "No room Plug No response Left socket On 5 min ago Left socket: on over the day",
             "4 accessories. Graphs cover the day, since 19:47",
         }) {
        EXPECT_THAT(text, HasSubstr(want));
    }
    EXPECT_THAT(text, Not(HasSubstr("Attic")));
}

TEST_F(HomePage, RedrawsOnlyWhatHasChanged) {
    Put();
    Page.Clock.Advance(1min);
    Change("door", "open", 1);
    auto last = Page.Get("/home");
    // The ids of the elements in a poll's answer, without the two that are always there.
    const auto poll = [&](const http::Response& drawn) {
        std::smatch token;
        std::regex_search(drawn.Body, token, std::regex(R"re(name="drawn" value="(\w+)")re"));
        const auto answer = Page.Get("/part/home?drawn=" + token.str(1));
        if (answer.Headers.Get("HX-Refresh") == "true") return std::string("the whole page");
        std::string ids;
        // The first group swallows the two ids to leave out, so the second is empty for them and
        // the length test skips them.
        const std::regex element(R"re(<\w+ id="(home-drawn|home-head)?([\w-]+)?")re");
        for (std::sregex_iterator at(answer.Body.begin(), answer.Body.end(), element), end;
             at != end; ++at) {
            if (at->length(2) > 0) ids += at->str(2) + ' ';
        }
        // `drawn` may be `last` itself, so this has to come after its token was read.
        last = answer;
        return ids;
    };
    const auto door = Hex(AsBytes("door"));
    Page.Clock.Advance(1s);
    EXPECT_EQ(poll(last), "");
    Change("heat", "is", 20);
    const auto shown = last;
    // 68656174 is "heat" in hex: element ids carry the accessory's id in that form.
    EXPECT_EQ(poll(shown), "home-tiles states-68656174 graphs-68656174 ");
    EXPECT_EQ(poll(shown), "home-tiles states-68656174 graphs-68656174 ") << "the answer was lost";
    EXPECT_EQ(poll(last), "");
    EXPECT_EQ(poll({}), "the whole page");
    // So many newer pages push out the token in `shown`, and its next poll can only be answered
    // with the whole page.
    for (int i = 0; i < 40; i++) poll(Page.Get("/home"));  // other browsers
    EXPECT_EQ(poll(shown), "the whole page");

    std::string graphs;
    for (int i = 0; i < 20; i++) {
        Page.Clock.Advance(15s);
        graphs += poll(last);
    }
    // Twenty polls 15 s apart make five minutes, in which the door's graph is drawn again exactly
    // once, so the first and last place found are the same. That also holds if it is never found,
    // which the next check rules out.
    EXPECT_EQ(graphs.find("graphs-" + door), graphs.rfind("graphs-" + door)) << graphs;
    EXPECT_THAT(graphs, HasSubstr("graphs-" + door)) << "it moves on with the time";
}

TEST_F(HomePage, ANewAccessoryRedrawsOnlyItsRoom) {
    Put();
    const auto shown = Page.Get("/home");
    std::smatch token;
    std::regex_search(shown.Body, token, std::regex(R"re(name="drawn" value="(\w+)")re"));
    std::string bigger(house);
    // The last ']' closes the list of accessories, so the lamp goes in behind the sensor.
    bigger.insert(bigger.rfind(']'), R"(,{"id":"lamp","name":"Lamp","room":"hall","controls":[
        {"id":"on","kind":"power","value":1}]})");
    Put(bigger);
    const auto changes = Page.Get("/part/home?drawn=" + token.str(1)).Body;
    EXPECT_THAT(changes, testing::AllOf(HasSubstr("Lamp"), HasSubstr("Thermostat"),
                                        Not(HasSubstr("home-content")), Not(HasSubstr("Plug"))));
}

TEST_F(HomePage, IsSentCompressed) {
    Put();
    const auto answer = Page.Send(
        {.Target = "/home", .Headers = {Page.Cookie(), {"Accept-Encoding", "gzip, deflate, br"}}});
    EXPECT_EQ(answer.Headers.Get("Content-Encoding"), "gzip");
    const auto page = archive::Gunzip(AsBytes(answer.Body), 1 << 20);
    ASSERT_TRUE(page);
    EXPECT_THAT(std::string(AsText(*page)), HasSubstr("Maple Street"));
}

TEST_F(HomePage, WarnsAfterTenMinutesWithoutNews) {
    Put();
    Page.Clock.Advance(10min);
    // Exactly ten minutes is not too old yet; one millisecond more is.
    EXPECT_THAT(Text(), Not(HasSubstr("out of date")));
    Page.Clock.Advance(1ms);
    EXPECT_THAT(Text(),
                HasSubstr("This may be out of date: the app last sent anything 10 min ago."));
}

TEST_F(HomePage, ShowsWhatTheAppSentAsText) {
    // A JSON string with its own quotes, to paste in wherever a value goes. Decoded, it starts
    // with both kinds of quote and a closing bracket, which would end an attribute and its tag if
    // they reached the page unescaped.
    const std::string hostile = R"("\"'><img src=x>")";
    const auto accessory = [&](const std::string& id) {
        return R"({"id":)" + id + R"(,"room":"r","name":)" + hostile + R"(,"model":)" + hostile +
               R"(,"controls":[{"id":"on","kind":"power","value":0,"name":)" + hostile +
               R"(},{"id":"is","kind":"currentTemperature","value":0,"name":)" + hostile +
               R"(},{"id":"x","kind":)" + hostile + R"(,"value":)" + hostile + "}]}";
    };
    Page.Config.SettingsPage = [](const std::string&, const std::string&) { return "/settings"; };
    Put(R"({"version":1,"home":)" + hostile + R"(,"rooms":[{"id":"r","name":)" + hostile +
        R"(}],"accessories":[)" + accessory(R"("a")") + "," + accessory(hostile) + "]}");
    Change("a", "on", 1);
    // Changes to two thermometers bring up the shared graph, here with a span of about 1e308,
    // which still fits in a double.
    Change("a", "is", 1e300);
    Change(R"("'><img src=x>)", "is", -1e308);
    EXPECT_THAT(Text(), HasSubstr("Temperatures"));
    EXPECT_THAT(Page.Get("/home").Body, Not(HasSubstr("<img src=x")));
}

TEST_F(HomePage, ForgetsTheHomeOnTheDiskToo) {
    Put();
    EXPECT_EQ(Page.Post("/home/forget").Headers.Get("Location"), "/home");
    EXPECT_THAT(Text(), HasSubstr("No home yet"));
    EXPECT_THAT(Text(), HasSubstr("can see them. Apps paired to send it Mac paired just now"));
    EXPECT_FALSE(FileHasAHome());
}

TEST_F(HomePage, UnpairsAnAppAndForgetsWhatItSent) {
    const auto other = Page.Store->AddSender("Phone", Page.Config.Now())->Sender.ID;
    Put();
    EXPECT_EQ(Page.Post("/home/apps/nobody/unpair").Headers.Get("Location"), "/home");
    EXPECT_EQ(Page.Logged(), "");
    // The phone has sent nothing, so the Mac's home must outlast it, on the page and on the disk.
    Page.Post("/home/apps/" + other + "/unpair");
    EXPECT_THAT(Text(), HasSubstr("Maple Street"));
    EXPECT_TRUE(FileHasAHome());

    Page.Post("/home/apps/" + App + "/unpair");
    EXPECT_THAT(Text(), HasSubstr("None. An app pairs with this page's password."));
    EXPECT_FALSE(FileHasAHome());
}

}  // namespace
}  // namespace tarnwel::ui::pages
