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

// Event recording for one camera, made by Camera::EnableRecording. Motion wakes the camera, whose
// stream then runs until 20 s after the last report of motion or the end of the last recording.
// Meanwhile a hub can fetch a clip over the data stream; it begins at the last key frame before the
// hub asked.
//
// Any thread may call it. It must outlive the publication of its services, and the camera must
// outlive it. The destructor closes it and waits for its threads.
class Recorder {
public:
    Recorder(Camera& camera, const Place& place, const hap::ServicePtr& motion);
    ~Recorder();

    // Placed as "recording", "operating" and "datastream".
    std::vector<hap::ServicePtr> Services() const { return {Management, Operating, DataStream}; }

    // The camera's motion has begun or is over. Never waits for the camera or a hub.
    void Motion(bool on);

    // Ends recording for good. A hub that is recording is told first, which takes 10 s at most.
    void Close();

    hap::ServicePtr Management, Operating, DataStream;

    // What the data stream calls for a hub's recording.
    bool allowed();
    Result<void> record(const Context& context, const hds::SendFragment& send);

private:
    hds::RecordingOptions transferOptions();
    void buildServices();
    void wireOrdinary();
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
    hap::CharacteristicPtr active, camActive, audioOn;  // Home's switches
    hap::CharacteristicPtr sensorOn, contributing;      // of the motion sensor; may be null
    Scope life;                                         // of the feeds

    Mutex mutex;  // taken before a feed's
    std::optional<camera::Recording> configuration GUARDED_BY(mutex);
    std::shared_ptr<feed> current GUARDED_BY(mutex);
    MonoTime lingerEnd GUARDED_BY(mutex);
    bool closed GUARDED_BY(mutex) = false;

    // Each uses those above it, and so ends before them.
    Timer lingerTimer;
    Threads feeds;
    hds::Recording transfers;
    hds::Server server;
    Threads stoppers;
};

}  // namespace tarnwel::hapcam
