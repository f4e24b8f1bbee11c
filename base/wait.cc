#include "base/wait.h"

#include <utility>

namespace tarnwel {

Result<void> Sleep(const Context& context, Duration time) {
    Signal never;
    TRY(never.WaitFor(context, time));
    return {};
}

void Signal::Set() {
    const MutexLock lock(mutex);
    set = true;
    changed.NotifyAll();
}

Result<void> Signal::Wait(const Context& context) {
    const MutexLock lock(mutex);
    const bool woken =
        !context.Ended() && changed.Wait(context, mutex, [&]() REQUIRES(mutex) { return set; });
    if (!woken) return context.Cause();
    set = false;
    return {};
}

Result<bool> Signal::WaitFor(const Context& context, Duration time) {
    const Scope limited(context, time);
    if (Wait(limited)) return true;
    if (context.Ended()) return context.Cause();
    const MutexLock lock(mutex);
    return std::exchange(set, false);  // set while the time ran out
}

}  // namespace tarnwel
