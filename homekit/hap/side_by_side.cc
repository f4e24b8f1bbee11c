/*
 * The caller of run takes jobs itself, and whoever takes a job may start a helper for the next
 * one. Helpers share the crew's index and flag under its mutex, while all crews of one object
 * share the count of free threads.
 */
#include "homekit/hap/side_by_side.h"

#include "base/threads.h"

namespace tarnwel::hap {

// The threads that work for one caller.
struct sideBySide::crew {
    void work() {
        while (const auto* job = take()) (*job)();
    }

    const std::function<void()>* take() {
        MutexLock lock(mutex);
        if (next == jobs.size()) return nullptr;
        const auto& job = jobs[next++];
        // At most one helper is on its way at a time.
        const bool callsHelp = next < jobs.size() && !std::exchange(helpComes, true);
        lock.Unlock();
        if (callsHelp && !callHelp()) helpArrived();
        return &job;
    }

    bool callHelp() {
        const auto help = [this] {
            helpArrived();
            work();
            free++;
        };
        // The decrement is atomic, so two crews can't both get the last thread.
        if (free-- > 0 && threads.Start("hap write", help)) return true;
        free++;
        return false;
    }

    void helpArrived() {
        const MutexLock lock(mutex);
        helpComes = false;
    }

    const std::vector<std::function<void()>>& jobs;
    std::atomic<int>& free;

    Mutex mutex;
    size_t next GUARDED_BY(mutex) = 0;
    bool helpComes GUARDED_BY(mutex) = false;

    Threads threads;  // last: it waits for them
};

void sideBySide::run(const std::vector<std::function<void()>>& jobs) {
    crew workers{.jobs = jobs, .free = free};
    workers.work();
}

}  // namespace tarnwel::hap
