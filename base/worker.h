#pragma once

#include <functional>
#include <string>
#include <utility>

#include "base/context.h"
#include "base/thread.h"

namespace tarnwel {

// A thread with a context of its own, which ends with `parent` or with this object. The destructor
// waits for the thread: declare it last, so that it stops before what it uses goes away.
//
//     Worker poller{context, "lamp", [this](const Context& life) { poll(life); }};
class Worker {
public:
    Worker(const Context& parent, const std::string& name, std::function<void(const Context&)> run)
        : life(parent), thread(name, [this, run = std::move(run)] { run(life); }) {}
    ~Worker() { Stop(); }

    // Ends the context without waiting. Any thread may call it.
    void Cancel() { life.Cancel(); }
    // Ends the context and waits for the thread. For the owner alone; can be called again.
    void Stop() {
        Cancel();
        thread.Join();
    }

private:
    Scope life;
    Thread thread;
};

}  // namespace tarnwel
