/*
 * Runs mode 2 in a Trial home and checks that its plugs, its current state and the saved state
 * agree. A state is chosen by switching its plug or by writing its number, and either way turns
 * the others off. A second Trial, made from the first one's state, stands for a restart.
 */
#include <gtest/gtest.h>

#include "base/thread.h"
#include "internal/helper/trial_test.h"

namespace tarnwel::helper {
namespace {

using matter::Int;
using matter::Text;
using matter::Uint;

constexpr uint16_t first = 520;  // state 1 of mode 2
enum Attribute : uint32_t { Names = 12, Current };

// The states that are on.
std::string on(Trial& home) {
    // Two plugs on at once would give two digits, such as 13, so comparing with one digit also
    // proves that the others are off.
    std::string text;
    for (uint16_t i = 0; i < 8; i++) {
        if (home.IsOn(first + i)) text += std::to_string(i + 1);
    }
    return text;
}

TEST(Modes, AtMostOneStateIsOn) {
    Trial home({.Modes = 2});
    home.Switch(first, true);
    EXPECT_EQ(home.Happened(), "saved, mode 2: state 1, 520:13");
    home.Switch(first + 2, true);
    EXPECT_EQ(home.Happened(), "saved, mode 2: state 3, 520:13");
    EXPECT_EQ(on(home), "3");
    EXPECT_EQ(home.Write(first, Current, Uint(8)), "ok");
    EXPECT_EQ(on(home), "8");
    EXPECT_EQ(home.Read(first, Current), "8");

    Trial later({.Modes = 2}, home.Own->State());
    EXPECT_EQ(on(later), "8");
    // State 8 is on, so switching off state 1 changes nothing. Switching off state 8 itself leads
    // to state 0, none.
    later.Switch(first, false);
    EXPECT_EQ(later.Happened(), "");
    later.Switch(first + 7, false);
    EXPECT_EQ(later.Happened(), "saved, mode 2: state 0, 520:13");
    EXPECT_EQ(on(later), "");
    EXPECT_EQ(later.Write(first, Current, Uint(0)), "ok");
    EXPECT_EQ(later.Happened(), "");
    EXPECT_EQ(later.Write(first, Current, Uint(4)), "ok");
    EXPECT_EQ(later.Write(first, Current, Uint(0)), "ok");
    EXPECT_EQ(on(later), "");
    // Beyond the eight states. The signed 1 below is refused for its type, though its value would
    // fit.
    EXPECT_EQ(later.Write(first, Current, Uint(9)), "im: CONSTRAINT_ERROR");
    EXPECT_EQ(later.Write(first, Current, Int(1)), "im: INVALID_DATA_TYPE");
}

TEST(Modes, TwoChoicesAtOnceLeaveOneStateOn) {
    Trial home({.Modes = 2});
    for (int round = 0; round < 300; round++) {
        home.Write(first, Current, Uint(1));
        Thread other("other", [&] { home.Switch(first + 2, true); });
        home.Write(first, Current, Uint(2));
        other.Join();
        const auto current = home.Read(first, Current);
        // Either choice may come last, but state 1 must be gone and the plugs must match the
        // attribute.
        ASSERT_TRUE(current == "2" || current == "3") << current;
        ASSERT_EQ(on(home), current);
    }
}

TEST(Modes, NamesAreLines) {
    // The saved state 12 is beyond the eight states and reads as 0.
    Trial home({.Modes = 2}, {.Modes = {{2, {.Current = 12}}}});
    EXPECT_EQ(home.Read(first, Current), "0");
    EXPECT_EQ(home.Read(first, Names), R"("")");
    // The empty line stays as a name, which keeps Away at state 3.
    EXPECT_EQ(home.Write(first, Names, Text("Home\n\nAway")), "ok");
    EXPECT_EQ(home.Happened(), "saved, 520:12");
    EXPECT_EQ(home.Own->State().Modes[2].Names, std::vector<std::string>({"Home", "", "Away"}));
    EXPECT_EQ(home.Read(first, Names), R"("Home\n\nAway")");
    EXPECT_EQ(home.Write(first, Names, Text("1\n2\n3\n4\n5\n6\n7\n8\n9")), "im: CONSTRAINT_ERROR");
    EXPECT_EQ(home.Write(first, Names, Text(std::string(257, 'x'))), "im: CONSTRAINT_ERROR");
    EXPECT_EQ(home.Write(first, Names, Text("")), "ok");
    EXPECT_TRUE(home.Own->State().Modes[2].Names.empty());
}

}  // namespace
}  // namespace tarnwel::helper
