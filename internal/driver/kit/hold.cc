/*
 * Decides whether Home shows a value that it wrote or one that the device reports. Write opens a
 * `waiting` wish whose path lists the values still to be expected; Sent starts its patience, Fail
 * takes a write out of it, and Lose lets the next report decide. Reports and accepted answers meet
 * in `take`, which moves along the path. A wish ends in `release`, called when the path is done,
 * when the patience is over or when nothing is left to wait for.
 */
#include "internal/driver/kit/hold.h"

#include <algorithm>
#include <functional>
#include <utility>

namespace tarnwel::driver {
namespace {

constexpr Duration nextReport = std::chrono::seconds(25);  // from a device that is polled

}  // namespace

Hold::Hold(Clock& clock, hap::CharacteristicPtr value, Duration patience, Duration lag,
           std::function<void()> show)
    : Char(std::move(value)), show(std::move(show)), clock(clock), patience(patience), lag(lag) {}

Result<void> Hold::Send(const hap::Value& value, const std::function<Result<void>()>& send) {
    // Registered before sending, so that a report that arrives during `send` is already judged
    // against this write.
    const auto write = Write(value);
    auto sent = send();
    sent ? Sent(write) : Fail(write);
    return sent;
}

uint64_t Hold::Write(const hap::Value& value) {
    const MutexLock lock(mutex);
    std::vector<expected> path{{reported, 0}};
    if (reported.IsNothing() && Char->IsKnown()) path[0].value = Char->Value();
    if (waiting) path = std::move(waiting->path);
    path.push_back({hap::Normalize(Char->Format, value), ++writes});
    // `until` is back at its maximum, so a timer left from an earlier write finds nothing to do in
    // `expire` before the patience starts anew.
    waiting = {.path = std::move(path), .outages = Char->Outages()};
    overtaken = true;
    return writes;
}

void Hold::Sent(uint64_t write) {
    const MutexLock lock(mutex);
    if (!waiting || waiting->path.back().write != write) return;
    if (show) set(waiting->path.back().value);
    await();
}

void Hold::Fail(uint64_t write) {
    const MutexLock lock(mutex);
    if (!waiting) return;
    auto& path = waiting->path;
    const bool wasLast = path.back().write == write;
    // The first one stays, since it has been reported.
    path.erase(std::remove_if(path.begin() + 1, path.end(),
                              [&](const expected& one) { return one.write == write; }),
               path.end());
    if (!wasLast) return;
    if (path.size() == 1) return release(path[0].value);
    set(path.back().value);
    await();
}

void Hold::Lose(uint64_t write) {
    const MutexLock lock(mutex);
    if (write != writes || !waiting) return;
    waiting->lost = true;
    waiting->until = clock.Now().Mono;
    patienceOver.SetAt(waiting->until + nextReport);
}

bool Hold::IsLatest(uint64_t write) const {
    const MutexLock lock(mutex);
    return write == writes;
}

void Hold::Report(const hap::Value& value) {
    const MutexLock lock(mutex);
    overtaken = true;
    lagOver = clock.Now().Mono + lag;
    take(value);
}

void Hold::Ask() {
    const MutexLock lock(mutex);
    overtaken = false;
}

void Hold::Answer(const hap::Value& value) {
    const MutexLock lock(mutex);
    const bool mayBeOld = clock.Now().Mono < lagOver;
    if (std::exchange(overtaken, false)) return;
    // With a lag of 10 s, an answer 9 s after a report counts only if it has the same value.
    if (mayBeOld && hap::Normalize(Char->Format, value) != reported) return;
    take(value);
}

void Hold::set(const hap::Value& value) {
    Char->SetValue(value);
    if (show) show();
}

// A device that was told "on" and then "off" may report "off" first, from before both. So each
// report counts as the oldest value that it can be.
void Hold::take(const hap::Value& value) {
    reported = hap::Normalize(Char->Format, value);
    if (!waiting || waiting->lost) return release();
    waiting->heard = true;
    if (waiting->until < MonoTime::max() && wasAway()) await();
    if (clock.Now().Mono >= waiting->until) return release();
    auto& path = waiting->path;
    // After 3 was reported and 1 and 3 written, the path is 3, 1, 3. A report of 3 matches the
    // first and changes nothing; then 1 leaves 1, 3, and the next 3 leaves one value, which ends
    // the wish.
    const auto reached = std::ranges::find(path, reported, &expected::value);
    if (reached == path.end()) return;
    path.erase(path.begin(), reached);
    const auto other = std::ranges::adjacent_find(path, std::not_equal_to(), &expected::value);
    if (other == path.end()) release();
}

void Hold::await() {
    waiting->until = clock.Now().Mono + patience;
    patienceOver.SetAt(waiting->until);
}

// While the device is away, its patience stands still.
bool Hold::wasAway() { return std::exchange(waiting->outages, Char->Outages()) != Char->Outages(); }

void Hold::release(const hap::Value& unlessReported) {
    // A copy, since the argument may refer to the path that the reset destroys.
    const auto shown = reported.IsNothing() ? unlessReported : reported;
    waiting.reset();
    patienceOver.Stop();
    if (!shown.IsNothing()) set(shown);
}

void Hold::expire() {
    const MutexLock lock(mutex);
    const auto now = clock.Now().Mono;
    if (!waiting || now < waiting->until) return;
    if (Char->Presence() == hap::Presence::Away) return patienceOver.SetAt(now + patience);
    if (wasAway()) return await();
    const auto last = waiting->until + nextReport;
    // With 60 s of patience, a device that reported something meanwhile is believed at 60 s, and a
    // silent one gets until 85 s for its next report.
    if (waiting->heard || now >= last) {
        return release(waiting->lost ? waiting->path[0].value : hap::Value());
    }
    patienceOver.SetAt(last);
}

}  // namespace tarnwel::driver
