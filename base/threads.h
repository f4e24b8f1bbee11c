#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <vector>

#include "base/mutex.h"
#include "base/thread.h"

namespace tarnwel {

// Threads that come and go, with one owner who waits for them all. Any thread may start more.
class Threads {
public:
    ~Threads() { Join(); }

    // False when the system can't start a thread. Then `run` is destroyed without a call.
    bool Start(const std::string& name, std::function<void()> run);
    // Waits until none is left, those started meanwhile included. Not to be called by one of them.
    void Join();

private:
    Mutex mutex;
    Condition changed;
    uint64_t last GUARDED_BY(mutex) = 0;
    std::map<uint64_t, Thread> running GUARDED_BY(mutex);
    std::vector<Thread> ended GUARDED_BY(mutex);  // still to be joined, which is quick
};

}  // namespace tarnwel
