/*
 * Drives the file editor through whole pages: requests go in, and the tests look at the answers,
 * the log and the file on the disk. The fixture saves the same small file before each test, with a
 * secret, a number and a value that the form has no field for. The cases cover what an edit must
 * preserve, when a save is refused, and how odd or very large texts fare.
 */
#include "internal/ui/form/file.h"

#include <gmock/gmock.h>

#include <regex>

#include "internal/ui/pages/pages.h"
#include "tests/kit/page/page.h"

namespace tarnwel::ui::pages {
namespace {

using cards::Kind;
using kit::TextOf;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

constexpr auto path = "/files/lamp.json";
constexpr auto original = R"({"key": "s3cret", "port": 80, "zone": 1.0})";

class FileTest : public testing::Test {
protected:
    FileTest() {
        page.Config.Files = {{
            .Name = "lamp.json",
            .Secrets = {"key"},
            .Form = cards::Form{.Fields = {{"key", "Key", "", Kind::Secret},
                                           {"port", "Port", "", Kind::Int}}},
        }};
        page.Folder.Write("bridge/lamp.json", original);
    }

    // Reads the file itself, so a test sees what was saved and not what a page claims.
    std::string stored() const { return page.Folder.Read("bridge/lamp.json"); }

    kit::WebPage page;
};

TEST_F(FileTest, TheSecretSurvivesBothEditorsAndIsNeverShown) {
    const auto marked = Format(R"({{"key": "{}", "port": 81, "zone": 1.0}})", form::Marker);
    // The list is evaluated from left to right: the JSON editor takes the port from 80 to 81, then
    // the form takes it to 82. The form post says nothing of the key, and the key stays.
    for (const auto& answer : {page.Get(path), page.Get("/files/lamp.json?view=json"),
                               page.Post(path, {{"action", "save"}, {"text", marked}}),
                               page.Post(path, {{"action", "form"}, {"f.port", "82"}})}) {
        EXPECT_THAT(answer.Body, AllOf(HasSubstr("leave"), Not(HasSubstr("s3cret"))));
    }
    // The form has no field for zone, which must stay 1.0 and not become 1.
    EXPECT_EQ(stored(), "{\n  \"key\": \"s3cret\",\n  \"port\": 82,\n  \"zone\": 1.0\n}\n");
    EXPECT_THAT(page.Logged(), AllOf(HasSubstr("ui: lamp.json saved\n"),
                                     HasSubstr("ui: lamp.json saved from the form\n")));
}

TEST_F(FileTest, AListCanBeBoxesToTick) {
    cards::Field rooms{.Key = "rooms", .Label = "Rooms", .Kind = Kind::Lines};
    rooms.Choices = [] { return std::vector<cards::Option>{{"a", "Attic"}, {"b", "Bath"}}; };
    page.Config.Files[0].Form = cards::Form{.Fields = {rooms}};
    page.Folder.Write("bridge/lamp.json", R"({"rooms":["x","b"]})");
    const auto shown = page.Get(path);
    // Saved entries come first, in their saved order, then the choices that aren't ticked. No
    // choice has the value x, so it appears as itself.
    EXPECT_THAT(TextOf(shown), HasSubstr("Rooms x Bath Attic"));
    EXPECT_THAT(shown.Body, AllOf(HasSubstr(R"(value="b" checked)"), HasSubstr(R"(value="a" >)")));

    // The page was opened with x and b. Now x stays, a is added, and b drops out because it isn't
    // posted.
    http::Form posted{{"action", "form"}, {"was:f.rooms", "x\nb"}, {"f.rooms", "x"}};
    posted.Add("f.rooms", "a");
    page.Post(path, posted);
    EXPECT_EQ(stored(), "{\n  \"rooms\": [\n    \"x\",\n    \"a\"\n  ]\n}\n");
}

TEST_F(FileTest, ARefusalKeepsTheFileAndTheTypedText) {
    const struct {
        http::Form form;
        const char* error;
        const char* kept;
    } cases[] = {
        {{{"text", "</textarea>"}}, "Not saved: not valid JSON", "\n&lt;/textarea&gt;</textarea>"},
        {{{"text", Format(R"({{"key":"{} #2"}})", form::Marker)}},
         "stands where no secret is saved",
         "keep it) #2"},
        {{{"action", "form"}, {"f.port", "007"}},
         R"(Not saved: Port: "007" isn't a whole number)",
         R"(value="007")"},
        {{{"action", "form"}, {"f.port", std::string(4 * form::MaxFileSize, '1')}},
         "Not saved: the file is too big",
         ""},
    };
    // No case may change the file, so they can share it. An empty `kept` matches any body: the
    // oversized post is checked for its message and the file alone.
    for (const auto& c : cases) {
        const auto answer = page.Post(path, c.form);
        EXPECT_THAT(TextOf(answer), HasSubstr(c.error));
        EXPECT_THAT(answer.Body, HasSubstr(c.kept));
        EXPECT_EQ(stored(), original) << c.error;
    }
}

TEST_F(FileTest, DoesNotUndoWhatWasSavedSinceThePageWasOpened) {
    const auto save = [&](const http::Response& opened, const char* text) {
        std::smatch shown;
        std::regex_search(opened.Body, shown, std::regex(R"re(name="was:text" value="(\w+)")re"));
        return page.Post(path, {{"action", "save"}, {"text", text}, {"was:text", shown.str(1)}});
    };
    const auto old = page.Get("/files/lamp.json?view=json");
    page.Post(path, {{"action", "form"}, {"f.port", "82"}});
    // The form has saved since `old` was opened, so the value from that page no longer fits. The
    // refusal carries a new one, with which the second save goes through.
    const auto refused = save(old, "{}");
    EXPECT_THAT(TextOf(refused), HasSubstr("Save again to replace it."));
    EXPECT_THAT(stored(), HasSubstr("82"));
    EXPECT_THAT(TextOf(save(refused, "{}")), HasSubstr("Saved."));
    EXPECT_EQ(stored(), "{}\n");
}

TEST_F(FileTest, TakesTheLargestFileHoweverItIsEncoded) {
    // The quotes and braces make exactly MaxFileSize octets. Sent as %22 and %7B, each takes
    // three, which leaves 1024 of MaxFilePostSize for the other fields.
    const auto text = '"' + std::string(form::MaxFileSize - 2, '{') + '"';
    page.Post(path, {{"action", "save"}, {"text", text}});
    EXPECT_TRUE(stored() == text + '\n');
}

TEST_F(FileTest, AFileThatIsNoObjectOpensInTheTextEditorAndCanBeRemoved) {
    page.Folder.Write("bridge/lamp.json", "[1]");
    EXPECT_THAT(TextOf(page.Get(path)),
                AllOf(HasSubstr("fix it here first."), HasSubstr("[1]"), HasSubstr("Remove")));
    EXPECT_THAT(TextOf(page.Post(path, {{"action", "form"}})), HasSubstr("use the JSON editor."));
    EXPECT_EQ(stored(), "[1]");

    EXPECT_THAT(
        page.Post(path, {{"action", "delete"}}).Body,
        AllOf(HasSubstr("lamp.json is gone."), HasSubstr("No file yet"), Not(HasSubstr("Remove"))));
    // The name decodes to ../ui.json, which isn't a configured file.
    EXPECT_EQ(page.Get("/files/..%2Fui.json").Status, 404);
}

}  // namespace
}  // namespace tarnwel::ui::pages
