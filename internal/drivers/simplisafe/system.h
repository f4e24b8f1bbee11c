#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "internal/driver/kit/failure_log.h"
#include "internal/driver/kit/poll.h"
#include "internal/driver/kit/wish.h"
#include "internal/drivers/simplisafe/events.h"
#include "internal/drivers/simplisafe/sensor.h"

namespace tarnwel::simplisafe {

hap::Info InfoOf(std::string name, std::string_view model, std::string serial);

// Who is told what a system hears of one of its cameras. It must not wait.
class CameraWatcher {
public:
    virtual ~CameraWatcher() = default;
    virtual void Polled(const CameraInfo& info) = 0;
    virtual void Moved() = 0;
    virtual void Rang() = 0;
};

// One alarm system in the home: the alarm, and an accessory for each sensor and lock.
//
// Polls are the truth. An event shows at once and has a poll confirm it; a write is accepted at
// once, goes to the cloud in the background, and is followed by polls too.
//
// Any thread may call it, once Build and Watch are done. The destructor gives writes in progress
// two more seconds.
class System {
public:
    // `client` and the context's clock must outlive it.
    System(const Context& context, Client& client, SavedSystem saved, Control control, Logf logf);
    ~System();

    // To be called once. The alarm comes first.
    Result<std::vector<hap::AccessoryPtr>> Build(hap::IDSource& ids);
    // `watcher` must last as long as there are polls and events.
    void Watch(const std::string& camera, CameraWatcher& watcher) { cameras[camera] = &watcher; }

    // Polls until the context ends.
    void Run(const Context& context, const driver::Report& report);
    void Poll(const Context& context, const driver::Report& report);  // one of these
    void Wake() { poller.Wake(); }
    void OnEvent(const Event& event);

    // For its cameras.
    std::string AlarmState() const;        // as the cloud words it
    bool Limited() const;                  // the cloud is to be left alone now
    void NoteFailure(const Error& error);  // of any request: a rate limit begins that time

    Client& Cloud;
    const SavedSystem Saved;

private:
    using Request = std::function<Result<void>(const Context&)>;

    Result<hap::AccessoryPtr> buildSensor(hap::IDSource& ids, const SavedSensor& saved);
    std::unique_ptr<driver::HeldWish> newBolt(const std::string& serial, driver::Hold& target);
    void onWrite(hap::Characteristic& written, std::function<Result<void>(int64_t)> action) const;
    Result<void> setAlarm(int64_t state);
    Result<void> setLock(const std::string& serial, driver::HeldWish& bolt, int64_t state);
    Result<void> admit(bool lowersGuard, const std::string& what);
    Result<void> carryOut(const Context& context, const std::string& what, const Request& request);

    void ask();  // before the questions of a poll
    void note(const Result<void>& outcome);
    void showBase(const Base& base);
    void showSensors(const std::vector<SensorInfo>& list) const;
    void showFaults(bool faulty) const;
    bool takeCameraEvent(const Event& event) const;
    Sensor* find(const std::string& serial) const;
    bool faulted() const;
    void log(const std::string& line) const;

    Scope life;
    const Control control;
    const Logf logf;
    driver::FailureLog failures;  // of polls
    const bool pollsSensors;

    driver::Hold current{
        life.Time(), hap::SecurityCurrentState(), {}, AnswersLag};  // never written
    driver::Hold target{life.Time(), hap::SecurityTargetState(), driver::Hold::CloudPatience,
                        AnswersLag};
    const hap::CharacteristicPtr fault = hap::StatusFault();
    std::map<std::string, std::unique_ptr<Sensor>> sensors;  // by serial number
    std::map<std::string, CameraWatcher*> cameras;           // by UUID

    mutable Mutex mutex;
    driver::Misses misses GUARDED_BY(mutex);
    bool offline GUARDED_BY(mutex) = false;
    MonoTime limitedUntil GUARDED_BY(mutex);
    std::string alarmState GUARDED_BY(mutex);

    driver::Poller poller;
    Timer afterRefusal{life.Time(), [this] { Wake(); }};
    Timer soonAfterWrite{life.Time(), [this] { Wake(); }};
    Timer longAfterWrite{life.Time(), [this] { Wake(); }};
    // What Home asks for. Last, since all else must be there until it has been sent.
    driver::HeldWish alarm;
    std::vector<std::unique_ptr<driver::HeldWish>> bolts;
};

}  // namespace tarnwel::simplisafe
