#pragma once

#include <memory>
#include <string>

#include "internal/driver/kit/camera.h"
#include "internal/driver/kit/motion.h"
#include "internal/drivers/ring/login.h"
#include "internal/drivers/ring/push.h"
#include "internal/hapcam/recorder.h"

namespace tarnwel::ring {

// A camera's pictures and live views. `login` must outlive it.
class CameraSource final : public hapcam::TimedSource {
public:
    CameraSource(Login& login, const Item& item, Logf logf);

    Result<std::unique_ptr<hapcam::Stream>> Live(const Context& context,
                                                 hapcam::Sink sink) override;
    Result<hapcam::TimedPicture> SnapshotAt(const Context& context) override;
    bool PicturesWhileStreaming() const override;

    void ShowNext(std::string eventPicture);  // the next snapshot tries this one first

    const int64_t ID;

private:
    Result<Camera> known() const;
    Result<Picture> nextPicture(const Context& context);

    Login& login;
    const std::string name;
    const Logf logf;

    Mutex mutex;
    std::string lastSnap GUARDED_BY(mutex);
    WallTime taken GUARDED_BY(mutex);  // time of the last picture, event pictures excluded
};

// A camera or doorbell in Home. Polls and notifications call it on their own threads.
class CameraAccessory final : public driver::Camera {
public:
    // `login`, `ids` and `clock` must outlive it.
    CameraAccessory(Login& login, const Item& item, hap::IDSource& ids, Clock& clock,
                    const Logf& logf);
    ~CameraAccessory() override { motion.Close(); }

    Result<std::vector<hap::ServicePtr>> Services() override { return builder.BuildServices(); }
    Result<Bytes> Picture(const Context& context) override { return camera->Snapshot(context); }
    void Close() override;
    std::string String() const override { return "ring camera " + item.Name; }

    void Update(const Polled& polled);
    void Event(const PushEvent& event);

private:
    const Item item;
    CameraSource source;
    hap::Builder builder;
    const std::unique_ptr<hapcam::Camera> camera;
    driver::MotionSensor motion;
    const std::unique_ptr<hapcam::Recorder> recorder;
    hap::ServicePtr bell;

    // A camera without a battery doesn't publish these.
    const hap::CharacteristicPtr level = hap::BatteryLevel();
    const hap::CharacteristicPtr charging = hap::ChargingState();
    const hap::CharacteristicPtr low = hap::StatusLowBattery();
};

}  // namespace tarnwel::ring
