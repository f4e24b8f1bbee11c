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
    Duration PictureLife{};  // 0 means the default
    // Called with values to save for the next start; see Source, Steering and Battery. All are
    // optional.
    std::function<void(const PictureSize&)> OnSize = {};
    std::function<void(const std::vector<protocol::View>&)> OnViews = {};
    std::function<void()> OnMains = {};
};

// One camera in Home. A wired one that isn't kept awake has no thread, timer or connection while
// nobody watches it.
//
// Any thread may call it. Close ends everything it does; the end of `parent` ends all but live
// views and recordings. The destructor calls Close and waits.
class Accessory final : public driver::Camera {
public:
    Accessory(const Context& parent, Account camera, hap::IDSource& ids, AccessoryOptions options);
    ~Accessory() override;

    const Account Saved;  // as it was at the start
    // Called after each attempt to connect, with its outcome. Set it before Start.
    driver::Report Reached;

    void Start();  // watches the battery and keeps the camera awake; call it once
    void Push(const protocol::Event& event);  // from an alarm, the webhook or a mail

    // For the camera's page.
    cards::CameraAnswer Settings(const Context& context) { return SetSettings(context, {}, {}); }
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

    const Logf logf;  // begins each line with the camera's name
    Scope life;
    hap::Builder builder;

    // Each may use those above it, so it is destroyed before them.
    Sessions sessions;
    Battery battery;
    Source source;
    std::unique_ptr<hapcam::Camera> cam;
    // These two are set only for a camera that records.
    std::unique_ptr<hapcam::Recorder> recorder;
    std::optional<driver::MotionSensor> motion;
    reolink::Steering steering;
    std::optional<Worker> batteryWatch;
    std::optional<Worker> alarmWatch;
};

}  // namespace tarnwel::reolink
