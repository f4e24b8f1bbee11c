#include "base/mutex.h"

#include "base/context.h"

namespace tarnwel {

void Condition::NotifyOne() {
    const std::lock_guard lock(inner);
    condition.notify_one();
}

void Condition::NotifyAll() {
    const std::lock_guard lock(inner);
    condition.notify_all();
}

void Condition::block(Mutex& mutex) NO_THREAD_SAFETY_ANALYSIS {
    std::unique_lock lock(inner);
    mutex.Unlock();
    condition.wait(lock);
    lock.unlock();
    mutex.Lock();
}

bool Condition::block(const Context& context, Mutex& mutex) NO_THREAD_SAFETY_ANALYSIS {
    const EndHook hook(context, [this] { NotifyAll(); });
    std::unique_lock lock(inner);
    mutex.Unlock();
    if (!context.Ended()) condition.wait(lock);
    lock.unlock();
    mutex.Lock();
    return !context.Ended();
}

}  // namespace tarnwel
