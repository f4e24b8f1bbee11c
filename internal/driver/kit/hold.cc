#include "internal/driver/kit/hold.h"

#include <algorithm>
#include <utility>

namespace tarnwel::driver {
namespace {

constexpr Duration nextReport = std::chrono::seconds(25);  // from a cloud that is polled

}  // namespace

Hold::Hold(Clock& clock, hap::CharacteristicPtr shown, Duration patience, Duration lag)
    : Char(std::move(shown)), clock(clock), patience(patience), lag(lag) {}

uint64_t Hold::Write(const hap::Value& value) {
    const MutexLock lock(mutex);
    return write(value);
}

uint64_t Hold::Rewrite(const hap::Value& value) {
    const MutexLock lock(mutex);
    if (!awaited.empty() && awaited.back().write == writes) awaited.pop_back();
    return write(value);
}

uint64_t Hold::write(const hap::Value& value) {
    if (awaited.empty()) awaited.push_back({reported, 0});
    const auto written = hap::Normalize(Char->Format, value);
    if (awaited.back().value != written) awaited.push_back({written, writes + 1});
    until = clock.Now().Mono + patience;
    patienceOver.SetAt(until);
    overtaken = true;
    return ++writes;
}

void Hold::Fail(uint64_t write) {
    const MutexLock lock(mutex);
    if (write == writes) release();
}

bool Hold::IsLatest(uint64_t write) const {
    const MutexLock lock(mutex);
    return write == writes;
}

void Hold::Lose(uint64_t write) {
    const MutexLock lock(mutex);
    if (write != writes || awaited.empty()) return;
    awaited = {{reported, 0}};
    until = clock.Now().Mono + nextReport;
    patienceOver.SetAt(until);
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
    if (overtaken || (mayBeOld && hap::Normalize(Char->Format, value) != reported)) return;
    take(value);
}

// A device that was told "on" and then "off" may report "off" first, from before both. So each
// report counts as the oldest value that it can be.
void Hold::take(const hap::Value& value) {
    reported = hap::Normalize(Char->Format, value);
    const auto reached = std::ranges::find(awaited, reported, &expected::value);
    if (reached != awaited.end()) awaited.erase(awaited.begin(), reached);
    if (awaited.size() <= 1) release();
}

void Hold::release() {
    awaited.clear();
    patienceOver.Stop();
    if (!reported.IsNothing()) Char->SetValue(reported);
}

void Hold::expire() {
    const MutexLock lock(mutex);
    if (!awaited.empty() && clock.Now().Mono >= until) release();
}

}  // namespace tarnwel::driver
