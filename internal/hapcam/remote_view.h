#pragma once

#include <atomic>
#include <memory>
#include <set>

#include "base/wait.h"
#include "homekit/camera/webrtc.h"
#include "homekit/hap/accessory.h"
#include "internal/hapcam/core.h"
#include "internal/hapcam/remote_media.h"
#include "media/webrtc/peer.h"

namespace tarnwel::hapcam {

// One remote viewer, from our offer to the end. The driver's threads send the media. The peer's
// thread only sets flags, and the thread in `run` acts on them.
//
// Any thread may call it after `offer` has succeeded.
class remoteView {
public:
    using Stop = std::function<void(const std::string& reason)>;

    // The core and the settings must outlive it. It ends when the viewer's pairing is removed.
    remoteView(cameraCore& core, const Secure& settings, const hap::Session& viewer);

    // Opens the connection and gathers candidates. The viewer then has 60 s to connect.
    Result<camera::Offer> offer();

    // Returns when the view has ended, and the driver's stream and the connection are closed. To
    // end the view, it calls `stop`, which must call `end`.
    void run(const Stop& stop);
    // Call it once. It logs the end and doesn't wait for `run`.
    void end(const std::string& reason);

    // Requests by the controller. Failures are logged.
    camera::SessionResult takeAnswer(const camera::Answer& answer, const Stop& stop);
    Result<std::string> answer(const camera::Reoffer& request);
    void updateKeys(const camera::SessionUpdate& update);

    void log(std::string_view text) const;  // adds the view's name

    const camera::SessionID id;
    const std::string controller;

private:
    webrtc::Config config();
    Result<std::unique_ptr<protectedTrack>> track(webrtc::Kind kind, sframe::Suite suite,
                                                  ByteView baseKey);
    void stateChanged(webrtc::State state);
    Sink sink();
    void write(protectedTrack& to, ByteView frame, uint32_t timestamp, bool marker) const;
    void watch(Stream& stream);
    std::string reasonOr(const char* own) const;

    cameraCore& core;
    const Secure& settings;
    Scope life;  // the text of its cause is the reason for the end
    Signal connected;
    Signal keyFrameWanted;
    std::atomic<bool> answered = false;

    Mutex mutex;
    std::set<uint64_t> talkKeys GUARDED_BY(mutex);  // only the ids, since we receive nothing

    std::unique_ptr<protectedTrack> video;
    std::unique_ptr<protectedTrack> audio;
    std::unique_ptr<webrtc::Peer> peer;  // last, since its handlers use the other members
};

}  // namespace tarnwel::hapcam
