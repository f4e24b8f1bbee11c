#pragma once

#include <atomic>
#include <memory>
#include <optional>

#include "internal/hapcam/core.h"
#include "internal/hapcam/relay.h"
#include "media/rtp/rtcp.h"

namespace tarnwel::hapcam {

struct channels {
    std::unique_ptr<channel> video;
    std::unique_ptr<channel> audio;
};

// A live view that Home has started. The driver's threads relay the media. The thread in `run`
// keeps the time and reads what comes back about the video; a second one reads the audio socket,
// which also brings talk-back.
class liveView {
public:
    using Stop = std::function<void(const std::string& reason)>;

    // The selection has video. `viewer` ends the view with the text of its cause.
    liveView(cameraCore& core, const Context& viewer, channels opened,
             const camera::Selected& selected, rtp::Codec codec);

    const camera::SessionID& id() const { return selected.Session; }

    // Returns when the view has ended and the driver's stream is closed. When it wants to end, it
    // says so to `stop`, which is to call `end`.
    void run(const Stop& stop);
    // Once, from any thread; it logs the summary and doesn't wait for `run`.
    void end(const std::string& reason);

private:
    // What `run` remembers from one report to the next.
    struct keyFrames {
        MonoTime asked;
        int64_t lost = 0;
    };

    Sink sink();
    std::string watch(Stream& stream);  // gives the reason for the end
    std::string reasonOr(const char* own) const;
    void report();
    void askForKeyFrameIfDue(Stream& stream, keyFrames& last, MonoTime now);
    bool homeIsSilent(MonoTime now) const;

    Result<void> readOne(const Context& context, channel& from);
    void takeControl(ByteView datagram);
    void takeReports(const std::vector<rtp::ReceptionReport>& reports);
    void talk(ByteView datagram);

    cameraCore& core;
    const channels link;
    const camera::Selected selected;
    const rtp::Codec codec;
    const MonoTime began;
    Scope life;

    sendFailures rtpFailures{"camera rtp"};
    sendFailures rtcpFailures{"camera rtcp"};
    videoRelay video;
    audioRelay audio;

    std::atomic<Stream*> running = nullptr;  // once the driver has started it
    std::atomic<MonoTime> lastControl;       // when RTCP last came
    std::atomic<int32_t> lostByHome = 0;
    std::optional<uint32_t> talkOffset;  // the second thread's
};

}  // namespace tarnwel::hapcam
