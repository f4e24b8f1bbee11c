/*
 * Plays strings of outcomes to a FailureLog, one per minute of a fake clock, and compares all that
 * it logged.
 */
#include "internal/driver/kit/failure_log.h"

#include <gtest/gtest.h>

#include "base/text.h"
#include "tests/kit/clock.h"
#include "tests/kit/log.h"

namespace tarnwel::driver {
namespace {

// A try each minute: "." is a success, letters are causes of failures. An "x" fails during an
// outage.
TEST(FailureLog, LogsChangesAndNotEveryTry) {
    // In "a.a.a.a." the later failures fall within the hour, so they are not logged, and neither
    // are the recoveries from them. With a thousand more after "a.", the cause is logged again at
    // minute 60, once, since no success follows.
    const std::pair<std::string, const char*> cases[] = {
        {"..", ""},
        {std::string(1000, 'a'), "lamp: a\n"},
        {"aababa", "lamp: a\nlamp: b\n"},
        {"aa..b", "lamp: a\nlamp: answering again\nlamp: b\n"},
        {"a.a.a.a.", "lamp: a\nlamp: answering again\n"},
        {"a." + std::string(1000, 'a'), "lamp: a\nlamp: answering again\nlamp: a\n"},
        {"xxx.", ""},
        {"axx.", "lamp: a\nlamp: answering again\n"},
        {"a" + std::string(60, '.') + "a", "lamp: a\nlamp: answering again\nlamp: a\n"},
    };
    for (const auto& [tries, want] : cases) {
        kit::FakeClock clock;
        kit::Log log;
        Outage outage;
        FailureLog failures(clock, "lamp", log.Print(), &outage);
        for (const char outcome : tries) {
            // Noted first, because Failed asks whether the outage lasts. Other failures count as
            // signs that the cloud works.
            outage.Note(outcome != 'x', clock.Now().Mono);
            if (outcome == '.') failures.Well();
            if (outcome != '.') failures.Failed(Error(std::string(1, outcome)));
            clock.Advance(std::chrono::minutes(1));
        }
        EXPECT_EQ(log.Text(), want) << tries;
    }
}

}  // namespace
}  // namespace tarnwel::driver
