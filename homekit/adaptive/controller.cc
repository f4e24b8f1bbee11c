/*
 * Moves a bulb's colour temperature along a schedule that Home writes. A write is parsed and
 * stored by start, which wakes the thread in Run; that thread repeats next, which computes a value
 * under the lock, and take, which applies it with the lock released. Disable and the end of the
 * curve clear the same schedule, and report tells Count and Saved about it. Since callbacks run
 * without the lock, they may call back into the controller.
 */
#include "homekit/adaptive/controller.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/base64.h"
#include "homekit/hap/makers.h"
#include "platform/json/record.h"

namespace tarnwel::adaptive {

namespace {

using std::chrono::milliseconds;

// The schedule as an update message, which ParseControl reads back, and the wall time at which it
// began. Monotonic time would mean nothing after a restart.
struct keptSchedule {
    Bytes control;
    int64_t receivedMs = 0;
};

void Describe(json::Fields& fields, keptSchedule& kept) {
    fields("control", kept.control);
    fields("received_ms", kept.receivedMs);
}

// A schedule may hold any finite float, so the clamp keeps the result within int. Halves go away
// from zero: 200.5 gives 201.
int whole(double value) { return static_cast<int>(std::lround(std::clamp(value, -1e6, 1e6))); }

}  // namespace

std::shared_ptr<Controller> Controller::New(hap::CharacteristicPtr brightness,
                                            hap::CharacteristicPtr colorTemperature, Clock& clock) {
    const std::shared_ptr<Controller> made(
        new Controller(std::move(brightness), std::move(colorTemperature), clock));
    // Weak, since the controller owns the characteristics, which may outlive it.
    const std::weak_ptr<Controller> self = made;
    made->Supported->OnRead = [self]() -> Result<hap::Value> {
        const auto controller = self.lock();
        if (!controller) return hap::Fail(hap::Status::Unreachable);
        return hap::Value(
            adaptive::Supported(controller->Brightness->IID, controller->ColorTemperature->IID));
    };
    made->Control->OnRead = [self]() -> Result<hap::Value> {
        const auto controller = self.lock();
        if (!controller) return hap::Fail(hap::Status::Unreachable);
        return hap::Value(controller->status());
    };
    made->Control->OnWrite = [self](const hap::Value& written) -> Result<hap::Value> {
        const auto controller = self.lock();
        if (!controller) return hap::Fail(hap::Status::Unreachable);
        return controller->write(written);
    };
    return made;
}

Controller::Controller(hap::CharacteristicPtr brightness, hap::CharacteristicPtr colorTemperature,
                       Clock& clock)
    : Brightness(std::move(brightness)),
      ColorTemperature(std::move(colorTemperature)),
      Supported(hap::SupportedTransitions()),
      Control(hap::TransitionControl()),
      Count(hap::ActiveTransitionCount()),
      clock(clock) {}

bool Controller::Active() {
    const MutexLock lock(mutex);
    return schedule.has_value();
}

Bytes Controller::status() {
    const MutexLock lock(mutex);
    return schedule ? schedule->Status(clock.Now().Mono - began) : Bytes();
}

// One message may carry a read and an update; the answers follow in that order. A read for another
// instance id is refused before the update can change anything, and a read without a schedule adds
// nothing to the answer.
Result<hap::Value> Controller::write(const hap::Value& written) {
    const auto refused = hap::Fail(hap::Status::InvalidValue);
    const auto octets = DecodeBase64(written.TextOr());
    if (!octets) return refused;
    auto control = ParseControl(*octets);
    if (!control) {
        Logf("adaptive lighting: {}", control.error());
        return refused;
    }
    Bytes answer;
    if (control->Read) {
        const MutexLock lock(mutex);
        if (schedule && schedule->IID != *control->Read) return refused;
        if (schedule) answer = schedule->ReadAnswer();
    }
    if (control->Update) {
        // Both ids are checked before start or Disable, so a refused message leaves the running
        // schedule as it was.
        if (*control->Update != ColorTemperature->IID) return refused;
        if (control->Next) {
            if (control->Next->AdjustIID != Brightness->IID) return refused;
            // The answer must be built first, since the next line moves the schedule away.
            Append(answer, control->Next->UpdateAnswer());
            start(std::move(*control->Next), Duration::zero(), true);
        } else {
            Disable();
            Append(answer, OffAnswer());
        }
    }
    return hap::Value(std::move(answer));
}

// A positive elapsed dates the beginning back: for a schedule restored after 30 minutes, began is
// 30 minutes ago and the next step continues from there. Restore passes save as false, because its
// text is already stored.
void Controller::start(Schedule next, Duration elapsed, bool save) {
    const auto now = clock.Now();
    bool renewed = false;
    {
        const MutexLock lock(mutex);
        renewed = schedule.has_value();
        schedule = std::move(next);
        began = now.Mono - elapsed;
        received = now.Wall - elapsed;
        notified.reset();  // the first change is sent at once
    }
    report(save);
    if (save)
        Logf(renewed ? "adaptive lighting: Home renewed the schedule" : "adaptive lighting: on");
    // Run may be in the hour-long wait it uses without a schedule; this makes it take the first
    // step now.
    wake.Set();
}

void Controller::Disable() {
    MutexLock lock(mutex);
    const bool wasOn = std::exchange(schedule, std::nullopt).has_value();
    const auto self = std::this_thread::get_id();
    // The schedule is already cleared, so next can't begin another step, and it sets stepping
    // under the same lock, so none slips through. A thread that comes here from its own Apply
    // doesn't wait, as it would wait for itself.
    stepTaken.Wait(
        mutex, [&]() REQUIRES(mutex) { return stepping == std::thread::id() || stepping == self; });
    lock.Unlock();
    if (wasOn) reportOff();
}

void Controller::reportOff() {
    report(true);
    Logf("adaptive lighting: off");
}

// Home may renew the schedule just when a person chooses a colour. The thread that reports one
// change then reports the other too, so Count and Saved always end with the current state.
void Controller::report(bool save) {
    MutexLock lock(mutex);
    unreported = true;
    // A wish to save must survive a later change that doesn't ask for it.
    unsaved = unsaved || save;
    // Whoever is in the loop below will see unreported and go round again. That also covers a
    // callback that calls Disable from within this loop.
    if (std::exchange(reporting, true)) return;
    while (std::exchange(unreported, false)) {
        const bool saves = std::exchange(unsaved, false);
        // Read anew in each round, so several changes during one round are reported once, as the
        // latest state.
        const auto now = kept();
        lock.Unlock();
        Count->SetValue(now ? 1 : 0);
        if (saves && Saved) Saved(now);
        lock.Lock();
    }
    reporting = false;
}

std::optional<std::string> Controller::kept() const {
    if (!schedule) return {};
    const auto since = std::chrono::duration_cast<milliseconds>(received.time_since_epoch());
    return json::Encode(keptSchedule{schedule->Update(), since.count()});
}

// Continues by the wall clock. A negative saved time is raised to 0, which also keeps the
// remainder below from being negative; 1,500 ms splits into 1 s and 500,000,000 ns.
Result<void> Controller::Restore(std::string_view text) {
    TRY(const auto read, json::Decode<keptSchedule>(text));
    TRY(auto control, ParseControl(read.control));
    if (!control.Next) return Error("adaptive: no schedule kept");
    const int64_t since = std::max<int64_t>(read.receivedMs, 0);
    const auto elapsed = clock.Now().Wall - FromUnix(since / 1000, since % 1000 * 1'000'000);
    // Only asks whether the curve has a value at that time; the brightness has no influence on
    // that. A beginning that lies in the future is refused here too.
    if (!control.Next->At(elapsed, 100)) {
        return Error("adaptive: the kept schedule has ended");
    }
    start(std::move(*control.Next), elapsed, false);
    return {};
}

// The next step. Nothing when there is no schedule, or it has just ended.
std::optional<Controller::step> Controller::next() {
    const auto now = clock.Now();
    MutexLock lock(mutex);
    if (!schedule) return {};
    const auto brightness = static_cast<double>(Brightness->Value().WholeOr(0));
    const auto value = schedule->At(now.Mono - began, brightness);
    if (!value) {
        schedule.reset();
        lock.Unlock();
        Logf("adaptive lighting: the schedule has ended");
        reportOff();
        return {};
    }
    int mireds = whole(*value);
    // The bulb's own limits win over the schedule: 400 mireds become 380 on a bulb that ends
    // there.
    if (ColorTemperature->Min) mireds = std::max(mireds, static_cast<int>(*ColorTemperature->Min));
    if (ColorTemperature->Max) mireds = std::min(mireds, static_cast<int>(*ColorTemperature->Max));
    // The interval counts from the last value that was sent, so a value that hasn't changed
    // doesn't use it up.
    const bool due = !notified || now.Mono - *notified >= schedule->NotifyInterval;
    const bool send = mireds != last && due;
    if (send) {
        notified = now.Mono;
        last = mireds;
    }
    stepping = std::this_thread::get_id();
    return step{mireds, send, schedule->UpdateInterval};
}

// stepping is cleared only after Apply has returned, which is what Disable waits for.
void Controller::take(const step& now) {
    ColorTemperature->Update(now.mireds);
    if (now.send) ColorTemperature->Send(now.mireds);
    if (Apply) Apply(now.mireds);
    {
        const MutexLock lock(mutex);
        stepping = {};
    }
    stepTaken.NotifyAll();
}

// If the clock has been set, a restart with the saved time would continue at another point of the
// curve.
void Controller::followWallClock() {
    const auto now = clock.Now();
    {
        const MutexLock lock(mutex);
        // The wall time at which the schedule began, judged by the clock as it is now. If it began
        // at 12:00 and the clock is then put an hour ahead, this gives 13:00 and is saved.
        // Differences under a minute are ignored, so small corrections don't cause a save at each
        // step.
        const WallTime came = now.Wall - (now.Mono - began);
        if (!schedule || std::chrono::abs(came - received) < std::chrono::minutes(1)) return;
        received = came;
    }
    report(true);
}

void Controller::Run(const Context& context) {
    do {
        const auto now = next();
        if (now) take(*now);
        followWallClock();
        if (!wake.WaitFor(context, now ? now->wait : std::chrono::hours(1))) return;
    } while (!context.Ended());
}

}  // namespace tarnwel::adaptive
