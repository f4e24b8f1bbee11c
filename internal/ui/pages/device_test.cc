/*
 * Drives the device page over a record kept in the fixture as JSON text. The Page callback parses
 * that text at each request and Save overwrites it, so a test can post a form and then compare the
 * whole record. The camera is empty unless a test sets it.
 */
#include <gmock/gmock.h>

#include "tests/kit/page/page.h"

namespace tarnwel::ui::pages {
namespace {

using kit::TextOf;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

// The key is "bell:a/b"; its slash is escaped to stay within one path segment.
constexpr auto path = "/device/bell:a%2Fb";
// The form has a field for the volume but none for the id, and the page drops the list of tones.
// Both must survive a save.
constexpr auto original = R"({"id":7,"volume":3,"tones":[{"name":"a"}]})";

class DeviceTest : public testing::Test {
protected:
    DeviceTest() {
        page.Config.Restart = [] { return Result<void>(); };
        page.Config.Devices = {
            .Page = [this](const std::string& key) -> std::optional<cards::DevicePage> {
                if (key != "bell:a/b") return std::nullopt;
                return cards::DevicePage{
                    .Name = "Bell",
                    .Form = cards::Form{.Fields = {{"volume", "Volume", "", cards::Kind::Int}},
                                        .Lists = {{.Key = "tones", .Fields = {{"name"}}}}},
                    .Values = *json::Parse(record),
                    .Camera = camera};
            },
            .Save = [this](const std::string&, const json::Value& values) -> Result<void> {
                // A refusal that comes from saving, not from reading the field: 12 is a whole
                // number but too high.
                if (values["volume"].Whole() > 11) return Error("too loud");
                record = json::Encode(values);
                return {};
            }};
    }

    std::string record = original;
    std::optional<cards::Camera> camera;
    kit::WebPage page;
};

TEST_F(DeviceTest, SavesOnlyWhatItsFormShows) {
    EXPECT_THAT(page.Get(path).Body,
                AllOf(HasSubstr(Format(R"(action="{}")", path)), HasSubstr(R"(value="3")")));
    // The first of two values counts, without its leading space, and the id is ignored because no
    // field has that name.
    const auto answer = page.Post(path, {{"f.volume", " 5"}, {"f.volume", "6"}, {"f.id", "8"}});
    EXPECT_EQ(record, R"({"id":7,"volume":5,"tones":[{"name":"a"}]})");
    EXPECT_THAT(answer.Body, AllOf(HasSubstr("Saved. Restart the helper"),
                                   HasSubstr(R"(value="5")"), HasSubstr("Restart now")));
    // Unescaped, the slash splits the key in two and no route matches.
    EXPECT_EQ(page.Get("/device/bell:a/b").Status, 404);
    EXPECT_EQ(page.Post("/device/bell:c").Status, 404);
}

TEST_F(DeviceTest, ARefusalKeepsTheRecord) {
    const struct {
        std::string typed;
        const char* error;
        // Each case fails at a later or earlier step: the form rejects a word, Save rejects 12,
        // and the last is too long to be read at all. That one shows the stored 3 because there
        // are no typed values to repeat.
        const char* shown;
    } cases[] = {
        {"loud", R"(Not saved: Volume: "loud" isn't a whole number)", R"(value="loud")"},
        {"12", "Not saved: too loud", R"(value="12")"},
        {std::string(65536, '1'), "Not saved: ", R"(value="3")"},
    };
    for (const auto& c : cases) {
        const auto answer = page.Post(path, {{"f.volume", c.typed}});
        EXPECT_THAT(TextOf(answer), AllOf(HasSubstr(c.error), Not(HasSubstr("Restart now"))));
        EXPECT_THAT(answer.Body, HasSubstr(c.shown));
        EXPECT_EQ(record, original);
    }
}

TEST_F(DeviceTest, ShowsTheSettingsInTheCamera) {
    // Without a camera there is neither a card on the page nor anything to read from.
    EXPECT_THAT(TextOf(page.Get(path)), Not(HasSubstr("In the camera")));
    EXPECT_EQ(page.Post("/camera/bell:a%2Fb/read").Status, 404);

    // Serves as both Read and Write, whose further arguments differ, hence the generic parameters.
    const auto answer = [](const Context&, const auto&...) {
        return cards::CameraAnswer{.Settings = {{.Key = "led", .Label = "Light"}}};
    };
    camera = {.Key = "bell:a/b", .Read = answer, .Write = answer};
    EXPECT_THAT(page.Get(path).Body, HasSubstr(R"(hx-post="/camera/bell:a%2Fb/read")"));
    // The second form is that of pages opened before an update.
    for (const std::string form : {"/camera/bell:a%2Fb", "/device/bell:a%2Fb/camera"}) {
        // Whichever address was used, the form that comes back must post to the present one.
        EXPECT_THAT(page.Post(form + "/read").Body,
                    AllOf(HasSubstr("Light"), HasSubstr(R"(hx-post="/camera/bell:a%2Fb")")));
        EXPECT_THAT(TextOf(page.Post(form)), HasSubstr("Saved in the camera."));
    }
}

}  // namespace
}  // namespace tarnwel::ui::pages
