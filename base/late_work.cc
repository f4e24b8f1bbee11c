/*
 * Runs a function on a thread of its own once its time has come. `due` holds the one pending time:
 * the timer, a setting or Settle starts a thread when it has passed, and run then repeats until
 * nothing is due. `mutex` guards this state but is released during the function, which may
 * therefore set the next time itself.
 */
#include "base/late_work.h"

#include <algorithm>
#include <utility>

namespace tarnwel {

namespace {

constexpr std::chrono::seconds retryWithoutThread{1};

}  // namespace

LateWork::LateWork(const Context& parent, std::string name,
                   std::function<void(const Context&)> function)
    : name(std::move(name)),
      function(std::move(function)),
      life(parent),
      timer(parent.Time(), [this] {
          const MutexLock lock(mutex);
          startIfDue();
      }) {}

LateWork::~LateWork() {
    // After this isDue is false, so Settle starts nothing new and only waits for a running call.
    life.Cancel();
    Settle();  // the function may still set the timer
}

void LateWork::Set(Duration after) {
    const MutexLock lock(mutex);
    schedule(after);
}

void LateWork::SetAtLatest(Duration after) {
    const MutexLock lock(mutex);
    if (!due || *due - life.Time().Now().Mono > after) schedule(after);
}

void LateWork::Cancel() {
    const MutexLock lock(mutex);
    due.reset();
    timer.Stop();
}

void LateWork::Settle() {
    const MutexLock lock(mutex);
    startIfDue();
    ended.Wait(mutex, [&]() REQUIRES(mutex) { return !running; });
}

void LateWork::schedule(Duration after) {
    const auto now = life.Time().Now().Mono;
    // Limits the sum to the latest time there is, so a huge `after` can't overflow.
    due = now + std::min(after, MonoTime::max() - now);
    if (after > Duration::zero()) return timer.SetAt(*due);
    timer.Stop();
    startIfDue();
}

bool LateWork::isDue() const { return due && *due <= life.Time().Now().Mono && !life.Ended(); }

void LateWork::startIfDue() {
    // A running thread checks isDue again after its call, so it needs no second one.
    if (running || !isDue()) return;
    running = threads.Start(name, [this] { run(); });
    // `due` stays set, so the timer tries again.
    if (!running) timer.Set(retryWithoutThread);
}

void LateWork::run() {
    MutexLock lock(mutex);
    while (isDue()) {
        // Cleared before the call, so that a setting made during it is kept for the next round.
        due.reset();
        lock.Unlock();
        function(life);
        lock.Lock();
    }
    running = false;
    ended.NotifyAll();
}

}  // namespace tarnwel
