#pragma once

#include <atomic>
#include <functional>
#include <vector>

namespace tarnwel::hap {

// Runs jobs that may block, on a limited number of threads that all callers share.
//
// Each thread that takes a job starts one more thread for the next job. So a job that blocks delays
// no other, and quick jobs are done before a second thread has started. If no thread can be
// started, the caller does the work alone.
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
