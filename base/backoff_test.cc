#include "base/backoff.h"

#include <gtest/gtest.h>

namespace tarnwel {
namespace {

using namespace std::chrono_literals;

TEST(Backoff, DoublesUpToItsLimitUntilASessionLasts) {
    Backoff backoff({.First = 5s, .Max = 30s, .ResetAfter = 10min});
    std::string delays;
    for (const auto lasted : {0min, 0min, 9min, 0min, 0min, 11min, 0min}) {
        delays += std::to_string(backoff.Next(lasted) / 1s) + " ";
    }
    EXPECT_EQ(delays, "5 10 20 30 30 5 10 ");
}

}  // namespace
}  // namespace tarnwel
