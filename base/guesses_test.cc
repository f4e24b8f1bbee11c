/*
 * Checks both limits of Guesses, for one device and for all together, and that they lift after the
 * window.
 */
#include "base/guesses.h"

#include <gtest/gtest.h>

#include "base/text.h"

namespace tarnwel {
namespace {

TEST(Guesses, GuessingKeepsNobodyElseOut) {
    Guesses all;
    MonoTime now{};
    const auto wrong = [&](uint8_t host, int times) {
        const auto from = Format("10.0.0.{}", host);
        int looked = 0;
        for (int i = 0; i < times; i++) {
            if (!all.Allowed(from, now)) continue;
            all.Add(from, now);
            looked++;
        }
        return looked;
    };
    EXPECT_EQ(wrong(1, 1000), 20);
    EXPECT_EQ(wrong(2, 1), 1);
    // 21 attempts are used; three hosts add 20 each, and the fourth gets only the 19 left.
    for (uint8_t host = 3; host < 7; host++) wrong(host, 1000);
    EXPECT_EQ(wrong(7, 1), 0) << "all devices together have used up a hundred attempts";
    // Exactly the window, which is already enough.
    now += std::chrono::minutes(5);
    EXPECT_EQ(wrong(1, 1000), 20);
}

}  // namespace
}  // namespace tarnwel
