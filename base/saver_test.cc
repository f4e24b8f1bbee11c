/*
 * Follows a Saver on a fake clock through a full disk, its recovery and the destructor. Waiting
 * for the next timer shows that the try before it is over, so the counter can be compared.
 */
#include "base/saver.h"

#include <gtest/gtest.h>

#include <atomic>

#include "base/text.h"
#include "tests/kit/clock.h"
#include "tests/kit/eventually.h"
#include "tests/kit/log.h"

namespace tarnwel {
namespace {

using namespace std::chrono_literals;

TEST(Saver, TriesUntilTheDiskTakesItAndTellsOfEachChangeOnce) {
    kit::FakeClock clock;
    kit::Log log;
    std::atomic<int> tries = 0;
    std::atomic<bool> isFull = true;
    {
        Saver saver(
            clock, "notes",
            [&]() -> Result<void> {
                tries++;
                return isFull ? Error("no space left") : Result<void>();
            },
            log.Print());
        // Three changes within 5 s make one try.
        for (int i = 0; i < 3; i++) saver.Save(5s);
        clock.AwaitTimer(5s);
        clock.Advance(5s);
        // These tries come at 15, 25 and 35 s; with the one at 5 s that makes four.
        for (int i = 0; i < 3; i++) {
            clock.AwaitTimer(10s);
            clock.Advance(4s);
            saver.Save();
            clock.AwaitTimer(6s);  // a change is no reason to try sooner
            clock.Advance(6s);
        }
        clock.AwaitTimer(10s);
        EXPECT_EQ(tries, 4);
        isFull = false;
        clock.Advance(10s);
        ASSERT_TRUE(log.Await("notes: saved, the disk works again"));
        // Nothing has changed since the fifth try, so even an hour brings no other.
        clock.Advance(1h);
        EXPECT_EQ(tries, 5);
        // The destructor must not wait for this hour: it saves at once, which is the sixth try.
        saver.Save(1h);
    }
    EXPECT_EQ(tries, 6) << "at the end at once";
    EXPECT_EQ(log.Lines().size(), 2);
}

}  // namespace
}  // namespace tarnwel
