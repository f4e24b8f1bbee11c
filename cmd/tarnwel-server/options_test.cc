/*
 * Tests how options arise from a command line, from saved settings and from the last run's counts,
 * and how the arguments for a restart are made. The command-line cases compare one text for each
 * line, whether it is an error, printed output or the chosen options. The cases with saved
 * settings share a fixture that writes config.json into a temporary state directory and then calls
 * parse and applySettings in the order the server needs.
 */
#include "cmd/tarnwel-server/options.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "base/text.h"
#include "tests/kit/folder.h"
#include "tests/kit/log.h"
#include "tests/kit/octets.h"

namespace tarnwel {
namespace {

std::vector<std::string> words(std::string_view text) {
    const auto list = Words(text);
    return {list.begin(), list.end()};
}

// The chosen options, or how it ended, after whatever was printed.
std::string outcome(std::string_view arguments) {
    std::string printed;
    const auto chosen = parse(words(arguments), [&](std::string_view text) { printed += text; });
    // An error comes first, then the empty optional that means something was printed instead of
    // chosen.
    if (!chosen) return chosen.error().Text();
    if (!*chosen) return printed;
    return "dir " + (*chosen)->dir + " ui " + (*chosen)->uiAddr;
}

TEST(Options, AreCheckedInOrder) {
    // The default directory is derived from HOME each time an options value is made, so it must be
    // set before the first case.
    setenv("HOME", "/home/ann", 1);
    // Lines with two faults show which check comes first. Only the lowercase "off" turns the page
    // off; "OFF" is kept as an address. "-name= " ends at the space and so gives an empty name,
    // and the long name has 33 bytes, one too many.
    const struct {
        const char* arguments;
        const char* want;
    } cases[] = {
        {"", "dir /home/ann/.tarnwel-server ui :8750"},
        {"-ui off -dir /x", "dir /x ui "},
        {"-ui OFF -dir /x", "dir /x ui OFF"},
        {"-group team.helper",
         "dir /home/ann/Library/Group Containers/team.helper/helper ui :8750"},
        {"-group a -dir b", "-dir and -group are either-or"},
        {"-group ..", "bad -group \"..\""},
        {"-group a/b", "bad -group \"a/b\""},
        {"-version", "1.0.359\n"},
        {"-version now", "unexpected arguments: [now]"},
        {"-port 0", "bad port"},
        {"-port 70000", "bad port"},
        {"-api :1", "-api and -api-token-file go together"},
        {"-api-token-file x", "-api and -api-token-file go together"},
        {"-open", "-open needs -pin"},
        {"-bridge-port 0 -ui off -dir /x", "dir /x ui "},
        {"-bridge-port 65536", "bad -bridge-port"},
        {"-name= ", "the name must be 1 to 32 bytes"},
        {"-name 123456789012345678901234567890123", "the name must be 1 to 32 bytes"},
        {"-discover -ui off", "-discover needs -api or -ui"},
        {"-ntfy-token-file x", "-ntfy-token-file needs -ntfy"},
        {"-camera-picture 61", "-camera-picture is 0 to 60 minutes"},
        {"-history-hours 0", "-history-hours is 1 to 168"},
        {"-timers 50", "-timers, -alerts and -dates are 0 to 49"},
        {"-counters -1", "-counters is 0 to 24"},
        {"-modes 10 -sensors 50", "-modes is 0 to 9"},
        {"-tz Mars/Olympus", "-tz: unknown time zone Mars/Olympus"},
    };
    for (const auto& c : cases) EXPECT_EQ(outcome(c.arguments), c.want) << c.arguments;
}

struct SavedOptions : testing::Test {
    kit::TemporaryFolder Folder{kit::TemporaryFolder::Place::Memory};
    kit::Log Log;

    options Start(const std::string& arguments, const std::string& saved) {
        Folder.Write("config.json", saved);
        auto chosen = parse(words("-dir " + Folder.Path() + " " + arguments), {});
        EXPECT_TRUE(chosen) << chosen.error();
        // Drops what an earlier start in the same test has logged.
        Log.Take();
        applySettings(**chosen, Log.Print());
        return **chosen;
    }
    std::string Counts(const std::string& arguments, const std::string& saved) {
        const auto now = Start(arguments, saved).settings;
        return Format("{} timers, {} hooks", now.Timers, now.Hooks);
    }
};

TEST_F(SavedOptions, NoCountFallsBecauseItCannotBeRead) {
    // The last run had 20 timers and 3 hooks; this file lies in the same folder that Start passes
    // as -dir.
    Folder.Write("state.json", R"({"Counts":{"timers":20,"hooks":3}})");
    // A readable count may fall, as 18 timers do. A text, a null or the 200 that is out of range
    // counts as lost, so the last run's number returns. Hooks that are simply absent aren't lost
    // and take their default of 0, even next to a bad time zone. The last line is cut off, so both
    // counts are lost.
    const struct {
        const char* saved;
        const char* want;
    } cases[] = {
        {R"({"timers":18})", "18 timers, 0 hooks"},
        {R"({"timers":18,"hooks":"3"})", "18 timers, 3 hooks"},
        {R"({"timers":"18","hooks":4})", "20 timers, 4 hooks"},
        {R"({"timers":null,"hooks":null})", "20 timers, 3 hooks"},
        {R"({"timers":200,"tz":"Mars/Olympus"})", "20 timers, 0 hooks"},
        {R"({"timers":18,)", "20 timers, 3 hooks"},
    };
    for (const auto& c : cases) EXPECT_EQ(Counts("", c.saved), c.want) << c.saved;
    // The file is unreadable, but -timers was given, so 4 stands against the last run's 20. The
    // hooks weren't given and go back to 3.
    EXPECT_EQ(Counts("-timers 4", "["), "4 timers, 3 hooks");
}

TEST_F(SavedOptions, CountWhereNoneWasGiven) {
    const auto started = Start("-timers 20 -ntfy https://a.test/t -ntfy-token-file file",
                               R"({"timers":4,"alerts":5,"ntfy_token":"saved","bridge_port":-1,)"
                               R"("history_hours":0})");
    // The flag's 20 wins over the saved 4, while the alerts, which have no flag here, come from
    // the file.
    EXPECT_EQ(started.settings.Timers, 20);
    EXPECT_EQ(started.settings.Alerts, 5);
    // The saved token isn't taken, as -ntfy and -ntfy-token-file are given.
    EXPECT_EQ(started.settings.NtfyToken, "");
    // The saved -1 ends up as 0, and the 0 hours below as 48. Neither is reported: the log stays
    // empty.
    EXPECT_EQ(started.settings.BridgePort, 0);
    EXPECT_EQ(started.settings.HistoryHours, 48);
    EXPECT_EQ(Log.Text(), "");
}

TEST_F(SavedOptions, OnlyThoseThatDoNotFitAreLeftOut) {
    const auto started =
        Start("-ui off", R"({"timers":4,"hooks":"many","tz":"Mars/Olympus","discover":true})");
    EXPECT_EQ(started.settings.Timers, 4);
    EXPECT_EQ(started.settings.TimeZone, "");
    // The page is off and there's no API, so discovery is dropped although its saved value is
    // readable.
    EXPECT_FALSE(started.settings.Discover);
    // The order is fixed: first values of the wrong type, then those that don't fit, and discovery
    // last.
    EXPECT_EQ(Log.Text(),
              "config.json: left out hooks: a text where a whole number belongs\n"
              "config.json: left out tz: Not a time zone this computer knows, such as "
              "America/Los_Angeles.\n"
              "config.json: left out discover: it needs -api or -ui\n");
    // The valid "timers":4 in front of the break isn't used either; the default of 16 stays.
    EXPECT_EQ(Start("", R"({"timers":4,)").settings.Timers, 16);
    // The middle is the reader's own message, so only the two ends are compared.
    EXPECT_TRUE(Log.Text().starts_with("config.json: ") &&
                Log.Text().ends_with("; using the flags alone\n"))
        << Log.Text();
}

TEST(Restart, NeverResetsAgain) {
    // The third line gains "-reset=false", and the fourth, which is its result, stays as it is.
    // The addition goes in front of a "--" that ends the options. After "-name --" it goes to the
    // end, because there "--" is the name and -reset is still an option.
    const struct {
        const char* arguments;
        const char* want;
    } cases[] = {
        {"server", "server"},
        {"server -v", "server -v"},
        {"server -reset -v", "server -reset -v -reset=false"},
        {"server -reset -v -reset=false", "server -reset -v -reset=false"},
        {"server -reset --", "server -reset -reset=false --"},
        {"server -name -- -reset", "server -name -- -reset -reset=false"},
        {"server -nonsense", "server -nonsense -reset=false"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(ListText(restartArgs(words(c.arguments))), "[" + std::string(c.want) + "]");
    }
}

}  // namespace
}  // namespace tarnwel
