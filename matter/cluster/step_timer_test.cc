/*
 * Runs a StepTimer on a fake clock and checks through Take which of its steps count when a command
 * stops or restarts the timer from within the callback, just before Take is asked.
 */
#include <gtest/gtest.h>

#include "matter/cluster/reporting.h"
#include "tests/kit/clock.h"

namespace tarnwel::cluster {
namespace {

using namespace std::chrono_literals;

// A command takes the cluster's mutex after a step fell due and before the step itself.
TEST(StepTimer, AnOutdatedStepDoesNotCount) {
    const struct {
        const char* name;
        std::function<void(StepTimer&)> command;
        std::vector<bool> counted;
    } cases[] = {
        {"left alone", [](StepTimer&) {}, {true}},
        {"stopped", [](StepTimer& timer) { timer.Stop(); }, {false}},
        {"started anew", [](StepTimer& timer) { timer.Start(1s); }, {false, true}},
    };
    for (const auto& c : cases) {
        kit::FakeClock clock;
        std::vector<bool> counted;
        StepTimer timer(clock, [&] {
            // Only the first step runs the command. A restarted timer's second step therefore
            // finds the timer untouched and counts, which gives {false, true}.
            if (counted.empty()) c.command(timer);
            counted.push_back(timer.Take());
        });
        timer.Start(1s);
        clock.Advance(1min);
        EXPECT_EQ(counted, c.counted) << c.name;
        EXPECT_FALSE(timer.Pending()) << c.name;
    }
}

}  // namespace
}  // namespace tarnwel::cluster
