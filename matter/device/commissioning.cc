/*
 * Runs the fail-safe and the commissioning window. Admitting a commissioner arms the fail-safe;
 * from then on its work either becomes permanent in complete or is taken back by revert, which the
 * timer also calls. The methods that take a change expect the mutex to be held through it. Window
 * edits just mark the window as unshown, and showWindow passes it on after the mutex is released.
 */
#include <algorithm>
#include <utility>

#include "matter/device/core.h"

// How commissioners come in, and how their work is kept or undone.
namespace tarnwel::device {

bool core::admitCommissioner() {
    const MutexLock lock(mutex);
    if (!window) return false;
    // A commissioner has no fabric yet, so the fail-safe is armed for 0. It makes an idle
    // commissioner time out, but one that is already running keeps its end.
    if (!failSafe) arm(0, usualFailSafe);
    return true;
}

// Arming again may bring the end forward or put it off, but not past the limit.
void core::arm(uint8_t by, Duration time) {
    const MonoTime now = clock.Now().Mono;
    if (!failSafe) failSafe = device::failSafe{.fabric = by, .limit = now + longestFailSafe};
    // With a limit of 900 s after the first arming, asking for 100 s at 850 s gives min(100, 50),
    // so the end stays at 900 s.
    failSafeTimer.Start(std::min(time, failSafe->limit - now));
}

void core::runOut(cluster::StepTimer core::*timer, void (core::*end)(change&)) {
    const MutexLock lock(runningOut);
    if (timersStopped) return;
    change now(*this);
    // Another thread may have stopped or restarted the timer while this one waited for the mutex,
    // so the timer is asked again now that the mutex is held.
    if ((this->*timer).Take()) (this->*end)(now);
}

void core::stopTimers() {
    const MutexLock lock(runningOut);
    timersStopped = true;
}

void core::complete(change& now) {
    if (!failSafe->root.empty()) {  // no fabric was added for it
        now.tell(operationalCredentialsID, {attribute::TrustedRootCertificates});
    }
    failSafe.reset();
    failSafeTimer.Stop();
    bool joined = false;
    for (fabric& one : fabrics) {
        if (std::exchange(one.joining, false)) {
            joined = true;
            nextIndex = following(one.index());
        }
        if (std::exchange(one.before, nullptr)) {
            one.kept.NOC = one.identity->NOC;
            one.kept.ICAC = one.identity->ICAC.value_or(Bytes());
            one.kept.Key = Copy(one.identity->Key.Private());
        }
    }
    std::sort(fabrics.begin(), fabrics.end());
    now.save();
    setBreadcrumb(now, 0);
    if (joined) closeWindow(now);
    now.closePASE();
}

void core::revert(change& now) {
    const auto undone = std::exchange(failSafe, std::nullopt);
    failSafeTimer.Stop();
    if (!undone) return;
    for (fabric& one : fabrics) {
        if (one.before) one.identity = std::exchange(one.before, nullptr);
    }
    // Looks at the last fabric alone, so a joining fabric has to stay at the back of the list
    // until complete sorts it.
    if (!fabrics.empty() && fabrics.back().joining) forget(now, fabrics.back().index());
    if (undone->hasNOC || !undone->root.empty()) now.tellFabrics();
    setBreadcrumb(now, 0);
    now.later(config.OnFailSafeExpired);
    now.closePASE();
}

void core::setBreadcrumb(change& now, uint64_t next) {
    if (std::exchange(breadcrumb, next) == next) return;
    now.tell(generalCommissioningID, {attribute::Breadcrumb});
}

void core::open(change& now, openWindow next, Duration time) {
    setWindow(std::move(next));
    windowTimer.Start(time);
    now.tellWindow();
}

void core::closeWindow(change& now) {
    if (!window) return;
    if (window->code.ByAdministrator) now.tellWindow();
    setWindow(std::nullopt);
    windowTimer.Stop();
    if (!failSafe) now.closePASE();
}

void core::setWindow(std::optional<openWindow> next) {
    window = std::move(next);
    unshown = true;
}

// Without a fabric nobody could open the window again.
void core::stayReachable() {
    if (!fabrics.empty() || window || failSafe || !config.Start) return;
    setWindow(openWindow{*config.Start});
}

// Passes the current window to OnWindow. If another thread has already done that, returns its
// result.
Result<void> core::showWindow() {
    const MutexLock order(showing);
    std::optional<Window> code;
    {
        const MutexLock lock(mutex);
        // Clearing the mark under the mutex makes one thread responsible for each new window. A
        // thread that comes later gets the result of that call.
        if (!std::exchange(unshown, false)) return lastShown;
        if (window) code = window->code;
    }
    lastShown = config.OnWindow ? config.OnWindow(code) : Error("device: can't open a window");
    return lastShown;
}

}  // namespace tarnwel::device
