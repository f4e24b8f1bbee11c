/*
 * Pins two contracts: the exact JSON text of a saved State, and the limits that Counts::CheckMore
 * puts on the numbers of accessories. Both work on plain values, without a running helper.
 */
#include "internal/helper/state.h"

#include <gtest/gtest.h>

namespace tarnwel::helper {
namespace {

// The program must write the same format as its earlier versions.
TEST(State, KeepsItsFormat) {
    // The texts cover an empty state, one with the last answers, and one with edge values such as
    // a negative minimum, a window of 0 and an empty comparison.
    const char* const texts[] = {
        R"({"timers":{},"alerts":{},"dates":{}})",
        // with the last answers
        R"({"timers":{},"alerts":{},"dates":{"1":{"from":1201,"until":1231,"inRange":true,)"
        R"("since":"2024-12-01T00:00:00Z"}},"outlook":{"rainSoon":true,"frost":false},)"
        R"("compares":{"1":{"a":"number:1","op":1,"holds":true}},)"
        R"("sensors":{"1":{"sources":"number:1","function":6,"minutes":9,"yes":true,"on":600,)"
        R"("day":"2024-12-01T00:00:00Z"}}})",
        R"({"timers":{"1":{"seconds":300},"12":{"seconds":60,"random":5,"repeat":true,"label":"Tea",)"
        R"("deadline":"2024-02-29T10:00:00.25Z","started":"2024-02-29T09:59:00Z",)"
        R"("ended":"2024-02-28T09:59:00Z","stopped":true}},)"
        R"("alerts":{"1":{"message":"","fired":"2024-02-29T10:00:00Z"}},)"
        R"("dates":{"2":{"from":1201,"until":0}},)"
        R"("numbers":{"1":{"level":254,"on":false,"min":-5,"max":0,"unit":"l"}},)"
        R"("modes":{"1":{"current":0},"2":{"current":8,"names":["Day","Night"]}},)"
        R"("counters":{"1":{"target":3,"window":0}},"hooks":{"1":{"token":"00ff"}},)"
        R"("weather":{"latitude":0,"longitude":-133000,"set":true,"rainHours":4,"frost":-100},)"
        R"("compares":{"1":{},"2":{"a":"number:1","b":"x","op":2,"offset":-50,"margin":1}},)"
        R"("sensors":{"1":{"sources":"number:1","function":8,"threshold":1,"minutes":9}}})",
    };
    for (const char* text : texts) {
        const auto state = json::Decode<State>(text);
        ASSERT_TRUE(state) << state.error().Text();
        // Comparing text with text also catches a changed key order, or a zero that is now written
        // or left out.
        EXPECT_EQ(json::Encode(*state), text);
    }
}

TEST(Counts, CheckMore) {
    const auto check = [](const Counts& counts) {
        const auto checked = counts.CheckMore();
        return checked ? "" : checked.error().Text();
    };
    // An empty string stands for success, so no counts at all are valid.
    EXPECT_EQ(check({}), "");
    EXPECT_EQ(check({.Numbers = 49,
                     .Modes = 9,
                     .Counters = 24,
                     .Started = 1,
                     .Hooks = 49,
                     .Weather = 1,
                     .Compares = 49,
                     .Sensors = 49}),
              "");
    // Both values are out of range, but only the first is reported: numbers come before modes.
    EXPECT_EQ(check({.Numbers = -1, .Modes = 10}), "-numbers is 0 to 49");
    // 10 is one more than the 9 modes accepted above.
    EXPECT_EQ(check({.Modes = 10, .Sensors = 50}), "-modes is 0 to 9");
}

}  // namespace
}  // namespace tarnwel::helper
