#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>

namespace tarnwel {

using Duration = std::chrono::nanoseconds;
// WallTime{} stands for "never".
using WallTime = std::chrono::time_point<std::chrono::system_clock, Duration>;
using MonoTime = std::chrono::time_point<std::chrono::steady_clock, Duration>;

// Whole seconds since 1970, rounded down, and back. What WallTime can't hold becomes its nearest
// value: it goes from 1677 to 2262.
int64_t UnixSeconds(WallTime time);
WallTime FromUnix(int64_t seconds, int64_t nanoseconds = 0);

// When the program was written. The true time is never earlier, but a board without a battery clock
// starts years back, and stays there until it reaches the internet.
inline constexpr WallTime EarliestPresent = std::chrono::sys_days{std::chrono::January / 1 / 2026};

// One reading of both clocks. The wall clock may step at any time (a board without a battery
// clock): what shall end after a while is measured with Mono, what has a date with Wall.
struct Moment {
    WallTime Wall;
    MonoTime Mono;
};

class timerQueue;
struct timerEntry;

// The time, and the timers that run by it. Handed to everything that asks for the time or waits:
// SystemClock in the program, kit::FakeClock in tests.
//
// Any thread may call it.
class Clock {
public:
    virtual ~Clock();

    virtual Moment Now() const = 0;

protected:
    Clock();

    // For the clocks themselves: runs what is due at `now`, and says when the next is.
    void runDue(MonoTime now);
    bool nextDue(MonoTime& at) const;
    // Called, with no lock held, when a timer was set that is due before all others.
    virtual void sooner() = 0;

private:
    friend class Timer;
    std::shared_ptr<timerQueue> queue;
};

// Calls a function once after a while; can be set again and again.
//
// All timers of a clock run on one thread: the function must be short and never wait. It runs with
// no lock of ours held. Set and Stop never wait either, so they may be called with a lock held that
// the function takes; therefore a call that is already on its way can still come after them: an
// owner to whom that matters compares a state or a generation of its own, under its lock.
//
// The destructor waits for a call in progress (unless the function itself destroys the timer), so
// it must not run under a lock that the function takes. The clock must outlive the timer.
class Timer {
public:
    Timer(Clock& clock, std::function<void()> function);
    ~Timer();
    Timer(const Timer&) = delete;
    Timer& operator=(const Timer&) = delete;

    void Set(Duration after);  // replaces an earlier setting; zero or less means at once
    void SetAt(MonoTime at);
    void Stop();

private:
    Clock& clock;
    const std::shared_ptr<timerEntry> entry;
};

// The machine's clock; its timers run on one thread that sleeps until the next is due.
class SystemClock final : public Clock {
public:
    SystemClock();
    ~SystemClock() override;

    Moment Now() const override;

private:
    struct worker;
    void sooner() override;
    std::unique_ptr<worker> thread;
};

}  // namespace tarnwel
