#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "base/threads.h"
#include "homekit/camera/recording.h"
#include "homekit/hds/recording.h"
#include "homekit/hds/server.h"
#include "internal/hapcam/camera.h"

namespace tarnwel::hapcam {

class feed;

// Event recording for one camera, created by Camera::EnableRecording. Motion wakes the camera,
// whose stream then runs until 20 s after the last report of motion or the end of the last
// recording. Meanwhile a hub can fetch a clip over the data stream. The clip begins at the last key
// frame before the hub's request.
//
// Any thread may call it. It must outlive the publication of its services, and the camera must
// outlive it. The destructor closes it and waits for its threads.
class Recorder {
public:
    Recorder(Camera& camera, const Place& place, const hap::ServicePtr& motion);
    ~Recorder();

    // Placed as "recording", "operating" and "datastream".
    std::vector<hap::ServicePtr> Services() const { return {Management, Operating, DataStream}; }

    // Reports that motion has begun or ended. Never waits for the camera or a hub.
    void Motion(bool on);

    // Ends recording for good. First tells a hub that is recording, which takes up to 10 s.
    void Close();

    hap::ServicePtr Management, Operating, DataStream;

    // Called by the data stream for a hub's recording.
    bool allowed();
    Result<void> record(const Context& context, const hds::SendFragment& send);

private:
    hds::RecordingOptions transferOptions();
    void buildServices();
    void wireSecure(const hap::ServicePtr& motion);
    Result<void> select(const hap::Value& written);
    void cameraTurned(bool on);
    void forbidRecording();
    void log(const std::string& line) const;

    Result<void> recording(const Context& context, const hds::SendFragment& send);
    const char* refusal() const REQUIRES(mutex);
    std::shared_ptr<feed> renewFeed() REQUIRES(mutex);
    void start(const std::shared_ptr<feed>& woken);
    void linger() REQUIRES(mutex);
    void closeIdleFeed();

    Camera& cam;
    cameraCore& core;
    hap::CharacteristicPtr active, audioOn;         // Home's switches
    hap::CharacteristicPtr sensorOn, contributing;  // from the motion sensor; may be null
    Scope life;                                     // for the feeds

    Mutex mutex;  // lock it before a feed's mutex
    std::optional<camera::Recording> configuration GUARDED_BY(mutex);
    std::shared_ptr<feed> current GUARDED_BY(mutex);
    MonoTime lingerEnd GUARDED_BY(mutex);
    bool closed GUARDED_BY(mutex) = false;

    // Each uses the members above it, and so is destroyed before them.
    Timer lingerTimer;
    Threads feeds;
    hds::Recording transfers;
    hds::Server server;
    Threads stoppers;
};

}  // namespace tarnwel::hapcam
