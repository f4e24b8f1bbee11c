/*
 * Feeds log text in pieces and checks which lines come out, and with which numbers. The helper
 * text puts a whole result into one string, so that one comparison covers the lines, their order
 * and Last.
 */
#include "internal/ui/logs.h"

#include <gtest/gtest.h>

#include "base/text.h"
#include "tests/kit/clock.h"

namespace tarnwel::ui {
namespace {

std::string text(const Logs::Found& found) {
    std::string all;
    for (const auto& line : found.Lines) all += Format("{}:{} ", line.Seq, line.Text);
    return all + Format("last {}", found.Last);
}

TEST(Logs, JoinsPiecesToLines) {
    kit::FakeClock clock;
    Logs logs(10, clock);
    logs.Write("one");
    EXPECT_EQ(text(logs.Since(0)), "last 0");
    clock.Advance(std::chrono::seconds(1));
    logs.Write(" more\r\r\n\n\r\na\rb\nrest");
    // Carriage returns go only at the end of a line, an empty line takes a number too, and "rest"
    // still waits for its line end.
    EXPECT_EQ(text(logs.Since(0)), "1:one more 2: 3: 4:a\rb last 4");
    EXPECT_EQ(logs.Since(0).Lines[0].At, clock.Now().Wall) << "when its end came";
}

TEST(Logs, LongLinesAreCutAlikeInAnyPieces) {
    kit::FakeClock clock;
    const std::string line = std::string(4095, 'x') + "yz" + std::string(900, 'z') + "\r\n";
    // The line has 4999 octets: with 4096 the first piece ends exactly at the limit, and 5000
    // sends everything at once.
    for (const size_t piece : {1, 7, 4096, 5000}) {
        Logs logs(10, clock);
        for (size_t i = 0; i < line.size(); i += piece) logs.Write(line.substr(i, piece));
        ASSERT_EQ(logs.Since(0).Lines.size(), 1U);
        EXPECT_EQ(logs.Since(0).Lines[0].Text, std::string(4095, 'x') + "y") << piece;
    }
}

TEST(Logs, KeepsTheNewest) {
    kit::FakeClock clock;
    Logs logs(3, clock);
    for (int i = 1; i <= 5; i++) logs.Write(Format("Line {}\n", i));
    EXPECT_EQ(text(logs.Since(0)), "3:Line 3 4:Line 4 5:Line 5 last 5");
    EXPECT_EQ(text(logs.Since(4)), "5:Line 5 last 5");
    EXPECT_EQ(text(logs.Since(9)), "last 5");
    EXPECT_EQ(text(logs.Since(0, {}, 2)), "4:Line 4 5:Line 5 last 5");
    const auto isFourth = [](const Line& line) { return line.Text == "Line 4"; };
    EXPECT_EQ(text(logs.Since(0, isFourth, 1)), "4:Line 4 last 5");
}

TEST(Logs, Problems) {
    const struct {
        const char* line;
        bool want;
    } cases[] = {
        {"kasa: Couldn't reach the plug", true},
        {"done without errors", true},
        {"can\xE2\x80\x99t", false},
        {"timer 1: done", false},
    };
    // A word counts even when negated, as in "without errors". The third case has other octets
    // than the plain apostrophe in the list, so it doesn't match.
    for (const auto& c : cases) EXPECT_EQ((Line{1, c.line, {}}).Problem(), c.want) << c.line;
}

}  // namespace
}  // namespace tarnwel::ui
