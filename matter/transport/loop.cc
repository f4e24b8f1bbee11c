/*
 * Runs queued work, one item at a time, on the thread that calls `run`, and keeps the timers for
 * it. Other threads hand in work through `post`, `feed` or `call` under one mutex. `run` takes the
 * oldest item, executes it and then `tidy` without the lock, and releases a waiting caller last.
 * `close` is final, since nothing resets `closed`. The alarms take no lock, so they must stay on
 * one thread.
 */
#include "matter/transport/loop.h"

#include <utility>

#include "base/thread.h"
#include "matter/transport/session.h"

namespace tarnwel::transport {

namespace {
constexpr size_t maxFed = 16;
}

bool eventLoop::post(std::function<void()> work) {
    {
        const MutexLock lock(mutex);
        if (closed) return false;
        items.push_back({.work = std::move(work)});
    }
    arrived.NotifyOne();
    return true;
}

Result<void> eventLoop::call(const std::function<void()>& work) {
    waiting caller;
    MutexLock lock(mutex);
    if (closed) return ErrNodeClosed;
    // It would wait for itself forever.
    if (runner == std::this_thread::get_id()) return Error("transport: called by its own hook");
    // The item points into this stack frame. The pointer stays valid because `call` waits until
    // `over` is set, by `run` after the work or by `close` without it.
    items.push_back({.work = work, .caller = &caller});
    arrived.NotifyOne();
    finished.Wait(mutex, [&] { return caller.over; });
    if (!caller.done) return ErrNodeClosed;
    return {};
}

bool eventLoop::feed(std::function<void()> work) {
    {
        const MutexLock lock(mutex);
        taken.Wait(mutex, [&]() REQUIRES(mutex) { return closed || fed < maxFed; });
        if (closed) return false;
        fed++;
        items.push_back({.work = std::move(work), .fed = true});
    }
    arrived.NotifyOne();
    return true;
}

void eventLoop::run(const Logf& logf, const std::function<void()>& tidy) {
    MutexLock lock(mutex);
    runner = std::this_thread::get_id();
    while (true) {
        arrived.Wait(mutex, [&]() REQUIRES(mutex) { return closed || !items.empty(); });
        if (closed) break;
        item next = std::move(items.front());
        items.pop_front();
        if (next.fed) fed--;
        lock.Unlock();
        if (next.fed) taken.NotifyOne();

        const bool done = RunCaught(logf, "transport", next.work);
        RunCaught(logf, "transport", tidy);
        // Destroys what the function holds while the mutex is free, since a destructor may post,
        // and before a waiting caller goes on.
        next.work = nullptr;

        lock.Lock();
        if (next.caller != nullptr) {
            *next.caller = {.over = true, .done = done};
            finished.NotifyAll();
        }
    }
    runner = {};
}

void eventLoop::close() {
    std::deque<item> dropped;  // destroyed after unlocking, since their destructors may post
    const MutexLock lock(mutex);
    closed = true;
    dropped.swap(items);
    for (const auto& item : dropped) {
        if (item.caller != nullptr) item.caller->over = true;
    }
    arrived.NotifyAll();
    taken.NotifyAll();
    finished.NotifyAll();
}

std::optional<MonoTime> alarms::next() const {
    if (due.empty()) return {};
    return due.begin()->first;
}

void alarms::run() {
    const auto now = clock.Now().Mono;
    while (!due.empty() && due.begin()->first <= now) {
        alarm& first = *due.begin()->second;
        // Stopped first, so that the function can set the same alarm again and the loop moves on
        // to the next one.
        first.stop();
        first.ring();
    }
}

void alarm::set(Duration after) {
    stop();
    place = all.due.emplace(all.clock.Now().Mono + after, this);
}

void alarm::stop() {
    if (place) all.due.erase(*place);
    place.reset();
}

}  // namespace tarnwel::transport
