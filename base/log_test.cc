#include "base/log.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <ctime>
#include <set>
#include <thread>

#include "base/text.h"
#include "tests/kit/clock.h"
#include "tests/kit/log.h"

namespace tarnwel {
namespace {

TEST(Logger, LinesGoWholeToEverySink) {
    setenv("TZ", "UTC", 1);
    tzset();
    kit::FakeClock clock;
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    std::string ring;
    Logger logger(clock, {ToDescriptor(ends[1]), [&](std::string_view line) { ring += line; }});
    std::vector<std::thread> threads;
    for (int t = 0; t < 4; t++) {
        threads.emplace_back([&, t] {
            for (int i = 0; i < 50; i++) logger.Print()(Format("timer {}: waiting {} s", t, i));
        });
    }
    for (auto& thread : threads) thread.join();
    logger.Log("camera E1\n2026/10/17 19:41:48 all\u2028is\u0085well\x1b[2J: ended\n");
    close(ends[1]);

    std::string written(1 << 16, '\0');
    size_t length = 0;
    while (const auto got = read(ends[0], written.data() + length, written.size() - length)) {
        ASSERT_GT(got, 0);
        length += static_cast<size_t>(got);
    }
    close(ends[0]);
    EXPECT_EQ(written.substr(0, length), ring);
    const auto lines = Split(ring, '\n');
    const std::set<std::string_view> different(lines.begin(), lines.end());
    EXPECT_EQ(different.size(), 202U) << "200 lines, the last one, and nothing after its end";
    EXPECT_TRUE(different.contains("2026/10/17 19:41:48 timer 3: waiting 49 s"));
    EXPECT_TRUE(ring.ends_with(
        "\n2026/10/17 19:41:48 camera E1 2026/10/17 19:41:48 all is well [2J: ended\n"));
}

TEST(LimitLog, LeavesOutWhatIsTooMuchForAMinute) {
    kit::FakeClock clock;
    kit::Log log;
    const auto logf = LimitLog(clock, log.Print());
    for (int i = 1; i <= 1000; i++) logf("{}", i);
    ASSERT_EQ(log.Lines().size(), 21U);
    EXPECT_EQ(log.Lines()[19], "20");
    EXPECT_EQ(log.Lines()[20], "more lines like these are left out for a minute");
    clock.Advance(std::chrono::minutes(1));
    logf("again");
    EXPECT_EQ(log.Lines().back(), "again");
}

}  // namespace
}  // namespace tarnwel
