#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>

#include "base/bytes.h"
#include "base/context.h"
#include "base/mutex.h"
#include "base/result.h"
#include "media/rtp/packet.h"

namespace tarnwel::sound {
class Sound;
}

namespace tarnwel::transcode {

class filter;

// The callbacks run on the thread that calls Frame or on ffmpeg's, and may neither close nor
// destroy the conversion. The last two may be left out; each is called at most once.
struct LiveSoundOptions {
    // 20 ms of Opus, with a time at 48 kHz and an SSRC; it has no sequence number and payload type.
    std::function<void(const rtp::Packet&)> Out;
    bool UseFFmpeg = true;  // if it is on the search path
    // ffmpeg didn't start, fell behind or ended: the sound goes on without it.
    std::function<void(const Error&)> FFmpegFailed = {};
    // The conversion within the process failed: there is no more sound.
    std::function<void(const Error&)> Failed = {};
};

// Turns a camera's AAC into the Opus of one live view: through ffmpeg, which starts with the first
// frame, or else within the process. It costs nothing until then.
//
// One thread at a time calls Frame; any may call Close.
class LiveSound {
public:
    LiveSound(const Context& context, LiveSoundOptions options);  // it ends with the context
    ~LiveSound();

    void Frame(ByteView adts);  // never waits for ffmpeg
    // Ends ffmpeg and waits for it. Afterwards only a call of Frame that is still in progress can
    // reach the callbacks.
    void Close();

private:
    Result<void> throughFFmpeg(ByteView adts);
    void giveUpFFmpeg(const Error& why);
    void withinProcess(ByteView adts);
    void deliver(ByteView opus);

    const LiveSoundOptions options;
    const uint32_t ssrc;
    Scope life;
    Scope ffmpegLife;  // has ended once ffmpeg is given up
    std::atomic<bool> ffmpegFailed = false;
    std::atomic<uint32_t> time = 0;  // of the next packet

    // For the thread that calls Frame.
    bool begun = false;
    std::unique_ptr<sound::Sound> own;
    bool silent = false;

    Mutex mutex;
    std::unique_ptr<filter> ffmpeg GUARDED_BY(mutex);  // stays once it has started
};

}  // namespace tarnwel::transcode
