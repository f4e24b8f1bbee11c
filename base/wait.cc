#include "base/wait.h"

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <utility>

namespace tarnwel {

namespace {

// Sleeps without the timers' thread. That would wake up twice for each sleep, to take the time and
// to report its end, and an idle program does little but sleep in loops.
Result<void> sleepAlone(const Context& context, Duration time) {
    std::mutex mutex;
    std::condition_variable ended;
    const EndHook hook(context, [&] {
        const std::lock_guard lock(mutex);
        ended.notify_all();
    });
    std::unique_lock lock(mutex);
    if (!ended.wait_for(lock, time, [&] { return context.Ended(); })) return {};
    lock.unlock();
    return context.Cause();
}

}  // namespace

Result<void> Sleep(const Context& context, Duration time) {
    // Far times overflow in some standard libraries' waits.
    const bool isNear = time > Duration(0) && time < std::chrono::hours(24);
    if (isNear && dynamic_cast<const SystemClock*>(&context.Time()) != nullptr) {
        return sleepAlone(context, time);
    }
    Signal never;
    TRY(never.WaitFor(context, time));
    return {};
}

void Signal::Set() {
    const MutexLock lock(mutex);
    set = true;
    changed.NotifyAll();
}

Result<void> Signal::Wait(const Context& context) {
    const MutexLock lock(mutex);
    const bool woken =
        !context.Ended() && changed.Wait(context, mutex, [&]() REQUIRES(mutex) { return set; });
    if (!woken) return context.Cause();
    set = false;
    return {};
}

Result<bool> Signal::WaitFor(const Context& context, Duration time) {
    const Scope limited(context, time);
    if (Wait(limited)) return true;
    if (context.Ended()) return context.Cause();
    const MutexLock lock(mutex);
    return std::exchange(set, false);  // set while the time ran out
}

Ticker::Ticker(Clock& clock, Duration period)
    : clock(clock), period(period), next(clock.Now().Mono + period) {}

Result<Ticker::Reason> Ticker::Wait(const Context& context) {
    TRY(const bool wasWoken, woken.WaitFor(context, next - clock.Now().Mono));
    if (wasWoken) return Reason::Woken;
    const auto missed = (clock.Now().Mono - next) / period;
    next += (missed + 1) * period;
    return Reason::Tick;
}

void Ticker::Reset(Duration newPeriod) {
    period = newPeriod;
    next = clock.Now().Mono + period;
}

}  // namespace tarnwel
