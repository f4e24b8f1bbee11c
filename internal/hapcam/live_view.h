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
// handles the timing and reads the RTCP for the video. A second thread reads the audio socket,
// which also receives talk-back.
class liveView {
public:
    using Stop = std::function<void(const std::string& reason)>;

    // The selection must have video. `viewer` ends the view; the text of its cause is the reason.
    liveView(cameraCore& core, const Context& viewer, channels opened,
             const camera::Selected& selected, rtp::Codec codec);

    const camera::SessionID& id() const { return selected.Session; }

    // Returns when the view has ended and the driver's stream is closed. To end the view, it calls
    // `stop`, which must call `end`.
    void run(const Stop& stop);
    // Call it once, from any thread. It logs the summary and doesn't wait for `run`.
    void end(const std::string& reason);

private:
    // State that `run` keeps between two reports.
    struct keyFrames {
        MonoTime asked;
        int64_t lost = 0;
    };

    Sink sink();
    std::string watch(Stream& stream);  // returns the reason for the end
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

    std::atomic<Stream*> running = nullptr;  // set once the driver has started it
    std::atomic<MonoTime> lastControl;       // when the last RTCP packet arrived
    std::atomic<int32_t> lostByHome = 0;
    std::optional<uint32_t> talkOffset;  // only the second thread uses it
};

}  // namespace tarnwel::hapcam
