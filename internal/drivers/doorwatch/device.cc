#include "internal/drivers/doorwatch/device.h"

#include <algorithm>
#include <optional>

#include "base/mutex.h"
#include "base/text.h"

namespace tarnwel::doorwatch {
namespace {

constexpr auto readyDelay = std::chrono::minutes(1);
// A delay has no upper limit, and a longer one than this would overflow the clock.
constexpr Duration maxDelay = std::chrono::years(100);

// States of a contact sensor.
constexpr int closed = 0;
constexpr int open = 1;

// A contact sensor and, unless `control` is null, a switch.
Result<hap::AccessoryPtr> accessory(hap::IDSource& ids, const std::string& key,
                                    const std::string& name, const hap::CharacteristicPtr& contact,
                                    const hap::CharacteristicPtr& control) {
    // No timer outlives the program, so its sensors and switches start anew: a value that is stored
    // isn't replaced by the last run's.
    contact->Update(closed);
    if (control) control->Update(false);
    hap::Builder builder(ids, key,
                         {.Name = name,
                          .Manufacturer = Manufacturer,
                          .Model = Model,
                          .Serial = key,
                          .Firmware = "1.0"});
    builder.AddPrimary("contact", hap::service::ContactSensor, {hap::Name(name), contact});
    if (control) {
        builder.Add("switch", hap::service::Switch, {hap::Name(name + " Switch"), control});
    }
    return builder.Build();
}

}  // namespace

struct Reminders::door {
    door(Clock& clock, std::string name, Duration delay, Logf logf)
        : clock(clock), name(std::move(name)), delay(delay), logf(std::move(logf)) {
        start->OnWrite = [this](const hap::Value& on) { return observe(on.TruthOr()); };
        confirm->OnWrite = [this](const hap::Value& on) { return confirmed(on.TruthOr()); };
    }

    // Home has written the Timer's switch. A repeated "on" leaves a running timer unchanged.
    Result<void> observe(bool on) {
        const MutexLock lock(mutex);
        if (on && !due) {
            due = clock.Now().Mono + delay;
            timer.SetAt(*due);
        } else if (!on) {
            due.reset();
            timer.Stop();
            elapsed->SetValue(closed);
            alert->SetValue(closed);
            confirm->SetValue(false);
        }
        return {};
    }

    // Home has written Left Open's switch.
    Result<void> confirmed(bool on) {
        MutexLock lock(mutex);
        if (on && !hasElapsed()) return hap::Fail(hap::Status::InvalidValue);
        alert->SetValue(on ? open : closed);
        lock.Unlock();
        if (on) logf("doorwatch: {} left open", name);
        return {};
    }

    void ring() {
        const MutexLock lock(mutex);
        if (hasElapsed()) elapsed->SetValue(open);  // otherwise the door has just closed
    }

    bool hasElapsed() const REQUIRES(mutex) { return due && clock.Now().Mono >= *due; }

    Clock& clock;
    const std::string name;
    const Duration delay;
    const Logf logf;

    // The switch and the sensor of the Timer, then those of Left Open.
    const hap::CharacteristicPtr start = hap::On();
    const hap::CharacteristicPtr elapsed = hap::ContactState();
    const hap::CharacteristicPtr confirm = hap::On();
    const hap::CharacteristicPtr alert = hap::ContactState();

    Mutex mutex;
    std::optional<MonoTime> due GUARDED_BY(mutex);  // while the door is open
    Timer timer{clock, [this] { ring(); }};
};

Result<std::unique_ptr<Reminders>> Reminders::New(Clock& clock, const Config& config,
                                                  hap::IDSource& ids, const Logf& logf) {
    std::unique_ptr<Reminders> made(new Reminders(clock));
    TRY(auto ready, accessory(ids, "doorwatch:ready", "Door Reminder Ready", made->ready, nullptr));
    made->accessories.push_back(std::move(ready));

    for (const auto& name : config.Doors) {
        auto one = std::make_unique<door>(clock, name, std::min(config.Delay, maxDelay), logf);
        const auto key = "doorwatch:door:" + name;
        TRY(auto timer, accessory(ids, key + ":timer", name + " Timer", one->elapsed, one->start));
        TRY(auto alert,
            accessory(ids, key + ":alert", name + " Left Open", one->alert, one->confirm));
        made->accessories.push_back(std::move(timer));
        made->accessories.push_back(std::move(alert));
        made->doors.push_back(std::move(one));
    }
    return made;
}

Reminders::Reminders(Clock& clock)
    : ready(hap::ContactState()), readyTimer(clock, [this] { ready->SetValue(open); }) {
    readyTimer.Set(readyDelay);
}

Reminders::~Reminders() = default;

}  // namespace tarnwel::doorwatch
