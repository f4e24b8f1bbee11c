#include "base/options.h"

#include <gtest/gtest.h>

#include "base/text.h"
#include "base/time_text.h"

namespace tarnwel {
namespace {

using namespace std::chrono_literals;

std::vector<std::string> words(std::string_view line) {
    std::vector<std::string> list;
    for (const auto word : Split(line, ' ')) {
        if (!word.empty()) list.emplace_back(word);
    }
    return list;
}

// Shows what a command line gives: the values, the names of the given options, and the words left
// over.
std::string parse(std::string_view line, std::string* printed = nullptr) {
    std::string name = "Lamp";
    int count = 4;
    unsigned port = 5540;
    bool open = true;
    Duration wait = 30s;
    Options options("lamp", {{"name", &name, "its name"},
                             {"count", &count, "how many"},
                             {"port", &port, "UDP port"},
                             {"open", &open, "open it"},
                             {"wait", &wait, "how long"}});
    std::string heard;
    const auto parsed = options.Parse(words(line), [&](std::string_view text) { heard += text; });
    if (printed != nullptr) *printed = heard;
    if (!parsed) return parsed.error().Text();
    const std::vector<std::string> given(options.Given().begin(), options.Given().end());
    return Format("{} {} {} {} {} {} {}", name, count, port, open, DurationText(wait),
                  ListText(given), ListText(options.Rest()));
}

TEST(Options, Parse) {
    const struct {
        const char* line;
        const char* want;
    } cases[] = {
        {"", "Lamp 4 5540 true 30s [] []"},
        {"-name a --count=-3 -port 70000 -open=false -wait 1m30s",
         "a -3 70000 false 1m30s [count name open port wait] []"},
        {"-count 1 -count 2 -open=false -open", "Lamp 2 5540 true 30s [count open] []"},
        {"-name -port -count 1", "-port 1 5540 true 30s [count name] []"},
        {"-name= -open=F a -count 1", " 4 5540 false 30s [name open] [a -count 1]"},
        {"-open false", "Lamp 4 5540 true 30s [open] [false]"},
        {"-count 1 -- -count 2", "Lamp 1 5540 true 30s [count] [-count 2]"},
        {"- -count 2", "Lamp 4 5540 true 30s [] [- -count 2]"},
        {"-name a=b", "a=b 4 5540 true 30s [name] []"},
        {"-name", "-name needs a value"},
        {"-count 1.5", "-count can't be \"1.5\""},
        {"-count 2147483648", "-count can't be \"2147483648\""},
        {"-port -1", "-port can't be \"-1\""},
        {"-open=maybe", "-open can't be \"maybe\""},
        {"-wait 5", "-wait can't be \"5\""},
        {"---count 1", "unknown option ---count"},
        {"-=x", "unknown option -=x"},
        {"-count 1 -c 2", "unknown option -c"},
        {"-count 1 -h -c", "help requested"},
        {"--help", "help requested"},
    };
    for (const auto& c : cases) EXPECT_EQ(parse(c.line), c.want) << c.line;
}

TEST(Options, UsageIsPrintedWithTheDefaults) {
    std::string printed;
    parse("-count 9 -help", &printed);
    EXPECT_EQ(printed,
              "Options of lamp:\n"
              "  -name text\n        its name (default \"Lamp\")\n"
              "  -count number\n        how many (default 4)\n"
              "  -port number\n        UDP port (default 5540)\n"
              "  -open\n        open it (default true)\n"
              "  -wait time\n        how long (default 30s)\n");
    // Systemd repeats a start with a mistyped option every few seconds.
    for (const char* line : {"-count 9", "-count 9 -x"}) {
        parse(line, &printed);
        EXPECT_EQ(printed, "") << line;
    }
}

}  // namespace
}  // namespace tarnwel
