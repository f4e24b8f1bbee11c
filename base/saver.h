#pragma once

#include <functional>
#include <string>

#include "base/late_work.h"
#include "base/log.h"
#include "base/result.h"

namespace tarnwel {

// Saves something in the background, and again until the disk takes it. It logs the first failure
// and the success after it.
//
// Any thread may call it, with any lock held that `save` takes. Declare it after everything that
// `save` uses.
class Saver {
public:
    // `save` writes the latest state and runs on a thread of its own, once at a time. `what` is the
    // thread's name and begins log lines: "valve times".
    Saver(Clock& clock, std::string what, std::function<Result<void>()> save, Logf logf);
    ~Saver();  // saves what isn't saved yet, or tries once

    // The state has changed. Within this time it is saved, together with all later changes.
    void Save(Duration within = {});

private:
    void run();

    const std::string what;
    const std::function<Result<void>()> save;
    const Logf logf;

    Mutex mutex;
    bool unsaved GUARDED_BY(mutex) = false;
    bool failing GUARDED_BY(mutex) = false;

    LateWork work;
};

}  // namespace tarnwel
