/*
 * Checks how saved settings are written, read back and laid over the running values, and which
 * values count as valid. The fixture keeps a config.json in a temporary folder and stands in for a
 * running program with a few values set. Save goes through SaveValues, as the page would, and Next
 * through LoadSettings and Apply, as a start would. The last two tests need no file and look at
 * Values alone.
 */
#include "internal/ui/settings.h"

#include <gtest/gtest.h>

#include "base/join.h"
#include "base/text.h"
#include "tests/kit/folder.h"
#include "tests/kit/log.h"
#include "tests/kit/octets.h"

namespace tarnwel::ui {
namespace {

struct SavedSettings : testing::Test {
    kit::Log Log;
    kit::TemporaryFolder Folder{kit::TemporaryFolder::Place::Memory};
    std::string Path = Folder / "config.json";
    Values Running;

    // Numbers is 3 here and 0 by default, so a test can tell a running value that was kept from a
    // default filled in.
    void SetUp() override {
        Running.Name = "Helper";
        Running.Timers = 16;
        Running.Numbers = 3;
    }

    // The faults of the file that was there.
    std::string Save(const Values& values, const std::vector<std::string>& options) {
        // An empty text means the old file had no faults; a failed save shows up as a text too, so
        // one comparison covers both.
        const auto faults = SaveValues(Folder.Path(), values, options, Log.Print());
        return faults ? JoinTexts(*faults, ", ") : "failed: " + faults.error().Text();
    }
    Values Next(const std::set<std::string>& given) {
        return LoadSettings(Path)->Apply(Running, given).Values;
    }
};

// Without a file, an option that wasn't given falls back to its default: numbers goes from the
// running 3 to 0, and stays 3 once it is given.
TEST_F(SavedSettings, FillInForOptionsThatWerentGiven) {
    EXPECT_EQ(Next({}).Timers, 16);
    EXPECT_EQ(Next({}).Numbers, 0);
    EXPECT_EQ(Next({"numbers"}).Numbers, 3);

    // Text after the closing brace doesn't spoil the object before it, and the blank and line
    // break around the address are trimmed.
    Folder.Write("config.json", R"({"timers":0,"name":"Home","ntfy":" https://a.test/t\n",
                                    "ntfy_token":"x ","camera_picture_minutes":7} and the rest)");
    const auto values = Next({"name", "ntfy-token-file"});
    EXPECT_EQ(values.Timers, 0);
    EXPECT_EQ(values.Name, "Helper");
    // The saved token is passed over because its option was given, so the running empty one adds
    // nothing to the address.
    EXPECT_EQ(values.Ntfy + values.NtfyToken, "https://a.test/t");
    EXPECT_EQ(values.CameraPicture, 7);
}

TEST_F(SavedSettings, AreWrittenByOption) {
    Running.Hooks = 2;
    // The file's order is fixed, whatever the order of this list. "lights" is no setting and
    // leaves no trace, while an empty text and a false are written out.
    EXPECT_EQ(Save(Running, {"bridge", "hooks", "numbers", "ntfy", "lights"}), "");
    Running.Hooks = 0;
    Running.Name = "Unsaved";
    // Saving hooks as 0 takes its member out again. The changed name isn't listed, so it must not
    // reach the file.
    EXPECT_EQ(Save(Running, {"hooks", "timers"}), "");
    EXPECT_EQ(Folder.Read("config.json"), R"({
  "timers": 16,
  "numbers": 3,
  "ntfy": "",
  "bridge": false
}
)");
    EXPECT_EQ(Log.Text(), "");
}

// In the first case dates keeps its readable 3 and the mistyped hooks gets the running 2. In the
// second nothing is readable, so the counts all come from the running values.
TEST_F(SavedSettings, ADamagedFileIsKeptAside) {
    const struct {
        std::string text;
        const char* fault;
        const char* left;
    } cases[] = {
        {R"({"timers":5,"lamps":1,"hooks":"many","dates":3})",
         R"(hooks: a text where a whole number belongs, unknown setting "lamps")",
         "{\n  \"timers\": 16,\n  \"dates\": 3,\n  \"hooks\": 2\n}\n"},
        {R"([{"timers":5}])", "config.json: not a JSON object",
         "{\n  \"timers\": 16,\n  \"alerts\": 0,\n  \"dates\": 0,\n  \"numbers\": 3,\n"
         "  \"hooks\": 2\n}\n"},
    };
    Running.Hooks = 2;  // a home has them
    for (const auto& c : cases) {
        Folder.Write("config.json", c.text);
        // SaveCount refuses a damaged file and leaves it untouched; SaveValues is what sets it
        // aside and writes a new one.
        EXPECT_NE(kit::Show(SaveCount(Folder.Path(), "timers", 20)), "ok");
        EXPECT_EQ(Folder.Read("config.json"), c.text);
        EXPECT_EQ(Save(Running, {"timers"}), c.fault);
        EXPECT_EQ(Folder.Read("config.json.bad"), c.text);
        EXPECT_EQ(Folder.Read("config.json"), c.left);
        EXPECT_TRUE(Log.Take().ends_with("; kept as config.json.bad\n"));
    }
}

TEST_F(SavedSettings, LeaveOutOnlyWhatDoesNotFit) {
    Folder.Write("config.json", R"({"timers":20,"tz":"Mars/Olympus","ntfy":"nonsense",)"
                                R"("ntfy_token":"x","dates":50,"bridge":true})");
    const auto next = LoadSettings(Path)->Apply(Running, {"dates"});
    // Starting from the running values also checks that the other fields didn't move. Dates stays
    // as it runs because it was given, so its saved 50 isn't even reported.
    auto want = Running;
    want.Timers = 20;
    want.Bridge = true;
    want.Numbers = 0;
    want.HistoryHours = UsualHistoryHours;
    EXPECT_EQ(next.Values, want);
    // The token is left out along with the address, since a token needs a topic and none is
    // running either.
    EXPECT_EQ(JoinTexts(next.LeftOut, " ", &Problems::value_type::first),
              "ntfy ntfy-token-file tz");
}

TEST_F(SavedSettings, CountsAreOnlyRaised) {
    const auto save = [&](const char* option, int count) {
        return kit::Show(SaveCount(Folder.Path(), option, count));
    };
    EXPECT_EQ(save("timers", 24), "ok");
    // A lower count is no error: 20 after 24 reports success and leaves 24 in the file.
    EXPECT_EQ(save("timers", 20), "ok");
    EXPECT_EQ(save("sensors", 1), "ok");
    EXPECT_EQ(save("lights", 1), "no count \"lights\"");
    // This one is a setting, but not a count, so it is refused just like an unknown name.
    EXPECT_EQ(save("bridge-port", 1), "no count \"bridge-port\"");
    EXPECT_EQ(Folder.Read("config.json"), "{\n  \"timers\": 24,\n  \"sensors\": 1\n}\n");
}

TEST(Values, Check) {
    const struct {
        std::function<void(Values&)> change;
        const char* want;
    } cases[] = {
        {[](Values& values) { values.TimeZone = "Europe/Paris"; }, ""},
        {[](Values& values) { values.Name = std::string(33, 'n'); },
         "name: The name is 1 to 32 bytes."},
        {[](Values& values) { values.TimeZone = "Local"; },
         "tz: Not a time zone this computer knows, such as America/Los_Angeles."},
        {[](Values& values) { values.Dates = 50; }, "dates: 0 to 49."},
        {[](Values& values) { values.Counters = 25; }, "counters: 0 to 24."},
        {[](Values& values) { values.Ntfy = "https://a.test/topic?x=1"; }, ""},
        {[](Values& values) { values.Ntfy = "https://a.test//?topic"; },
         "ntfy: A topic URL such as https://ntfy.sh/your-topic."},
        {[](Values& values) { values.Ntfy = "ftp://a.test/topic"; },
         "ntfy: A topic URL such as https://ntfy.sh/your-topic."},
        {[](Values& values) { values.NtfyToken = "x"; },
         "ntfy-token-file: A token needs a topic URL."},
        {[](Values& values) { values.NtfyToken = "x\n"; }, "ntfy-token-file: Not a token."},
        {[](Values& values) { values.BridgePort = 65536; },
         "bridge-port: 0 to 65535; 0 picks a free port at each start, which Home doesn't like."},
        {[](Values& values) { values.CameraPicture = -1; }, "camera-picture: 0 to 60 minutes."},
        {[](Values& values) { values.HistoryHours = 169; },
         "history-hours: 1 to 168 hours (a week)."},
    };
    for (const auto& c : cases) {
        // Each case changes one field of fresh defaults, so a second message in the joined text
        // would mean that the defaults themselves don't fit.
        auto values = DefaultValues();
        c.change(values);
        std::string problems;
        for (const auto& [option, problem] : values.Check()) problems += option + ": " + problem;
        EXPECT_EQ(problems, c.want);
    }
}

TEST(Values, History) {
    // Zero and below mean the usual 48 hours, 6 is taken as it is, and 500 is cut to 168.
    for (const auto& [hours, want] : {std::pair{-5, 48}, {0, 48}, {6, 6}, {500, 168}}) {
        Values values;
        values.HistoryHours = hours;
        EXPECT_EQ(values.History(), std::chrono::hours(want)) << hours;
    }
}

}  // namespace
}  // namespace tarnwel::ui
