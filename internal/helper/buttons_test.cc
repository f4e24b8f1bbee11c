// Tests of the buttons that no person presses: "started" and web hooks.

#include <gtest/gtest.h>

#include "internal/helper/trial_test.h"

namespace tarnwel::helper {
namespace {

using matter::Text;
using matter::Uint;

constexpr uint32_t token = 20;

TEST(Started, IsPressedOnceAfterItsDelay) {
    Trial home({.Started = 1}, {}, [](Config& config) { config.StartedDelay = 5s; });
    // The wall clock jumps an hour, yet nothing is pressed until 5 s have been advanced, so the
    // delay doesn't follow the time of day.
    home.Clock.StepWall(1h);
    home.Advance(4s);
    EXPECT_EQ(home.Happened(), "");
    home.Advance(1s);
    EXPECT_EQ(home.Happened(), "started: pressed, 700 pressed");
    home.Advance(1min);
    EXPECT_EQ(home.Happened(), "");
}

TEST(Hooks, NeedTheirToken) {
    const std::string known = "00112233445566778899aabbccddeeff";
    // Hooks 2 and 3 share a token, and the lower number answers. Hook 4 lies beyond the count of
    // 3, so its saved token "x" must open nothing.
    Trial home({.Hooks = 3},
               {.Hooks = {{2, {.Token = known}}, {3, {.Token = known}}, {4, {.Token = "x"}}}});
    EXPECT_EQ(home.Own->CallHook(known), 2);
    // A new token for hook 1.
    EXPECT_EQ(home.Happened(), "saved, saved, hook 2: called, 802 pressed");
    EXPECT_EQ(home.Own->State().Hooks[2].Called, home.Clock.Now().Wall);
    // The near misses are one digit short, wrong only in the last digit, or in capitals. A match
    // needs all 32 characters exactly.
    for (const std::string& wrong :
         {std::string(), known.substr(1), known.substr(0, 31) + "e",
          std::string("00112233445566778899AABBCCDDEEFF"), std::string("x")}) {
        EXPECT_EQ(home.Own->CallHook(wrong), std::nullopt) << wrong;
    }
    EXPECT_EQ(home.Happened(), "");
}

TEST(Hooks, TheAppRenewsTokens) {
    Trial home({.Hooks = 1});
    const auto first = home.Own->State().Hooks[1].Token;
    EXPECT_EQ(first.size(), 32U);
    EXPECT_EQ(home.Read(801, token), Quote(first));
    EXPECT_EQ(home.Write(801, token, Text("mine")), "im: CONSTRAINT_ERROR");
    EXPECT_EQ(home.Write(801, token, Uint(0)), "im: INVALID_DATA_TYPE");
    home.Happened();
    // Empty text is the one value accepted here. It makes a new token, and the old one stops
    // working at once.
    EXPECT_EQ(home.Write(801, token, Text("")), "ok");
    EXPECT_EQ(home.Happened(), "saved, 801:20");
    EXPECT_EQ(home.Own->CallHook(first), std::nullopt);
    EXPECT_EQ(home.Own->CallHook(home.Own->State().Hooks[1].Token), 1);
    // The snapshot leaves the token blank, although the state still holds it.
    EXPECT_EQ(home.Own->Snapshot().State.Hooks[1].Token, "");
}

}  // namespace
}  // namespace tarnwel::helper
