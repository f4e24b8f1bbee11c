#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/log.h"
#include "homekit/hap/builder.h"
#include "internal/hapcam/source.h"
#include "platform/crypto/uuid.h"

// Makes a HomeKit camera of a driver's Source: pictures, live views and recordings.
//
//     hap::Builder builder(ids, key, info);
//     camera = hapcam::New(clock, source, name, hapcam::PlaceWith(builder), logf);
//     TRY(auto services, builder.BuildServices());
//
// Each outlives the next: the clock and the source, the camera, its recorder, and the server that
// publishes their services.
namespace tarnwel::hapcam {

class Recorder;  // recorder.h

inline constexpr ErrorKind ErrCameraOff{"hapcam: Home has the camera off"};
inline constexpr ErrorKind ErrEmptyPicture{"hapcam: the camera sent an empty picture"};

// Gives a service the instance ids of one part of the device ("stream"), now or before it is
// published. It is not kept.
using Place = std::function<void(const hap::ServicePtr& service, const std::string& part)>;

inline Place PlaceWith(hap::Builder& builder) {
    return [&](const hap::ServicePtr& service, const std::string& part) {
        builder.Add(part, service);
    };
}

// The one H.265 stream of a secure-video camera. What is 0 is 2560×1440, 20 pictures a second and
// 3000 kbit/s.
struct Secure {
    std::string ID;  // never changes: Home knows the sensor and the stream by UUIDs made from it
    int Width = 0;
    int Height = 0;
    int FPS = 0;
    int Kbps = 0;
};

// One camera accessory. Any thread may call it. While nobody looks it has no thread and no timer.
//
// The destructor closes it and waits for its threads, and so for their calls into the source.
class Camera {
public:
    struct inside;  // see camera.cc
    explicit Camera(std::unique_ptr<inside> given);
    ~Camera();

    const std::string& Name() const;  // in log lines
    bool Secure() const;
    // In the order in which they were placed, which is the order to publish them in.
    std::vector<hap::ServicePtr> Services() const;

    // The cached picture at once, even a stale one: a newer is then fetched for the next caller,
    // unless a view is running. Without one it waits for the source, for 15 s at most, or gives the
    // last error while the back-off after a failure lasts.
    Result<Bytes> Snapshot(const Context& context);
    void Refresh();  // the picture has changed: the cached one is stale, and no back-off holds
    WallTime Taken() const;               // when the cached picture was; zero before the first
    void SetSnapshotLife(Duration life);  // how long a picture is fresh; 0 is the usual 10 s

    // Adds event recording, once and before publication. `motion` is the driver's motion sensor,
    // placed already, or none.
    std::unique_ptr<Recorder> EnableRecording(const Place& place, const hap::ServicePtr& motion);

    // Ends every live view and remote view, without waiting. The camera stays usable.
    void Close();

    // Set when it is made. Those of the other kind of camera are null.
    hap::ServicePtr Stream;  // of an ordinary camera
    hap::ServicePtr Capabilities, Global, Zones, MultiTier, WebRTC;
    hap::ServicePtr Mic, Speaker, Picture;

    // For the recorder.

    Clock& clock() const;
    Source& source() const;
    const Logf& logf() const;  // never empty
    // Before publication. While it gives true, an ordinary camera refuses views and pictures. It
    // may outlive the recorder, so it must own what it reads.
    void setHomeOff(std::function<bool()> homeOff);
    // Before publication. Told what `cameraOn` gives when Home writes a secure-video camera's own
    // switch.
    void setTurned(std::function<void(bool on)> turned);
    void switchFromRecorder(bool on);         // Home has written the recorder's camera switch
    void stopAll(const std::string& reason);  // the views; never waits for a thread or a driver
    bool cameraOn() const;               // by both switches of a secure-video camera, else true
    const crypto::Uuid& sensor() const;  // of a secure-video camera

private:
    const std::unique_ptr<inside> parts;
};

// A camera that sends H.264. Places "stream", "microphone", "speaker" and "picture". `logf` may be
// empty.
std::unique_ptr<Camera> New(Clock& clock, Source& source, std::string_view name, const Place& place,
                            Logf logf);

// A secure-video camera, which sends H.265 and can be watched from afar over WebRTC. Places
// "capabilities", "global", "zones", "multitier", "microphone", "speaker", "picture" and "webrtc".
std::unique_ptr<Camera> NewSecure(Clock& clock, Source& source, std::string_view name,
                                  const Place& place, Logf logf, Secure secure);

}  // namespace tarnwel::hapcam
