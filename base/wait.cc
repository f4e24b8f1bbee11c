#include "base/wait.h"

namespace tarnwel {

Result<void> Sleep(const Context& context, Duration time) {
    Signal never;
    TRY(never.WaitFor(context, time));
    return {};
}

void Signal::Set() {
    {
        MutexLock lock(mutex);
        set = true;
    }
    changed.NotifyAll();
}

Result<void> Signal::Wait(const Context& context) {
    MutexLock lock(mutex);
    if (!changed.Wait(context, mutex, [&]() REQUIRES(mutex) { return set; })) {
        return context.Cause();
    }
    set = false;
    return {};
}

Result<bool> Signal::WaitFor(const Context& context, Duration time) {
    const Scope limited(context, time);
    if (Wait(limited)) return true;
    if (context.Ended()) return context.Cause();
    return false;
}

}  // namespace tarnwel
