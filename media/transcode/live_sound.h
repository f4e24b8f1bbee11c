#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>

#include "base/bytes.h"
#include "base/context.h"
#include "base/mutex.h"
#include "base/result.h"
#include "media/rtp/packet.h"
#include "media/sound/sound.h"

namespace tarnwel::transcode {

class filter;

// The callbacks run on the thread that calls Frame or on ffmpeg's thread. They must neither close
// nor destroy the conversion. The last two are optional; each is called at most once.
struct LiveSoundOptions {
    // 20 ms of Opus, with a time at 48 kHz and an SSRC; it has no sequence number and payload type.
    std::function<void(const rtp::Packet&)> Out;
    bool UseFFmpeg = true;  // if it is on the search path
    // ffmpeg didn't start, fell behind or ended. The sound continues without it.
    std::function<void(const Error&)> FFmpegFailed = {};
    // The conversion without ffmpeg failed. There is no more sound.
    std::function<void(const Error&)> Failed = {};
};

// Turns a camera's AAC into the Opus of one live view. It uses ffmpeg, which starts with the first
// frame, or else sound::Sound. It costs nothing until then.
//
// Only one thread at a time may call Frame; any thread may call Close.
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
    Scope ffmpegLife;  // ended once ffmpeg has failed
    std::atomic<bool> ffmpegFailed = false;
    std::atomic<uint32_t> time = 0;  // of the next packet

    // Only for the thread that calls Frame.
    bool begun = false;
    std::optional<sound::Sound> own;
    bool silent = false;

    Mutex mutex;
    std::unique_ptr<filter> ffmpeg GUARDED_BY(mutex);  // kept once it has started
};

}  // namespace tarnwel::transcode
