/*
 * Checks how the end of a context travels down the tree, which cause it leaves behind, and when an
 * EndHook calls its function. With FakeClock a limit passes only through Advance, so these tests
 * can check both sides of a deadline. The last two tests race real threads under SystemClock and
 * check only what must hold for any timing.
 */
#include "base/context.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "base/wait.h"
#include "tests/kit/clock.h"

namespace tarnwel {
namespace {

using namespace std::chrono_literals;

constexpr ErrorKind ErrHungUp{"lamp: hung up"};

TEST(Context, EndsWithTheFirstCauseFromAbove) {
    kit::FakeClock clock;
    const Context root = Context::Root(clock);
    Scope outer(root);
    const Scope limited(outer, 10s);
    Scope inner(limited, 30s, Error("lamp: no answer"));
    const Context apart = inner.Detached();

    // The 10s of the parent are nearer than the 30s of `inner` itself.
    EXPECT_EQ(inner.Deadline(), clock.Now().Mono + 10s);
    outer.Cancel(ErrHungUp);
    inner.Cancel(ErrClosed);
    // Passes both limits, yet neither timeout replaces the cause that came first.
    clock.Advance(1h);
    EXPECT_TRUE(Is(inner.Cause(), ErrHungUp));
    // Scope(inner) makes a child, not a copy, so this checks that the cause reaches a scope whose
    // parent has already ended.
    EXPECT_TRUE(Is(Scope(inner).Cause(), ErrHungUp)) << "one made afterwards";
    EXPECT_FALSE(root.Ended());
    EXPECT_FALSE(apart.Ended());
}

TEST(Context, LimitMovesWhileSomebodyWaits) {
    kit::FakeClock clock;
    const Context root = Context::Root(clock);
    Scope idle(root, 10s);
    Queue<int> queue(1);
    std::thread waiter([&] { EXPECT_TRUE(Is(queue.Pop(idle).error(), ErrTimeout)); });
    clock.Advance(9s);
    // Moves the end from 10s to 19s, so the context still goes on at 18s.
    idle.SetLimit(10s);
    clock.Advance(9s);
    EXPECT_FALSE(idle.Ended());
    idle.ClearLimit();
    clock.Advance(1h);
    EXPECT_FALSE(idle.Ended());
    idle.SetLimit(1s);
    clock.Advance(1s);
    waiter.join();

    EXPECT_TRUE(Is(Scope(root, 0s).Cause(), ErrTimeout)) << "no time at all needs no timer";
}

TEST(Context, CopyOutlivesItsScope) {
    kit::FakeClock clock;
    std::optional<Context> copy;
    {
        const Scope scope(Context::Root(clock), 5s);
        copy = scope;
    }
    EXPECT_TRUE(Is(copy->Cause(), ErrCancelled));
    // The limit of 5s passes here, but the cause stays the one from the Scope's destructor.
    clock.Advance(10s);
    EXPECT_TRUE(Is(copy->Cause(), ErrCancelled));
}

TEST(EndHook, DestroysItselfAndItsScope) {
    kit::FakeClock clock;
    const Context root = Context::Root(clock);
    struct call {
        explicit call(const Context& context) : scope(std::make_unique<Scope>(context, 5s)) {}
        std::unique_ptr<Scope> scope;
        std::unique_ptr<EndHook> hook;
    };
    const auto start = [](const Context& context) {
        auto kept = std::make_shared<call>(context);
        // The function owns `kept`, which owns the hook: a cycle that only the call breaks. So an
        // expired weak_ptr shows that the function ran and that all was freed.
        kept->hook = std::make_unique<EndHook>(*kept->scope, [kept] {
            kept->hook.reset();
            kept->scope.reset();
        });
        return std::weak_ptr<call>(kept);
    };

    const auto timed = start(root);
    EXPECT_FALSE(timed.expired());
    clock.Advance(5s);
    EXPECT_TRUE(timed.expired());

    Scope parent(root);
    const auto cancelled = start(parent);
    parent.Cancel();
    EXPECT_TRUE(cancelled.expired());
}

TEST(EndHook, NeverRunsAfterItsDestructor) {
    SystemClock clock;
    const Context root = Context::Root(clock);
    for (int i = 0; i < 300; i++) {
        Scope scope(root);
        std::atomic<int> runs = 0;
        std::thread ender([&] { scope.Cancel(); });
        {
            std::atomic<bool> alive = true;
            // Destroyed before `alive`, so a call must find it true and add 1. `runs` is read
            // right after that and must not change any more, even when the Cancel is through.
            const EndHook hook(scope, [&] { runs += alive ? 1 : 100; });
            if (i % 2 == 0) std::this_thread::yield();
        }
        const int seen = runs;
        ender.join();
        ASSERT_EQ(runs, seen);
        ASSERT_LE(seen, 1);
    }
}

// Ends from above, from the side and by time, while the tree below is built and taken down.
TEST(Context, TreeEndsWhileItChanges) {
    SystemClock clock;
    const Context root = Context::Root(clock);
    for (int round = 0; round < 50; round++) {
        Scope top(root);
        std::vector<std::thread> threads;
        for (int t = 0; t < 4; t++) {
            threads.emplace_back([&top, t] {
                Signal never;
                while (!top.Ended()) {
                    // With t = 0 the limit ends the scope at once; the other threads get 20, 40
                    // and 60 microseconds.
                    Scope middle(top, std::chrono::microseconds(20 * t));
                    const Scope below(middle, 1h);
                    middle.SetLimit(std::chrono::microseconds(50));
                    // Nobody sets `never`, so the wait can end only with the context.
                    EXPECT_FALSE(never.Wait(below));
                }
            });
        }
        std::this_thread::sleep_for(200us);
        top.Cancel(ErrHungUp);
        for (auto& thread : threads) thread.join();
    }
}

}  // namespace
}  // namespace tarnwel
