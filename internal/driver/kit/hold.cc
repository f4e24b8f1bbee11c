#include "internal/driver/kit/hold.h"

#include <algorithm>
#include <functional>
#include <utility>

namespace tarnwel::driver {
namespace {

constexpr Duration nextReport = std::chrono::seconds(25);  // from a device that is polled

}  // namespace

Hold::Hold(Clock& clock, hap::CharacteristicPtr shown, Duration patience, Duration lag)
    : Char(std::move(shown)), clock(clock), patience(patience), lag(lag) {}

Result<void> Hold::Send(const hap::Value& value, const std::function<Result<void>()>& send) {
    const auto write = Write(value);
    {
        const MutexLock lock(mutex);
        until = MonoTime::max();  // patience begins when the device has the value
    }
    auto sent = send();
    if (!sent) Fail(write);
    const MutexLock lock(mutex);
    if (write == writes && !awaited.empty()) await();
    return sent;
}

uint64_t Hold::Write(const hap::Value& value) {
    const MutexLock lock(mutex);
    if (awaited.empty()) awaited.push_back({reported, 0});
    awaited.push_back({hap::Normalize(Char->Format, value), ++writes});
    overtaken = true;
    heard = lost = false;
    outages = Char->Outages();
    await();
    return writes;
}

void Hold::Fail(uint64_t write) {
    const MutexLock lock(mutex);
    if (awaited.empty()) return;
    const bool wasLast = awaited.back().write == write;
    // The first one stays, since it has been reported.
    awaited.erase(std::remove_if(awaited.begin() + 1, awaited.end(),
                                 [&](const expected& one) { return one.write == write; }),
                  awaited.end());
    if (!wasLast) return;
    if (awaited.size() == 1) return release();
    Char->SetValue(awaited.back().value);
}

void Hold::Lose(uint64_t write) {
    const MutexLock lock(mutex);
    if (write != writes || awaited.empty()) return;
    lost = true;
    until = clock.Now().Mono;
    patienceOver.SetAt(until + nextReport);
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
    if (mayBeOld && hap::Normalize(Char->Format, value) != reported) return;
    take(value);
}

// A device that was told "on" and then "off" may report "off" first, from before both. So each
// report counts as the oldest value that it can be.
void Hold::take(const hap::Value& value) {
    reported = hap::Normalize(Char->Format, value);
    heard = true;
    if (awaited.empty() || lost) return release();
    if (wasAway()) await();
    if (clock.Now().Mono >= until) return release();
    const auto reached = std::ranges::find(awaited, reported, &expected::value);
    if (reached == awaited.end()) return;
    awaited.erase(awaited.begin(), reached);
    const auto other = std::ranges::adjacent_find(awaited, std::not_equal_to(), &expected::value);
    if (other == awaited.end()) release();
}

void Hold::await() {
    until = clock.Now().Mono + patience;
    patienceOver.SetAt(until);
}

// While the device is away, its patience stands still.
bool Hold::wasAway() { return std::exchange(outages, Char->Outages()) != Char->Outages(); }

void Hold::release() {
    awaited.clear();
    patienceOver.Stop();
    if (!reported.IsNothing()) Char->SetValue(reported);
}

void Hold::expire() {
    const MutexLock lock(mutex);
    const auto now = clock.Now().Mono;
    if (awaited.empty() || now < until) return;
    if (Char->Presence() == hap::Presence::Away) return patienceOver.SetAt(now + patience);
    if (wasAway()) return await();
    if (heard || now >= until + nextReport) return release();
    patienceOver.SetAt(until + nextReport);
}

}  // namespace tarnwel::driver
