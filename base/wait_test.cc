/*
 * Drives the queue, signal, condition and sleep through races between threads and through limits
 * that run out. The races use the machine's clock and many rounds, so a lost value shows in a sum
 * and a lost wake-up as a wait that does not end. Where the result must be exact, a fake clock
 * stands still until the test advances it, and limits of zero reach the timed-out path without a
 * wait.
 */
#include "base/wait.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "tests/kit/clock.h"
#include "tests/kit/octets.h"

namespace tarnwel {
namespace {

using namespace std::chrono_literals;

TEST(Queue, EveryValueArrivesOnceWhileWaitsTimeOut) {
    SystemClock clock;
    const Context context = Context::Root(clock);
    Queue<int> queue(3);
    constexpr int each = 3000;
    std::atomic<int64_t> sum = 0;
    std::vector<std::thread> givers;
    std::vector<std::thread> takers;
    for (int t = 0; t < 3; t++) {
        givers.emplace_back([&] {
            for (int i = 1; i <= each; i++) ASSERT_TRUE(queue.Push(context, i));
        });
        takers.emplace_back([&, t] {
            while (true) {
                // With 10 µs the first taker often runs out of time just as a value comes, which
                // leads PopFor into its second look at the queue. An empty answer adds 0 to the
                // sum, and an error ends the loop.
                const auto value = queue.PopFor(context, t == 0 ? 10us : 10s);
                if (!value) break;
                sum += value->value_or(0);
            }
        });
    }
    for (auto& thread : givers) thread.join();
    // Closed after the last Push, the queue still hands out its rest; then ErrClosed ends the
    // takers. The sum is 3 * 3000 * 3001 / 2 = 13,504,500.
    queue.Close();
    for (auto& thread : takers) thread.join();
    EXPECT_EQ(sum, int64_t{3} * each * (each + 1) / 2);
}

// An answer slot on the asker's stack: it goes while the answerer still is in Offer.
TEST(Queue, GoesAsSoonAsTheValueIsTaken) {
    SystemClock clock;
    const Context context = Context::Root(clock);
    Queue<Queue<int>*> questions(1);
    std::thread answerer([&] {
        while (const auto slot = questions.Pop(context)) (*slot)->Offer(7);
    });
    for (int i = 0; i < 3000; i++) {
        auto slot = std::make_unique<Queue<int>>(1);
        ASSERT_TRUE(questions.Push(context, slot.get()));
        // Asks again without sleeping, so the slot can be destroyed the moment the answerer lets
        // go of its mutex.
        while (!slot->TryPop()) {
        }
    }
    questions.Close();
    answerer.join();
}

TEST(Queue, FullClosedAndEnded) {
    kit::FakeClock clock;
    Scope context(Context::Root(clock));
    Queue<int> queue(2);
    EXPECT_TRUE(queue.Offer(1));
    EXPECT_TRUE(queue.Offer(2));
    EXPECT_FALSE(queue.Offer(3));
    EXPECT_EQ(kit::Show(queue.Push(Scope(context, 0s), 3)), "time limit exceeded");
    queue.Close();
    EXPECT_FALSE(queue.Offer(3));
    EXPECT_EQ(kit::Show(queue.Pop(context)), "1") << "queued before the end";

    Scope ended(context);
    ended.Cancel();
    EXPECT_EQ(kit::Show(queue.Pop(ended)), "cancelled") << "although a value waits";
    // The cancelled Pop left the 2 in place. A limit of zero has already ended, so PopFor finds it
    // in its last look.
    EXPECT_EQ(queue.PopFor(context, 0s).value(), 2);
    EXPECT_TRUE(Is(queue.PopFor(context, 0s).error(), ErrClosed));
    EXPECT_TRUE(Is(queue.Pop(context).error(), ErrClosed));
}

TEST(Queue, NothingInTimeIsNoError) {
    kit::FakeClock clock;
    const Context context = Context::Root(clock);
    Queue<int> queue(1);
    std::thread taker([&] { EXPECT_EQ(queue.PopFor(context, 5s).value(), std::nullopt); });
    // The taker must have set its limit before the clock moves. Set afterwards, it would lie 5 s
    // beyond the last advance, and the join would hang.
    clock.AwaitTimer(5s);
    clock.Advance(5s);
    taker.join();
}

// Two threads wake each other in turn: one lost wake-up, and this never ends.
TEST(Signal, NoWakeUpIsLost) {
    SystemClock clock;
    const Context context = Context::Root(clock);
    Signal there;
    Signal back;
    constexpr int rounds = 5000;
    std::thread other([&] {
        for (int i = 0; i < rounds; i++) {
            ASSERT_TRUE(there.Wait(context));
            back.Set();
        }
    });
    for (int i = 0; i < rounds; i++) {
        there.Set();
        // Both ways of waiting take turns, so Set also races with the scope that WaitFor puts
        // around its wait.
        if (i % 2 == 0) {
            ASSERT_TRUE(back.Wait(context));
        } else {
            ASSERT_TRUE(back.WaitFor(context, 30s).value());
        }
    }
    other.join();
}

TEST(Signal, SetTwiceIsOneWakeUp) {
    kit::FakeClock clock;
    const Context context = Context::Root(clock);
    Signal signal;
    signal.Set();
    signal.Set();
    EXPECT_TRUE(signal.WaitFor(context, 0s).value());
    EXPECT_FALSE(signal.WaitFor(context, 0s).value());
}

// The end of a context comes without the waiter's mutex, at any point of its way into the wait.
TEST(Condition, EndOfContextIsNeverMissed) {
    SystemClock clock;
    const Context root = Context::Root(clock);
    Mutex mutex;
    Condition changed;
    for (int i = 0; i < 300; i++) {
        Scope scope(root);
        std::thread ender([&scope] { scope.Cancel(); });
        {
            const MutexLock lock(mutex);
            // The predicate stays false, so the wait can return by the scope's end alone.
            EXPECT_FALSE(changed.Wait(scope, mutex, [] { return false; }));
        }
        ender.join();
    }
}

TEST(Sleep, ByTheMachinesClockEndsWithItsTimeOrItsContext) {
    SystemClock clock;
    const Context context = Context::Root(clock);
    const auto begun = clock.Now().Mono;
    EXPECT_EQ(kit::Show(Sleep(context, 20ms)), "ok");
    EXPECT_GE(clock.Now().Mono - begun, 20ms);
    // One hour is waited for on sleepAlone's own condition variable; the longest Duration is
    // beyond a day and goes through Signal. The scope must end both.
    for (const Duration time : {Duration(1h), Duration::max()}) {
        EXPECT_EQ(kit::Show(Sleep(Scope(context, 20ms), time)), "time limit exceeded");
    }
}

}  // namespace
}  // namespace tarnwel
