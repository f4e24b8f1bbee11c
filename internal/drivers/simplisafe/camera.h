#pragma once

#include <memory>
#include <optional>
#include <string>

#include "internal/driver/kit/camera.h"
#include "internal/driver/kit/motion.h"
#include "internal/drivers/simplisafe/system.h"
#include "internal/hapcam/camera.h"

namespace tarnwel::simplisafe {

// Feeds the sink from an FLV stream of H.264 and AAC until the stream ends or the view is closed.
// It can't send anything to the camera: no speech, and no request for a key frame.
Result<std::unique_ptr<hapcam::Stream>> PlayFLV(Clock& clock, std::unique_ptr<Stream> body,
                                                hapcam::Sink sink, Logf logf);

// A camera's pictures and live views, over the cloud's FLV stream or a LiveKit room.
//
// Any thread may call it.
class CameraSource final : public hapcam::Source {
public:
    // `system` and `clock` must outlive it.
    CameraSource(System& system, std::string uuid, Clock& clock, Logf logf);

    Result<std::unique_ptr<hapcam::Stream>> Live(const Context& context,
                                                 hapcam::Sink sink) override;
    Result<Bytes> Snapshot(const Context& context) override;

    void Polled(const CameraInfo& polled);
    void Moved();  // motion opens a privacy shutter for some seconds

    const std::string UUID;
    const std::string Name;  // for log lines

private:
    enum class road : uint8_t { FLV, LiveKit };

    Result<road> ready() const;
    Result<std::unique_ptr<hapcam::Stream>> overFLV(const Context& context, hapcam::Sink sink);
    Result<std::unique_ptr<hapcam::Stream>> overLiveKit(const Context& context, hapcam::Sink sink);

    System& system;
    Clock& clock;
    const Logf logf;
    RateLimit limit{clock};  // of this camera's pictures and views alone

    mutable Mutex mutex;
    CameraInfo info GUARDED_BY(mutex);  // empty until the first poll
    std::optional<MonoTime> moved GUARDED_BY(mutex);
};

// A camera or video doorbell in the home, with its motion sensor. Any thread may call it.
class CameraAccessory final : public driver::Camera, public CameraWatcher {
public:
    // `system`, `ids` and `clock` must outlive it.
    CameraAccessory(System& system, const SavedCamera& saved, hap::IDSource& ids, Clock& clock,
                    const Logf& logf);

    Result<std::vector<hap::ServicePtr>> Services() override { return builder.BuildServices(); }
    Result<Bytes> Picture(const Context& context) override { return camera->Snapshot(context); }
    void Close() override;
    std::string String() const override { return source.Name; }

    void Polled(const CameraInfo& info) override;
    void Moved() override;
    void Rang() override;

private:
    CameraSource source;
    hap::Builder builder;
    // These add their services in this order.
    const std::unique_ptr<hapcam::Camera> camera;
    driver::MotionSensor motion;
    hap::ServicePtr bell;  // of a doorbell
};

}  // namespace tarnwel::simplisafe
