#pragma once

#include <atomic>
#include <functional>
#include <vector>

namespace tarnwel::hap {

// Runs jobs of which any may block, on a limited number of threads that all callers share.
//
// Whoever takes up a job has one more thread come for the next. So a job that blocks holds up none,
// and quick ones are done before a second thread is there. Without a thread to be had, the caller
// does the work alone.
class sideBySide {
public:
    explicit sideBySide(int maxThreads) : free(maxThreads) {}

    // Begins the jobs in their order and returns when all are done. None may throw.
    void run(const std::vector<std::function<void()>>& jobs);

private:
    struct crew;

    std::atomic<int> free;  // how many threads may still be started
};

}  // namespace tarnwel::hap
