#include "internal/driver/kit/power.h"

#include <algorithm>
#include <utility>

namespace tarnwel::driver::tv {
namespace {

constexpr Duration startTime = std::chrono::seconds(30);
constexpr Duration wakeTime = std::chrono::seconds(10);  // of a TV that answers in standby
constexpr Duration offTime = std::chrono::seconds(20);
constexpr Duration minSilence = std::chrono::seconds(10);  // of a TV that is off
constexpr Duration turnTimeout = std::chrono::seconds(10);

}  // namespace

Power::Power(Context life, Poller& poller, hap::CharacteristicPtr active, Actions actions)
    : Char(std::move(active)), life(std::move(life)), poller(poller), actions(std::move(actions)) {
    Char->OnWrite = [this](const hap::Value& on) { return write(on.WholeOr() == 1); };
    Char->ComesLate = true;  // a TV is there before it has told whether it is on
}

Result<void> Power::write(bool on) {
    TRY(const auto mine, turns.Take(Scope(life, turnTimeout)));
    MutexLock lock(mutex);
    wish = on;
    wishUntil = now() + startTime;
    pressFrom = now() + wakeTime;
    silentSince.reset();  // somebody may just have turned it on
    lock.Unlock();

    auto done = carryOut(on);
    poller.Wake();
    return done;
}

// The caller holds the turn.
Result<void> Power::carryOut(bool on) {
    MutexLock lock(mutex);
    if (!on && now() < goesOffUntil) return {};  // a second "off" turns some TVs on again
    lock.Unlock();

    const auto isTaken = on ? actions.Wake().map([] { return true; }) : actions.TurnOff();
    lock.Lock();
    if (on && isTaken) {
        startsUntil = now() + startTime;
        return {};
    }
    if (!isTaken || *isTaken) wish.reset();
    if (!isTaken) return isTaken.error();
    if (*isTaken) goesOffUntil = now() + offTime;
    return {};
}

void Power::Answer(const Result<bool>& answer) {
    MutexLock lock(mutex);
    // One that is still going off hears no wake-up.
    if (answer.value_or(false)) pressFrom = std::max(pressFrom, now() + wakeTime);
    const auto on = judge(answer);
    if (now() >= wishUntil || (on && wish == on)) wish.reset();
    const auto unsent = wish;
    if (on && !unsent) return Char->SetValue(*on ? 1 : 0);
    lock.Unlock();
    poller.Wake();
    if (unsent && (*unsent || on.has_value())) repeat(*unsent, answer && !*answer);
}

// Whether the TV is on, as far as the answer tells.
std::optional<bool> Power::judge(const Result<bool>& answer) {
    const bool on = answer.value_or(false);
    if (answer) {
        silentSince.reset();
    } else if (!silentSince) {
        silentSince = now();
    }
    if (silentSince && now() - *silentSince < minSilence) return {};
    if (on ? now() < goesOffUntil : wish == false && now() < startsUntil) return {};
    (on ? startsUntil : goesOffUntil) = MonoTime::min();
    return on;
}

void Power::repeat(bool on, bool isInStandby) {
    const auto mine = turns.Take(Scope(life, turnTimeout));
    MutexLock lock(mutex);
    if (!mine || wish != on) return;  // Home may have written meanwhile
    const bool ignoresWakeUps = on && isInStandby && now() >= pressFrom;
    const bool presses = ignoresWakeUps && actions.PressPower;
    if (presses) pressFrom = MonoTime::max();
    lock.Unlock();
    // After a failure the next poll shows the true state.
    (void)(presses ? actions.PressPower() : carryOut(on));
}

}  // namespace tarnwel::driver::tv
