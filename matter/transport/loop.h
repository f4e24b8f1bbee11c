#pragma once

#include <deque>
#include <functional>
#include <memory>
#include <thread>

#include "base/log.h"
#include "base/mutex.h"
#include "base/result.h"

namespace tarnwel::transport {

// The thread that owns the sessions and exchanges, as other threads see it.
class owner {
public:
    virtual ~owner() = default;

    // Runs `work` on that thread later. Returns false if the node is closed and it won't run.
    virtual bool post(std::function<void()> work) = 0;

    // Runs `work` on that thread and waits for its end. Gives ErrNodeClosed if it was not run.
    virtual Result<void> call(const std::function<void()>& work) = 0;
};

class eventLoop final : public owner {
public:
    bool post(std::function<void()> work) override;
    Result<void> call(const std::function<void()>& work) override;

    // Same as post, but waits while several such items are still queued. So excess datagrams wait
    // in the socket and not here.
    bool feed(std::function<void()> work);

    // Runs all work on this thread, one item after another, until `close`. Calls `tidy` after each.
    void run(const Logf& logf, const std::function<void()>& tidy);

    // Work that has not begun is never run.
    void close();

private:
    struct waiting {
        bool over = false;
        bool done = false;
    };
    struct item {
        std::function<void()> work;
        waiting* caller = nullptr;
        bool fed = false;
    };

    Mutex mutex;
    Condition arrived;
    Condition taken;
    Condition finished;
    std::deque<item> items GUARDED_BY(mutex);
    size_t fed GUARDED_BY(mutex) = 0;
    bool closed GUARDED_BY(mutex) = false;
    std::thread::id runner GUARDED_BY(mutex);
};

}  // namespace tarnwel::transport
