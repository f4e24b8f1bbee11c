#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/log.h"
#include "homekit/hap/builder.h"
#include "internal/hapcam/source.h"
#include "platform/crypto/random.h"

// Makes a HomeKit camera of a driver's Source: pictures, live views and recordings.
//
//     hap::Builder builder(ids, key, info);
//     camera = hapcam::New(clock, source, name, hapcam::PlaceWith(builder), logf);
//     TRY(auto services, builder.BuildServices());
//
// Each must outlive the next: clock and source, camera, recorder, and the server that publishes the
// services.
namespace tarnwel::hapcam {

class Recorder;     // recorder.h
struct cameraCore;  // core.h

inline constexpr ErrorKind ErrCameraOff{"hapcam: Home has the camera off"};
inline constexpr ErrorKind ErrEmptyPicture{"hapcam: the camera sent an empty picture"};

// Gives a service the instance ids of one part of the device ("stream"), now or before the service
// is published. The function is not kept.
using Place = std::function<void(const hap::ServicePtr& service, const std::string& part)>;

inline Place PlaceWith(hap::Builder& builder) {
    return [&](const hap::ServicePtr& service, const std::string& part) {
        builder.Add(part, service);
    };
}

// The one H.265 stream of a secure-video camera. Values of 0 mean 2560×1440, 20 pictures a second
// and 3000 kbit/s.
struct Secure {
    // Must never change: Home identifies the sensor and the stream by UUIDs made from it.
    std::string ID;
    int Width = 0;
    int Height = 0;
    int FPS = 0;
    int Kbps = 0;
};
Secure WithDefaults(Secure settings);  // in place of the zeros

// One camera accessory. Any thread may call it. Without viewers it has no thread and no timer.
//
// The destructor closes it and waits for its threads, including their calls into the source.
class Camera {
public:
    struct inside;  // see camera.cc
    Camera(std::unique_ptr<inside> given, const Place& place);
    ~Camera();

    const std::string& Name() const;  // for log lines
    bool Secure() const;
    // In the order of their placement. Publish them in this order.
    std::vector<hap::ServicePtr> Services() const;

    // Returns the cached picture at once, even if it is stale. A stale one is then replaced for the
    // next caller, unless a view is running. Without a cached picture it waits for the source, up
    // to 15 s, or returns the last error during the back-off after a failure.
    Result<Bytes> Snapshot(const Context& context);
    void PictureChanged();  // marks the cached picture as stale and ends any back-off
    // The same, and fetches the new one at once, to show who is there. Snapshot waits for it until
    // 3 s after the first call. A recording that is about to begin waits for up to 3 s, too, if the
    // camera gives no picture while it streams. False if Home allows no pictures: none is fetched.
    bool FetchPicture();
    WallTime Taken() const;               // the time of the cached picture; zero without one
    void SetSnapshotLife(Duration life);  // how long a picture is fresh; 0 is the default of 10 s

    // Adds event recording. Call it once, before publication. `motion` is the driver's motion
    // sensor, already placed, or null.
    std::unique_ptr<Recorder> EnableRecording(const Place& place, const hap::ServicePtr& motion);

    // Ends every live view and remote view, without waiting. The camera stays usable.
    void Close();

    // Set by New and NewSecure. The services of the other kind of camera are null.
    hap::ServicePtr Stream;  // only for an ordinary camera
    hap::ServicePtr Capabilities, Global, Zones, MultiTier, WebRTC;
    hap::ServicePtr Mic, Speaker, Picture;

    // For the recorder.

    cameraCore& core() const;
    void awaitPicture(const Context& context) const;  // one that FetchPicture fetches
    const crypto::Uuid& sensor() const;               // only for a secure-video camera

private:
    const std::unique_ptr<inside> parts;
};

// A camera that sends H.264. It places "stream", "microphone", "speaker" and "picture". `logf` may
// be empty.
std::unique_ptr<Camera> New(Clock& clock, Source& source, std::string_view name, const Place& place,
                            Logf logf);

// A secure-video camera, which sends H.265 and has remote views over WebRTC. It places
// "capabilities", "global", "zones", "multitier", "microphone", "speaker", "picture" and "webrtc".
std::unique_ptr<Camera> NewSecure(Clock& clock, Source& source, std::string_view name,
                                  const Place& place, Logf logf, Secure secure);

}  // namespace tarnwel::hapcam
