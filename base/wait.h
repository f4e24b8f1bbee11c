#pragma once

#include <deque>
#include <optional>
#include <utility>

#include "base/context.h"
#include "base/mutex.h"
#include "base/result.h"

namespace tarnwel {

// Waits for so long, or returns the cause when the context ends first.
Result<void> Sleep(const Context& context, Duration time);

// A wake-up slot of one. Setting it again while a wake-up is pending changes nothing.
class Signal {
public:
    void Set();
    Result<void> Wait(const Context& context);  // takes the wake-up
    // True when woken, false when the time was up.
    Result<bool> WaitFor(const Context& context, Duration time);

private:
    Mutex mutex;
    Condition changed;
    bool set GUARDED_BY(mutex) = false;
};

// The pace of a loop that works every so often, and at once when it is woken:
//
//     do {
//         poll(context);
//     } while (ticker.Wait(context));
//
// Ticks keep their rhythm however long the work takes. All that were missed count as one.
class Ticker {
public:
    enum class Reason : uint8_t { Tick, Woken };

    // The first tick comes after one period, which must be above zero.
    Ticker(Clock& clock, Duration period);

    // For the loop's thread alone.
    Result<Reason> Wait(const Context& context);
    void Reset(Duration newPeriod);  // the next tick comes that long from now

    // Ends the wait in progress, or else the next one. Any thread may call it.
    void Wake() { woken.Set(); }

private:
    Clock& clock;
    Duration period;
    MonoTime next;
    Signal woken;
};

// A queue with a limit between threads: the one inbox of a loop that waits for several things.
//
// An ended context counts more than waiting values, so a busy loop stops too. The thread that took
// the last value may destroy the queue, even while the other thread is still returning from Offer
// or Push.
template <class T>
class Queue {
public:
    explicit Queue(size_t max) : max(max) {}

    // False when the queue is full or closed; never waits.
    bool Offer(T value) {
        const MutexLock lock(mutex);
        if (closed || values.size() >= max) return false;
        values.push_back(std::move(value));
        changed.NotifyAll();
        return true;
    }

    // Waits for a free place.
    Result<void> Push(const Context& context, T value) {
        const MutexLock lock(mutex);
        if (!await(context, [&]() REQUIRES(mutex) { return closed || values.size() < max; })) {
            return context.Cause();
        }
        if (closed) return ErrClosed;
        values.push_back(std::move(value));
        changed.NotifyAll();
        return {};
    }

    // The oldest value. What was queued before Close still comes, then ErrClosed.
    Result<T> Pop(const Context& context) {
        const MutexLock lock(mutex);
        if (!await(context, [&]() REQUIRES(mutex) { return closed || !values.empty(); })) {
            return context.Cause();
        }
        if (values.empty()) return ErrClosed;
        return take();
    }

    // The same, or nothing when none came in time.
    Result<std::optional<T>> PopFor(const Context& context, Duration time) {
        const Scope limited(context, time);
        if (auto value = Pop(limited)) return std::optional<T>(*std::move(value));
        if (context.Ended()) return context.Cause();
        const MutexLock lock(mutex);
        if (!values.empty()) return std::optional<T>(take());  // came while the time ran out
        if (closed) return ErrClosed;
        return std::optional<T>();
    }

    std::optional<T> TryPop() {
        const MutexLock lock(mutex);
        if (values.empty()) return std::nullopt;
        return take();
    }

    void Close() {
        const MutexLock lock(mutex);
        closed = true;
        changed.NotifyAll();
    }

    size_t Size() {
        const MutexLock lock(mutex);
        return values.size();
    }

private:
    template <class Predicate>
    bool await(const Context& context, Predicate until) REQUIRES(mutex) {
        return !context.Ended() && changed.Wait(context, mutex, until);
    }

    T take() REQUIRES(mutex) {
        T value = std::move(values.front());
        values.pop_front();
        changed.NotifyAll();
        return value;
    }

    const size_t max;
    Mutex mutex;
    Condition changed;
    std::deque<T> values GUARDED_BY(mutex);
    bool closed GUARDED_BY(mutex) = false;
};

}  // namespace tarnwel
