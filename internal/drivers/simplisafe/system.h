#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "internal/driver/kit/poll.h"
#include "internal/driver/kit/wish.h"
#include "internal/drivers/simplisafe/sensor.h"

namespace tarnwel::simplisafe {

hap::Info InfoOf(std::string name, std::string_view model, std::string serial);

// Gets what a system learns about one of its cameras. Its functions must not block.
class CameraWatcher {
public:
    virtual ~CameraWatcher() = default;
    virtual void Polled(const CameraInfo& info) = 0;
    virtual void Moved() = 0;
    virtual void Rang() = 0;
};

// One alarm system in Home: the alarm, and an accessory for each sensor and lock.
//
// Polls have the final say. An event shows at once and triggers a poll to confirm it. A write
// succeeds at once, goes to the cloud in the background, and triggers polls too.
//
// Any thread may call it after Build and Watch. The destructor waits up to two seconds for writes
// in progress.
class System {
public:
    // `client` and the context's clock must outlive it.
    System(const Context& context, Client& client, SavedSystem saved, Control control, Logf logf);
    ~System();

    // Call it once. The alarm is the first accessory.
    Result<std::vector<hap::AccessoryPtr>> Build(hap::IDSource& ids);
    // `watcher` must outlive all polls and events.
    void Watch(const std::string& camera, CameraWatcher& watcher) { cameras[camera] = &watcher; }

    // Polls until the context ends.
    void Run(const Context& context, const driver::Report& report);
    void Poll(const Context& context, const driver::Report& report);  // a single poll
    void Wake() { poller.Wake(); }
    void OnEvent(const Event& event);

    // For its cameras.
    std::string AlarmState() const;  // the cloud's word for it
    bool Limited() const { return limit.Holds(); }

    Client& Cloud;
    const SavedSystem Saved;

private:
    Result<hap::AccessoryPtr> buildSensor(hap::IDSource& ids, const SavedSensor& saved);
    std::unique_ptr<driver::HeldWish> newBolt(const std::string& serial, driver::Hold& target);
    void onWrite(hap::Characteristic& written, std::function<Result<void>(int64_t)> action) const;
    Result<void> setAlarm(int64_t state);
    Result<void> setLock(const std::string& serial, driver::HeldWish& bolt, int64_t state);
    Result<void> admit(bool lowersGuard, const std::string& what);
    Result<void> followUp(const Result<void>& sent);

    void ask();  // before the requests of a poll
    void showBase(const Base& base);
    void showSensors(const std::vector<SensorInfo>& list) const;
    bool takeCameraEvent(const Event& event) const;
    CameraWatcher* cameraOf(const Event& event) const;
    Sensor* find(const std::string& serial) const;
    void log(const std::string& line) const;

    Scope life;
    const Control control;
    const Logf logf;
    const bool pollsSensors;

    driver::Hold current{
        life.Time(), hap::SecurityCurrentState(), {}, AnswersLag};  // never written
    driver::Hold target{life.Time(), hap::SecurityTargetState(), driver::Hold::CloudPatience,
                        AnswersLag};
    std::vector<hap::AccessoryPtr> accessories;              // the alarm is the first
    std::map<std::string, std::unique_ptr<Sensor>> sensors;  // by serial number
    std::map<std::string, CameraWatcher*> cameras;           // by UUID

    RateLimit limit{life.Time()};

    mutable Mutex mutex;
    std::string alarmState GUARDED_BY(mutex);

    driver::Poller poller;
    Timer afterRefusal{life.Time(), [this] { Wake(); }};
    Timer afterEvent{life.Time(), [this] { Wake(); }};
    Timer soonAfterWrite{life.Time(), [this] { Wake(); }};
    Timer longAfterWrite{life.Time(), [this] { Wake(); }};
    // Home's wishes. They come last, because sending them uses the members above.
    driver::HeldWish alarm;
    std::vector<std::unique_ptr<driver::HeldWish>> bolts;
};

}  // namespace tarnwel::simplisafe
