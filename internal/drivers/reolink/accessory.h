#pragma once

#include <memory>
#include <optional>

#include "base/backoff.h"
#include "base/worker.h"
#include "internal/driver/kit/camera.h"
#include "internal/driver/kit/motion.h"
#include "internal/driver/kit/poll.h"
#include "internal/drivers/reolink/protocol/events.h"
#include "internal/drivers/reolink/source.h"
#include "internal/drivers/reolink/steering.h"
#include "internal/hapcam/camera.h"
#include "platform/zone/zone.h"

namespace tarnwel::reolink {

struct AccessoryOptions {
    Dialer Dial;
    tarnwel::Logf Logf;
    Duration PictureLife{};  // 0 is the usual
    // What is worth saving for the next start; see Source and Steering. Both may be empty.
    std::function<void(const PictureSize&)> OnSize = {};
    std::function<void(const std::vector<protocol::View>&)> OnViews = {};
};

// One camera in Home. A wired one that isn't kept awake has no thread, timer or connection while
// nobody looks.
//
// Any thread may call it. Its live views and recordings end with Close, and all else that it does
// also with `parent`; the destructor waits for that.
class Accessory final : public driver::CameraAccessory {
public:
    Accessory(const Context& parent, Account camera, hap::IDSource& ids, AccessoryOptions options);
    ~Accessory() override;

    const Account Saved;  // at the start
    // Hears whether the camera could be reached, each time that somebody wanted something of it. To
    // be set before Start.
    driver::Report Reached;

    void Start();  // begins to watch the battery and to keep the camera awake; once
    void Push(const protocol::Event& event);  // from its alarms, its webhook or its mails

    // For the camera's page.
    cards::CameraAnswer Settings(const Context& context);
    cards::CameraAnswer SetSettings(const Context& context, const cards::CameraValues& changes,
                                    const zone::Zone& zone);
    reolink::Steering& Steering() { return steering; }

    Result<std::vector<hap::ServicePtr>> Services() override { return builder.BuildServices(); }
    Result<Bytes> Picture(const Context& context) override { return cam->Snapshot(context); }
    std::string String() const override { return "reolink camera " + Saved.Label(); }
    void Close() override;

private:
    Dialer reporting(Dialer dial) const;
    void addServices(const Logf& plainLog);
    void keepAwake(const Context& context);
    Error listenForAlarms(const Context& context, Backoff& pauses);

    const Logf logf;  // puts the camera's name in front
    Scope life;
    hap::Builder builder;

    // Each may use those above it, and so ends before them.
    Sessions sessions;
    Battery battery;
    Source source;
    std::unique_ptr<hapcam::Camera> cam;
    std::unique_ptr<hapcam::Recorder> recorder;  // these two only for a camera that records
    std::optional<driver::MotionSensor> motion;
    reolink::Steering steering;
    std::optional<Worker> batteryWatch;
    std::optional<Worker> alarmWatch;
};

}  // namespace tarnwel::reolink
