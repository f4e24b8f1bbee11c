#pragma once

#include <deque>
#include <functional>
#include <memory>
#include <thread>

#include "base/log.h"
#include "base/mutex.h"
#include "base/result.h"

namespace tarnwel::transport {

// The one thread that owns the sessions and exchanges, for those who want something of them.
class owner {
public:
    virtual ~owner() = default;

    // Has it run `work` later. False when it won't, since the node is closed.
    virtual bool post(std::function<void()> work) = 0;

    // Has it run `work` and waits until that is done. ErrNodeClosed when it was not.
    virtual Result<void> call(const std::function<void()>& work) = 0;
};

class eventLoop final : public owner {
public:
    bool post(std::function<void()> work) override;
    Result<void> call(const std::function<void()>& work) override;

    // As post, but waits while a few of its kind are still to be run: so datagrams pile up in the
    // socket and not here.
    bool feed(std::function<void()> work);

    // Runs what comes on this thread, one after another, until `close`; after each `tidy`.
    void run(const Logf& logf, const std::function<void()>& tidy);

    // What was not begun is never run.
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
