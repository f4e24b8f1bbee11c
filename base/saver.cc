/*
 * Runs `save` in the background after a change, and again ten seconds after a failure. Save, run
 * and the destructor share `unsaved` and `failing` under the mutex, but `save` itself runs without
 * it, so that a caller of Save may hold a lock that `save` needs.
 */
#include "base/saver.h"

#include <algorithm>
#include <utility>

#include "base/text.h"

namespace tarnwel {

namespace {

constexpr Duration retryAfter = std::chrono::seconds(10);

}  // namespace

// `work` is made last, since its run needs the other members. It takes this->what because the
// parameter has been moved from.
Saver::Saver(Clock& clock, std::string what, std::function<Result<void>()> save, Logf logf)
    : what(std::move(what)),
      save(std::move(save)),
      logf(std::move(logf)),
      work(Context::Root(clock), this->what, [this](const Context&) { run(); }) {}

Saver::~Saver() {
    {
        const MutexLock lock(mutex);
        if (unsaved) work.Set({});
    }
    // The mutex must be free by now, since run takes it.
    work.Settle();
}

void Saver::Save(Duration within) {
    const MutexLock lock(mutex);
    unsaved = true;
    // While the disk fails, a change must not bring the next try forward: Save() then asks for 10
    // s, not 0.
    work.SetAtLatest(failing ? std::max(within, retryAfter) : within);
}

void Saver::run() {
    {
        const MutexLock lock(mutex);
        // Cleared before saving, so a change made during `save` sets it again and gets a run of
        // its own.
        if (!std::exchange(unsaved, false)) return;
    }
    const auto saved = save();
    MutexLock lock(mutex);
    const bool wasFailing = std::exchange(failing, !saved);
    if (!saved) {
        unsaved = true;
        work.SetAtLatest(retryAfter);
    }
    lock.Unlock();
    if (!saved && !wasFailing) logf("{}: {}; saved as soon as the disk works", what, saved.error());
    if (saved && wasFailing) logf("{}: saved, the disk works again", what);
}

}  // namespace tarnwel
