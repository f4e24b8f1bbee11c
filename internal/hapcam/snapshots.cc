/*
 * Keeps a camera's latest picture and refreshes it on a background thread. `get` returns the
 * stored picture even if it is stale, and starts a fetch for later callers; apart from the short
 * wait after `fetchNext`, it waits only if there is no picture yet. `fetch` asks the source
 * without holding the mutex, then stores the picture or the failure under it and wakes the
 * waiters. After a failure, `retryAt` holds back the next try until its time comes or the picture
 * is marked as stale.
 */
#include "internal/hapcam/snapshots.h"

#include "base/text.h"
#include "internal/hapcam/camera.h"

namespace tarnwel::hapcam {
namespace {

using namespace std::chrono_literals;

constexpr Duration usualLife = 10s;
constexpr Duration fetchTimeout = 15s;
constexpr Duration maxWaitForNext = 3s;
constexpr Backoff::Rule retries{.First = 5s, .Max = 60s};
constexpr Duration sameFailureLoggedEvery = 10min;

Result<TimedPicture> ask(Source& source, const Context& context) {
    TimedPicture picture;
    if (auto* timed = dynamic_cast<TimedSource*>(&source)) {
        TRY(picture, timed->SnapshotAt(context));
    } else {
        TRY(picture.JPEG, source.Snapshot(context));
    }
    // An empty picture counts as a failure, so an empty one in the cache can only mean that there
    // is none yet.
    if (picture.JPEG.empty()) return ErrEmptyPicture;
    return picture;
}

}  // namespace

snapshotCache::snapshotCache(const cameraCore& core)
    : core(core), life(Context::Root(core.clock)), freshFor(usualLife), backoff(retries) {}

// This ends the context of a running fetch. `threads` is the last member and so is destroyed
// first, while the state that `fetch` uses still exists.
snapshotCache::~snapshotCache() { life.Cancel(); }

Result<TimedPicture> snapshotCache::get(const Context& context, bool keepStale) {
    const MutexLock lock(mutex);
    // The first caller after `fetchNext` sets the end for all: if it comes at 10 s, one that comes
    // at 12 s waits 1 s at most.
    if (!waitEnd) waitEnd = core.clock.Now().Mono + maxWaitForNext;
    awaitFetch(context, *waitEnd - core.clock.Now().Mono);
    const auto now = core.clock.Now().Mono;
    if (!picture.JPEG.empty()) {
        const bool stale = !fetchedAt || now - *fetchedAt >= freshFor;
        if (stale && now >= retryAt && !keepStale) startFetch();
        return picture;
    }
    if (now >= retryAt) {
        startFetch();
        const auto before = fetches;
        // The count is needed because `fetch` may start a follow-up before this thread wakes, and
        // `fetching` would be true again.
        const auto ended = [&]() REQUIRES(mutex) { return !fetching || fetches != before; };
        if (!fetchEnded.Wait(context, mutex, ended)) return context.Cause();
    }
    if (!picture.JPEG.empty()) return picture;
    return lastError.value_or(Error("hapcam: couldn't start a thread to fetch a picture"));
}

void snapshotCache::markStale() {
    const MutexLock lock(mutex);
    makeStale();
}

void snapshotCache::fetchNext() {
    const MutexLock lock(mutex);
    makeStale();
    startFetch();
    // If a fetch was already running, `startFetch` did nothing, but `outdated` makes `fetch` start
    // another at its end. `awaited` stays set until that one is done.
    awaited = fetching;
    waitEnd.reset();
}

void snapshotCache::awaitNext(const Context& context) {
    const MutexLock lock(mutex);
    awaitFetch(context, maxWaitForNext);
}

void snapshotCache::awaitFetch(const Context& context, Duration limit) {
    if (!awaited) return;
    fetchEnded.Wait(Scope(context, limit), mutex, [&]() REQUIRES(mutex) { return !awaited; });
}

void snapshotCache::makeStale() {
    fetchedAt.reset();
    retryAt = MonoTime::min();
    outdated = fetching;
}

WallTime snapshotCache::taken() const {
    const MutexLock lock(mutex);
    return picture.Taken;
}

void snapshotCache::setLife(Duration time) {
    const MutexLock lock(mutex);
    freshFor = time == 0s ? usualLife : time;
}

void snapshotCache::startFetch() {
    if (!fetching) fetching = threads.Start("snapshot", [this] { fetch(); });
}

void snapshotCache::fetch() {
    Result<TimedPicture> fetched = ErrEmptyPicture;
    if (const auto crash =
            CrashOf([&] { fetched = ask(core.source, Scope(life, fetchTimeout)); })) {
        fetched = Error("hapcam: crashed: " + *crash);
    }
    const auto now = core.clock.Now();

    MutexLock lock(mutex);
    const auto line = fetched ? keep(*std::move(fetched), now) : noteFailure(fetched.error(), now);
    // This has to precede the restart below: while `fetching` is set, `startFetch` does nothing
    // and `makeStale` sets `outdated` again.
    fetching = false;
    fetches++;
    if (std::exchange(outdated, false)) {  // the picture may be from before the change
        makeStale();
        if (awaited) startFetch();
    }
    awaited = awaited && fetching;
    lock.Unlock();
    if (!line.empty() && !life.Ended()) core.logf("camera {} snapshot: {}", core.name, line);
    fetchEnded.NotifyAll();
}

std::string snapshotCache::keep(TimedPicture fetched, const Moment& now) {
    picture = std::move(fetched);
    // An unknown or future time becomes the time of the fetch.
    if (picture.Taken == WallTime() || picture.Taken > now.Wall) picture.Taken = now.Wall;
    fetchedAt = now.Mono;
    retryAt = MonoTime::min();
    backoff.Reset();
    lastError.reset();
    const int failed = std::exchange(failures, 0);
    return failed > 0 ? Format("working again after {} failed tries", failed) : "";
}

std::string snapshotCache::noteFailure(const Error& error, const Moment& now) {
    if (Is(error, ErrStreaming)) {  // the next may succeed as soon as the stream has ended
        lastError = error;
        return "";
    }
    failures++;
    retryAt = now.Mono + backoff.Next();
    // The texts are compared before `lastError` is replaced. A repeated one is logged again only
    // after 10 minutes, a different one at once.
    const bool same = lastError && lastError->Text() == error.Text();
    lastError = error;
    if (same && now.Mono - loggedAt < sameFailureLoggedEvery) return "";
    loggedAt = now.Mono;
    const auto shown = picture.JPEG.empty() ? "no picture yet"
                                            : Format("showing the one taken {} ago",
                                                     wholeSeconds(now.Wall - picture.Taken));
    return Format("{}; {} ({} failed tries)", error, shown, failures);
}

}  // namespace tarnwel::hapcam
