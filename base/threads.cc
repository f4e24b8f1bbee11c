#include "base/threads.h"

#include <system_error>
#include <utility>

namespace tarnwel {

bool Threads::Start(const std::string& name, std::function<void()> run) {
    std::vector<Thread> toJoin;
    const MutexLock lock(mutex);
    toJoin.swap(ended);
    const uint64_t id = ++last;
    try {
        running.emplace(id, Thread(name, [this, id, run = std::move(run)]() mutable {
                            run();
                            run = nullptr;  // destroys what it captured before Join returns
                            {
                                const MutexLock ending(mutex);
                                ended.push_back(std::move(running.at(id)));
                                running.erase(id);
                            }
                            changed.NotifyAll();
                        }));
        return true;
    } catch (const std::system_error&) {
        return false;
    }
}

void Threads::Join() {
    std::vector<Thread> toJoin;
    MutexLock lock(mutex);
    changed.Wait(mutex, [&]() REQUIRES(mutex) { return running.empty(); });
    toJoin.swap(ended);
    lock.Unlock();
}

}  // namespace tarnwel
