#pragma once

#include <optional>
#include <string>

#include "base/backoff.h"
#include "base/threads.h"
#include "internal/hapcam/core.h"

namespace tarnwel::hapcam {

// A camera's latest picture. One fetch runs at a time, on its own thread. It continues when its
// callers have given up.
//
// Any thread may call it. The destructor cancels a fetch and waits for it.
class snapshotCache {
public:
    explicit snapshotCache(const cameraCore& core);
    ~snapshotCache();

    // With `keepStale` it fetches only if there is no picture. First it waits up to 3 s while
    // `fetchNext` fetches. All callers share this wait: a phone asks several times before it starts
    // a live view.
    Result<TimedPicture> get(const Context& context, bool keepStale);
    void markStale();
    void fetchNext();                        // marks it as stale, and fetches the next one at once
    void awaitNext(const Context& context);  // waits up to 3 s while `fetchNext` fetches
    WallTime taken() const;
    void setLife(Duration time);

private:
    void makeStale() REQUIRES(mutex);
    void startFetch() REQUIRES(mutex);
    void awaitFetch(const Context& context, Duration limit) REQUIRES(mutex);
    void fetch();
    // Both return the line to log, if any.
    std::string keep(TimedPicture fetched, const Moment& now) REQUIRES(mutex);
    std::string noteFailure(const Error& error, const Moment& now) REQUIRES(mutex);

    const cameraCore& core;
    Scope life;

    mutable Mutex mutex;
    Condition fetchEnded;
    bool fetching GUARDED_BY(mutex) = false;
    bool outdated GUARDED_BY(mutex) = false;  // marked as stale since the running fetch began
    bool awaited GUARDED_BY(mutex) = false;  // until the fetch for the latest `fetchNext` has ended
    std::optional<MonoTime> waitEnd GUARDED_BY(mutex);  // of `get`; none before its first caller
    uint64_t fetches GUARDED_BY(mutex) = 0;             // completed ones

    TimedPicture picture GUARDED_BY(mutex);               // empty until a fetch succeeds
    std::optional<MonoTime> fetchedAt GUARDED_BY(mutex);  // none: the picture is stale
    Duration freshFor GUARDED_BY(mutex);

    Backoff backoff GUARDED_BY(mutex);
    MonoTime retryAt GUARDED_BY(mutex) = MonoTime::min();
    int failures GUARDED_BY(mutex) = 0;  // in a row
    std::optional<Error> lastError GUARDED_BY(mutex);
    MonoTime loggedAt GUARDED_BY(mutex);  // when lastError was last logged

    Threads threads;
};

}  // namespace tarnwel::hapcam
