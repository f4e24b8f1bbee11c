#include "base/outage.h"

#include <utility>

namespace tarnwel {

void Outage::Note(bool answers, MonoTime now) {
    const MutexLock lock(mutex);
    const bool lasted = std::exchange(lasts, !answers);
    if (!lasted || !answers) return;
    ended = now;
    over.NotifyAll();
}

bool Outage::Lasts() const {
    const MutexLock lock(mutex);
    return lasts;
}

Result<void> Outage::Pause(const Context& context, Backoff& pauses, MonoTime began) {
    const Scope pause(context, pauses.Next(context.Time().Now().Mono - began));
    const MutexLock lock(mutex);
    const auto isOver = [&]() REQUIRES(mutex) { return ended > began; };
    if (over.Wait(pause, mutex, isOver)) pauses.Reset();
    if (context.Ended()) return context.Cause();
    return {};
}

}  // namespace tarnwel
