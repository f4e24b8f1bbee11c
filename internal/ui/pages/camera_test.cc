/*
 * Posts to the pages of two test cameras and checks the answer, the log and what reached the
 * camera. cam:a has only a key; the callbacks of cam:b return what the test put in `answer` or
 * `seen`, and note in `asked` or `written` what they were told. They look at those fields when
 * they run, so a change between two requests counts for the second.
 */
#include <gmock/gmock.h>

#include "tests/kit/page/page.h"

namespace tarnwel::ui::pages {
namespace {

using cards::CameraAnswer;
using cards::CameraLook;
using cards::CameraValues;
using cards::Control;
using kit::TextOf;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

// The page keeps this order: the heading A comes twice, around B.
const std::vector<cards::CameraSetting> settings{
    {.Key = "led", .Group = "A", .Label = "Light", .Value = "1"},
    {.Key = "level", .Group = "B", .Label = "Level", .Kind = Control::Number, .Min = 1, .Max = 9},
    {.Key = "clock", .Group = "A", .Label = "Set the clock", .Kind = Control::Action},
};

class CameraTest : public testing::Test {
protected:
    CameraTest() {
        page.Config.Cameras = {{.Key = "cam:a"}, {.Key = "cam:b"}};
        page.Config.Cameras[1] = {
            .Key = "cam:b",
            .Name = "Gate",
            .Read =
                [this](const Context& context) {
                    // This is CameraTimeout written out, so a change of the constant fails here.
                    EXPECT_EQ(context.Deadline(), page.Clock.Now().Mono + std::chrono::seconds(90));
                    return answer;
                },
            .Write =
                [this](const Context&, const CameraValues& values) {
                    written = values;
                    return answer;
                },
            .Look = [this](const Context&) { return seen; },
            .Turn =
                [this](const Context&, cards::Direction way, cards::Stride stride) {
                    // Left is the one direction told apart. The stride is noted as its number: 2
                    // for large, 0 for small.
                    const bool left = way == cards::Direction::Left;
                    return did(Format("turn {} {}", left ? "left" : "elsewhere",
                                      static_cast<int>(stride)));
                },
            .GoTo = [this](const Context&, int view) { return did(Format("go to {}", view)); },
            .Save = [this](const Context&, const std::string& name) { return did("save " + name); },
        };
    }

    CameraLook did(std::string what) {
        asked = std::move(what);
        return seen;
    }

    CameraAnswer answer{.Settings = settings};
    // FF D8 is /9g= in base64, which PansAndTilts looks for. The one view has the number 2, so 0
    // names none.
    CameraLook seen{.Picture = {0xff, 0xd8}, .Views = {{2, "Path"}}};
    std::string asked;
    CameraValues written;
    // Declared last, so it is destroyed first, while the fields that its callbacks use still
    // exist.
    kit::WebPage page;
};

TEST_F(CameraTest, ReadsSettings) {
    EXPECT_THAT(TextOf(page.Post("/camera/cam:b/read")),
                HasSubstr("A Light B Level From 1 to 9. A Set the clock"));
    answer.Failure = Error("asleep");
    EXPECT_THAT(TextOf(page.Post("/camera/cam:b/read")),
                HasSubstr("Couldn't reach the camera: asleep A Light"));
    // Failure is still set. With no settings to show, the block offers to ask again at the same
    // address.
    answer.Settings.clear();
    EXPECT_THAT(page.Post("/camera/cam:b/read").Body,
                AllOf(HasSubstr("Try again"), HasSubstr(R"(hx-post="/camera/cam:b/read")")));
    // With two cameras, 2 is one past the end. 4294967296 is 2^32, which would become 0 and find
    // cam:a if it were cut to 32 bits.
    for (const char* path : {"/camera/2", "/camera/-1", "/camera/Gate", "/camera/4294967296"}) {
        EXPECT_EQ(page.Get(path).Status, 404) << path;
    }
}

// led comes as 2 in the address, then as 0 and 1 in the form, and the camera must get 1. In the
// third case a refused setting and a failure come together, and the failure is what is shown and
// logged.
TEST_F(CameraTest, WritesTheLastValueOfEachName) {
    const struct {
        CameraAnswer answer;
        const char* shown;
        const char* logged;
    } cases[] = {
        {{settings}, "Saved in the camera. A", "ui: Gate settings changed by 192.168.1.50\n"},
        {{settings, {"x", "y"}},
         "Some changes didn't take: x y A",
         "changed by 192.168.1.50, but: [x y]\n"},
        {{settings, {"x"}, Error("gone")},
         "Couldn't change the camera's settings: gone A",
         "ui: Gate settings: gone\n"},
    };
    for (const auto& c : cases) {
        answer = c.answer;
        EXPECT_THAT(TextOf(page.Post("/camera/cam:b?led=2", {{"led", "0"}, {"led", "1"}})),
                    testing::StartsWith(c.shown));
        EXPECT_THAT(page.Logged(), HasSubstr(c.logged));
        EXPECT_EQ(written, (CameraValues{{"led", "1"}}));
    }
}

// led ends as 1 and was 1, so it is dropped although a 0 came first. level went from 2 to 3 and
// clock from empty to 1, so both are written. The was: fields themselves don't reach the camera.
TEST_F(CameraTest, WritesOnlyWhatWasChangedOnThePage) {
    page.Post("/camera/cam:b", {{"led", "0"},
                                {"led", "1"},
                                {"was:led", "1"},
                                {"level", "3"},
                                {"was:level", "2"},
                                {"clock", "1"},
                                {"was:clock", ""}});
    EXPECT_EQ(written, (CameraValues{{"clock", "1"}, {"level", "3"}}));
}

// An unknown step counts as small, but an unknown direction or view is refused before the camera
// is asked. 4294967298 is 2^32 + 2 and would pass for view 2 if it were cut to 32 bits.
TEST_F(CameraTest, PansAndTilts) {
    const struct {
        const char* what;
        http::Form form;
        const char* asked;
        int status;
        const char* shown;
    } cases[] = {
        {"look", {}, "", 200, R"(src="data:image/jpeg;base64,/9g=")"},
        {"turn", {{"dir", "left"}, {"step", "large"}}, "turn left 2", 200, R"("large" checked)"},
        {"turn", {{"dir", "up"}, {"step", "huge"}}, "turn elsewhere 0", 200, R"("small" checked)"},
        {"turn", {{"dir", "back"}}, "", 400, "no such direction"},
        {"view", {{"view", "2"}}, "go to 2", 200, "Turned to Path."},
        {"view", {{"view", "0"}}, "", 400, "no such view"},
        {"view", {{"view", "4294967298"}}, "", 400, "no such view"},
        {"save", {{"name", " Pond "}}, "save Pond", 200, "Saved Pond in the camera."},
        {"zoom", {}, "", 404, ""},
    };
    for (const auto& c : cases) {
        // A refused case must leave this empty; otherwise the command of an earlier case would
        // still be here.
        asked.clear();
        const auto got = page.Post(Format("/camera/cam:b/ptz/{}", c.what), c.form);
        EXPECT_EQ(got.Status, c.status) << c.what;
        EXPECT_THAT(got.Body, HasSubstr(c.shown));
        EXPECT_EQ(asked, c.asked);
    }
}

TEST_F(CameraTest, ShowsWhatIsLeftAfterAFailure) {
    const auto save = [&] { return TextOf(page.Post("/camera/cam:b/ptz/save")); };
    seen = {.Views = {{2, "Path"}}, .Failure = Error("busy")};
    EXPECT_THAT(save(), AllOf(HasSubstr("Couldn't do that: busy"), HasSubstr("Saved views: Path"),
                              Not(HasSubstr("in the camera."))));
    seen.Views.clear();
    EXPECT_THAT(save(), HasSubstr("Couldn't do that: busy Try again"));
    // Assigning a whole new look also drops the failure set above.
    seen = {.Fixed = true};
    EXPECT_EQ(TextOf(page.Post("/camera/cam:b/ptz/look")), "This camera doesn't turn.");
    EXPECT_THAT(page.Logged(), Not(HasSubstr("view saved")));
}

TEST_F(CameraTest, OneThatCannotTurnHasOnlySettings) {
    for (const char* path : {"/camera/cam:a", "/camera/0"}) {  // older links have its number
        EXPECT_THAT(TextOf(page.Get(path)),
                    AllOf(HasSubstr("show its settings"), Not(HasSubstr("Where it looks"))));
    }
    // cam:a has no callbacks, so there is nothing to ask.
    EXPECT_EQ(page.Post("/camera/cam:a/ptz/look").Status, 404);
}

}  // namespace
}  // namespace tarnwel::ui::pages
