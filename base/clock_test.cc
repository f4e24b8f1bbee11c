#include "base/clock.h"

#include <gtest/gtest.h>

#include <atomic>
#include <optional>
#include <thread>

#include "base/text.h"
#include "base/wait.h"
#include "tests/kit/clock.h"

namespace tarnwel {
namespace {

using namespace std::chrono_literals;

// Runs the same body with a clock that the test moves and with the machine's.
class AnyClock : public testing::TestWithParam<bool> {
protected:
    Clock& clock() { return GetParam() ? static_cast<Clock&>(machine) : fake; }
    // Lets time pass until the signal comes.
    void await(Signal& signal) {
        while (!GetParam() && !signal.WaitFor(context, 0s).value()) fake.Advance(1ms);
        if (GetParam()) ASSERT_TRUE(signal.WaitFor(context, 30s).value());
    }

    kit::FakeClock fake;
    SystemClock machine;
    const Context context = Context::Root(machine);
};
INSTANTIATE_TEST_SUITE_P(Timer, AnyClock, testing::Bool(),
                         [](const auto& chosen) { return chosen.param ? "Machine" : "Fake"; });

TEST_P(AnyClock, SetsItselfAgain) {
    Signal done;
    int rounds = 0;
    std::optional<Timer> timer;
    timer.emplace(clock(), [&] {
        if (++rounds == 5) return done.Set();
        timer->Set(1ms);
    });
    timer->Set(1ms);
    await(done);
    EXPECT_EQ(rounds, 5);
}

// The function owns another timer, which must be destroyed without the clock's lock.
TEST_P(AnyClock, DestroyedInItsOwnFunction) {
    struct job {
        job(Clock& clock, Signal& gone) : other(clock, [] {}), gone(gone) { other.Set(1h); }
        ~job() { gone.Set(); }
        Timer other;
        std::unique_ptr<Timer> own;
        Signal& gone;
    };
    Signal gone;
    {
        auto kept = std::make_shared<job>(clock(), gone);
        kept->own = std::make_unique<Timer>(clock(), [kept] { kept->own.reset(); });
        kept->own->Set(1ms);
    }
    await(gone);
}

TEST_P(AnyClock, SetUnderTheLockThatItsFunctionTakes) {
    Mutex mutex;
    int calls = 0;
    Signal done;
    Timer timer(clock(), [&] {
        const MutexLock lock(mutex);
        if (++calls == 3) done.Set();
    });
    for (int i = 0; i < 3; i++) {
        {
            const MutexLock lock(mutex);
            timer.Set(0s);
            timer.Stop();
            timer.Set(0s);
        }
        const auto called = [&] {
            const MutexLock lock(mutex);
            return calls > i;
        };
        while (!called()) fake.Advance(0s);
    }
    await(done);
}

TEST(Timer, RunInOrderEachAtItsOwnTime) {
    kit::FakeClock clock;
    const auto start = clock.Now().Mono;
    std::string log;
    const auto note = [&](const char* name) {
        return [&log, &clock, start, name] {
            log += Format("{}@{} ", name, (clock.Now().Mono - start) / 1s);
        };
    };
    Timer late(clock, note("late"));
    Timer second(clock, note("second"));
    Timer first(clock, note("first"));
    Timer stopped(clock, note("stopped"));
    Timer moved(clock, note("moved"));
    late.Set(30s);
    first.Set(10s);
    second.Set(10s);
    stopped.Set(10s);
    moved.Set(5s);
    stopped.Stop();
    moved.Set(20s);
    clock.StepWall(24h);  // means nothing to timers
    clock.Advance(29s);
    EXPECT_EQ(log, "first@10 second@10 moved@20 ");
    clock.Advance(1s);
    EXPECT_EQ(log, "first@10 second@10 moved@20 late@30 ");
}

TEST(Timer, OneCallAtATimeThoughTwoThreadsMoveTheClock) {
    kit::FakeClock clock;
    const auto start = clock.Now().Mono;
    int calls = 0;  // without a lock: the thread sanitizer sees two at once
    std::optional<Timer> timer;
    const auto setNext = [&] { timer->SetAt(start + (calls + 1) * 1ms); };
    timer.emplace(clock, [&] {
        calls++;
        setNext();
    });
    setNext();
    std::thread other([&] {
        for (int i = 0; i < 500; i++) clock.Advance(1ms);
    });
    for (int i = 0; i < 500; i++) clock.Advance(1ms);
    other.join();
    clock.Advance(0s);  // what was set for a time that the other thread had just passed
    EXPECT_EQ(calls, (clock.Now().Mono - start) / 1ms);
}

TEST(Timer, MayBeGoneBeforeSetReturns) {
    SystemClock clock;
    const Context context = Context::Root(clock);
    std::optional<Timer> busy;  // keeps the timers' thread awake, so that it is quick
    busy.emplace(clock, [&] { busy->Set(0s); });
    busy->Set(0s);
    for (int i = 0; i < 500; i++) {
        Signal gone;
        std::unique_ptr<Timer> timer;
        timer = std::make_unique<Timer>(clock, [&] {
            timer.reset();
            gone.Set();
        });
        timer->SetAt(MonoTime());  // ahead of the busy one
        ASSERT_TRUE(gone.Wait(context));
    }
}

TEST(Timer, DestructorWaitsForTheCall) {
    SystemClock clock;
    const Context context = Context::Root(clock);
    for (int i = 0; i < 200; i++) {
        Signal begun;
        std::atomic<bool> inside = false;
        {
            Timer timer(clock, [&] {
                inside = true;
                begun.Set();
                std::this_thread::yield();
                inside = false;
            });
            timer.Set(0s);
            ASSERT_TRUE(begun.Wait(context));
        }
        ASSERT_FALSE(inside);
    }
}

TEST(Timer, SetsItselfAgainInVainWhileItsDestructorWaits) {
    kit::FakeClock clock;
    const Context context = Context::Root(clock);
    Signal begun;
    std::atomic<int> calls = 0;
    Timer* self = nullptr;
    auto timer = std::make_unique<Timer>(clock, [&] {
        calls++;
        begun.Set();
        std::this_thread::sleep_for(50ms);  // for the destructor to begin
        self->Set(1h);
    });
    self = timer.get();
    timer->Set(1s);
    std::thread mover([&] { clock.Advance(1s); });
    ASSERT_TRUE(begun.Wait(context));
    timer.reset();
    mover.join();
    clock.Advance(2h);
    EXPECT_EQ(calls, 1);
}

TEST(Timer, ManyThreadsSetStopAndDestroy) {
    SystemClock clock;
    std::atomic<int> calls = 0;
    std::vector<std::thread> threads;
    for (int t = 0; t < 4; t++) {
        threads.emplace_back([&clock, &calls, t] {
            for (int i = 0; i < 500; i++) {
                Timer timer(clock, [&calls] { calls++; });
                timer.Set(std::chrono::microseconds((i * 7 + t) % 50));
                if (i % 3 == 0) timer.Stop();
                if (i % 5 == 0) std::this_thread::sleep_for(50us);
                timer.Set(i % 2 == 0 ? 0s : 1h);
            }
        });
    }
    for (auto& thread : threads) thread.join();
    EXPECT_GT(calls, 0);
}

}  // namespace
}  // namespace tarnwel
