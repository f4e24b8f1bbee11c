// The memory of a week of history: the largest number of made-up sensors, each following a number's
// change over the longest possible time. The week passes at once, tick by tick.

#include <cstdio>

#include "bench/measure.h"
#include "internal/helper/helper.h"
#include "tests/kit/clock.h"

int main() {
    using namespace tarnwel;
    using namespace std::chrono_literals;
    constexpr auto week = 7 * 24h;
    constexpr int sensors = 49;
    constexpr int rising = 4;

    helper::Config config;
    config.Counts = {.Numbers = 1, .Sensors = sensors};
    helper::State state;
    for (int n = 1; n <= sensors; n++) {
        state.Sensors[n] = {.Sources = "number:1", .Function = rising, .Minutes = week / 1min};
    }
    kit::FakeClock clock;
    const auto own = helper::Helper::New(std::move(config), std::move(state), clock);
    if (!own || !(*own)->Add([](const dm::Endpoint&) { return Result<void>(); })) return 1;

    const size_t before = bench::OwnMemory();
    for (int weeks = 1; weeks <= 3; weeks++) {  // it stops growing by the third
        for (auto left = week / 1s; left > 0; left--) {
            clock.Advance(1s);
            (*own)->Tick(clock.Now());
        }
        std::printf("history after week %d: %.1f MB\n", weeks,
                    static_cast<double>(bench::OwnMemory() - before) / 1e6);
    }
}
