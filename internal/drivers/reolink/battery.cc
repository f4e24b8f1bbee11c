/*
 * Reads a camera's battery and shows the level, charging state and low warning in Home. Every
 * reading goes through `read`, which notes the time, so one made during another request also puts
 * off the next one by Watch. Once `isMissing` is set, Refresh no longer asks and Watch ends.
 */
#include "internal/drivers/reolink/battery.h"

#include <utility>

#include "base/text.h"
#include "base/wait.h"
#include "internal/drivers/reolink/protocol/device.h"

namespace tarnwel::reolink {
namespace {

using namespace std::chrono_literals;

constexpr int lowBelowPercent = 20;
constexpr Duration readPeriod = 12h;
constexpr Duration retryDelay = 5min;
constexpr Duration readTimeout = 60s;
constexpr Duration maxBusy = 1h;

}  // namespace

void Battery::AddTo(hap::Builder& builder) {
    level = hap::BatteryLevel();
    charging = hap::ChargingState();
    low = hap::StatusLowBattery();
    for (const auto& one : {level, charging, low}) one->ComesLate = true;  // it may sleep for hours
    builder.Add("battery", hap::service::Battery, {level, charging, low});
}

void Battery::Refresh(const Context& context, protocol::Conn& conn) {
    if (level && !isMissing) std::ignore = read(context, conn);
}

void Battery::ReadIfNever(const Context& context, protocol::Conn& conn) {
    if (!lastRead()) Refresh(context, conn);
}

void Battery::Watch(const Context& context, Sessions& sessions) {
    const auto request = [this](const Context& call, auto& conn) { return read(call, conn); };
    std::string logged;
    for (Duration wait{}; Sleep(context, wait);) {
        if (const auto last = lastRead()) {
            // If another request read the battery 5 hours ago, 7 hours remain, and the loop sleeps
            // again without waking the camera.
            wait = *last + readPeriod - context.Time().Now().Mono;
            if (wait > 0s) continue;
        }
        const auto outcome = sessions.RunSettings(Scope(context, readTimeout), request);
        if (isMissing) return;
        const auto why = outcome ? "" : outcome.error().Text();
        // The same failure is logged once in a row; a success clears `logged`, so it would be
        // logged again after that.
        if (!outcome && why != logged && !Is(outcome.error(), ErrCancelled)) {
            logf("battery not read: {}; trying again", why);
        }
        logged = why;
        wait = outcome ? readPeriod : retryDelay;
    }
}

Result<void> Battery::read(const Context& context, protocol::Conn& conn) {
    const auto reading = protocol::ReadBattery(context, conn);
    if (!reading) {
        const auto now = context.Time().Now().Mono;
        // Two threads may find this out at once; the exchange lets only one of them log it and
        // call `onNone`.
        if (provesNone(reading.error(), now) && !isMissing.exchange(true)) {
            logf("has no battery; Home shows none from the next start");
            if (onNone) onNone();
        }
        return reading.error();
    }
    level->SetValue(reading->Percent);
    charging->SetValue(reading->Charging ? 1 : 0);
    // At 19% it is low whatever the camera says; at 20% only if the camera says so.
    low->SetValue(reading->Low || reading->Percent < lowBelowPercent ? 1 : 0);

    MutexLock lock(mutex);
    const bool first = !std::exchange(readAt, context.Time().Now().Mono);
    // Released first, so that the lock isn't held while logging.
    lock.Unlock();
    if (first) logf("battery {}%", reading->Percent);
    return {};
}

// A busy camera refuses the question, too.
bool Battery::provesNone(const Error& why, MonoTime now) {
    // A camera that once told its level has a battery, whatever it answers later.
    if (level->IsKnown()) return false;
    if (Is(why, protocol::ErrNoBattery)) return true;
    if (!Is(why, protocol::ErrRefused)) return false;
    const MutexLock lock(mutex);
    if (!refusedSince) refusedSince = now;
    // Counts from the first refusal: one at 0:59 after it proves nothing yet, one at 1:00 does.
    return now - *refusedSince >= maxBusy;
}

std::optional<MonoTime> Battery::lastRead() const {
    const MutexLock lock(mutex);
    return readAt;
}

}  // namespace tarnwel::reolink
