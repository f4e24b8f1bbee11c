#pragma once

#include <functional>
#include <optional>
#include <string>

#include "base/context.h"
#include "base/mutex.h"
#include "base/threads.h"

namespace tarnwel {

// A Timer whose function may block: it runs on a thread of its own, which exists only for that
// time. Calls never overlap; one that falls due during another follows it.
//
// Any thread may call it, the function too. Set and Cancel never wait for the function, so they may
// be called with a lock held that it takes; therefore a call that has just begun can still come
// after them. The destructor ends the function's context and waits for a call in progress: declare
// it last, and don't destroy it under such a lock or from the function.
class LateWork {
public:
    // No call begins after `parent` has ended. `name` is the thread's.
    LateWork(const Context& parent, std::string name, std::function<void(const Context&)> function);
    ~LateWork();

    void Set(Duration after);          // replaces an earlier setting; zero or less means at once
    void SetAtLatest(Duration after);  // leaves a setting for an earlier time as it is
    void Cancel();

    // Waits until no call is due or in progress. Not from the function.
    void Settle();

private:
    void schedule(Duration after) REQUIRES(mutex);
    bool isDue() const REQUIRES(mutex);
    void startIfDue() REQUIRES(mutex);
    void run();

    const std::string name;
    const std::function<void(const Context&)> function;
    Scope life;

    Mutex mutex;
    Condition ended;
    std::optional<MonoTime> due GUARDED_BY(mutex);
    bool running GUARDED_BY(mutex) = false;

    Threads threads;
    Timer timer;
};

}  // namespace tarnwel
