#pragma once

#include "base/backoff.h"
#include "base/context.h"
#include "base/mutex.h"
#include "base/result.h"

namespace tarnwel {

// Whether a cloud answers to which we have several connections. The one that asks it regularly
// notes that. When an outage is over, the others needn't wait until their long pauses are, too.
//
// Any thread may call it.
class Outage {
public:
    void Note(bool answers, MonoTime now);

    bool Lasts() const;

    // The pause after a failed try, which began at this time. It ends with the outage, and then the
    // pauses begin anew. There is none if the outage ended during the try.
    Result<void> Pause(const Context& context, Backoff& pauses, MonoTime began);

private:
    mutable Mutex mutex;
    Condition over;
    bool lasts GUARDED_BY(mutex) = false;
    MonoTime ended GUARDED_BY(mutex) = MonoTime::min();  // the last one
};

}  // namespace tarnwel
