#pragma once

#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <thread>

#include "base/clock.h"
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

class alarm;

// The alarms of an event loop, which calls `run` itself. So a stopped alarm never goes off, even if
// it was already due.
class alarms {
public:
    explicit alarms(Clock& clock) : clock(clock) {}

    std::optional<MonoTime> next() const;
    void run();  // runs the alarms that are due

private:
    friend class alarm;
    Clock& clock;
    std::multimap<MonoTime, alarm*> due;
};

// Calls a function once after some time. The function may destroy the alarm's owner, but only at
// the end of the event loop's step.
class alarm {
public:
    alarm(alarms& all, std::function<void()> ring) : all(all), ring(std::move(ring)) {}
    ~alarm() { stop(); }
    alarm(const alarm&) = delete;
    alarm& operator=(const alarm&) = delete;

    void set(Duration after);  // replaces an earlier setting
    void stop();

private:
    friend class alarms;
    alarms& all;
    const std::function<void()> ring;
    std::optional<std::multimap<MonoTime, alarm*>::iterator> place;
};

}  // namespace tarnwel::transport
