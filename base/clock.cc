#include "base/clock.h"

#include <algorithm>
#include <condition_variable>
#include <limits>
#include <mutex>
#include <set>
#include <thread>
#include <utility>

#include "base/thread.h"

namespace tarnwel {

int64_t UnixSeconds(WallTime time) {
    return std::chrono::floor<std::chrono::seconds>(time).time_since_epoch().count();
}

WallTime FromUnix(int64_t seconds, int64_t nanoseconds) {
    constexpr int64_t second = 1'000'000'000;
    constexpr int64_t max = std::numeric_limits<int64_t>::max() / second - 1;
    if (seconds > max) return WallTime::max();
    if (seconds < -max) return WallTime::min();
    return WallTime(Duration(seconds * second + nanoseconds));
}

struct timerEntry : std::enable_shared_from_this<timerEntry> {
    std::function<void()> function;
    MonoTime at;
    uint64_t order = 0;  // when two are due at the same time, the one set first runs first
    bool waiting = false;
    bool running = false;
    std::thread::id runner;
    bool leaving = false;   // its destructor has begun: it can't be set any more
    bool orphaned = false;  // its own function has destroyed the timer
};

// The timers of one clock, by the time when they are due.
class timerQueue {
public:
    // True when it is due before all others now.
    bool set(timerEntry& entry, MonoTime at) {
        const std::lock_guard lock(mutex);
        if (entry.leaving) return false;
        remove(entry);
        entry.at = at;
        entry.order = ++lastOrder;
        entry.waiting = true;
        due.insert(&entry);
        return *due.begin() == &entry;
    }

    void stop(timerEntry& entry) {
        const std::lock_guard lock(mutex);
        remove(entry);
    }

    // Stops it for good and waits for a call in progress.
    void leave(timerEntry& entry) {
        std::unique_lock lock(mutex);
        remove(entry);
        entry.leaving = true;
        entry.orphaned = entry.running && entry.runner == std::this_thread::get_id();
        finished.wait(lock, [&] { return !entry.running || entry.orphaned; });
    }

    bool next(MonoTime& at) {
        const std::lock_guard lock(mutex);
        if (due.empty()) return false;
        at = (*due.begin())->at;
        return true;
    }

    void run(MonoTime now) {
        std::unique_lock lock(mutex);
        while (!due.empty() && (*due.begin())->at <= now) {
            auto& first = **due.begin();
            if (first.running && first.runner != std::this_thread::get_id()) {
                finished.wait(lock);  // set again by its function, which another thread still runs
                continue;
            }
            auto entry = first.shared_from_this();  // the function may destroy its own timer
            remove(*entry);
            entry->running = true;
            entry->runner = std::this_thread::get_id();
            lock.unlock();
            entry->function();
            lock.lock();
            entry->running = false;
            finished.notify_all();
            if (entry->orphaned) {
                // The function may own other timers, so it must not be destroyed under our lock.
                lock.unlock();
                entry.reset();
                lock.lock();
            }
        }
    }

private:
    struct earlier {
        bool operator()(const timerEntry* a, const timerEntry* b) const {
            return std::pair(a->at, a->order) < std::pair(b->at, b->order);
        }
    };

    void remove(timerEntry& entry) {
        if (entry.waiting) due.erase(&entry);
        entry.waiting = false;
    }

    std::mutex mutex;
    std::condition_variable finished;
    std::set<timerEntry*, earlier> due;
    uint64_t lastOrder = 0;
};

Clock::Clock() : queue(std::make_shared<timerQueue>()) {}
Clock::~Clock() = default;

void Clock::runDue(MonoTime now) { queue->run(now); }
bool Clock::nextDue(MonoTime& at) const { return queue->next(at); }

Timer::Timer(Clock& clock, std::function<void()> function)
    : clock(clock), entry(std::make_shared<timerEntry>()) {
    entry->function = std::move(function);
}

Timer::~Timer() { clock.queue->leave(*entry); }

void Timer::Set(Duration after) {
    const auto now = clock.Now().Mono;
    SetAt(after > MonoTime::max() - now ? MonoTime::max() : now + after);
}

void Timer::SetAt(MonoTime at) {
    auto& own = clock;  // the function may destroy this timer as soon as it is set
    if (own.queue->set(*entry, at)) own.sooner();
}

void Timer::Stop() { clock.queue->stop(*entry); }

struct SystemClock::worker {
    std::mutex mutex;
    std::condition_variable changed;
    bool look = false;  // a sooner timer was set, or the end has come
    bool stopping = false;
    Thread thread;
};

SystemClock::SystemClock() : thread(std::make_unique<worker>()) {
    thread->thread = Thread("timers", [this, &self = *thread] {
        std::unique_lock lock(self.mutex);
        while (!self.stopping) {
            self.look = false;
            lock.unlock();
            runDue(Now().Mono);
            MonoTime at;
            const bool any = nextDue(at);
            lock.lock();
            const auto woken = [&] { return self.look; };
            // A day at most: far times overflow in some standard libraries' waits.
            if (any) {
                self.changed.wait_until(lock, std::min(at, Now().Mono + std::chrono::hours(24)),
                                        woken);
            } else {
                self.changed.wait(lock, woken);
            }
        }
    });
}

SystemClock::~SystemClock() {
    {
        const std::lock_guard lock(thread->mutex);
        thread->stopping = thread->look = true;
    }
    thread->changed.notify_all();
    thread->thread.Join();
}

Moment SystemClock::Now() const {
    return {std::chrono::system_clock::now(), std::chrono::steady_clock::now()};
}

void SystemClock::sooner() {
    {
        const std::lock_guard lock(thread->mutex);
        thread->look = true;
    }
    thread->changed.notify_all();
}

}  // namespace tarnwel
