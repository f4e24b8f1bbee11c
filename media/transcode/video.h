#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/bytes.h"
#include "base/context.h"
#include "base/mutex.h"
#include "base/result.h"

// Conversions with the program ffmpeg, each in a child process of its own.
namespace tarnwel::transcode {

inline constexpr ErrorKind ErrTooSlow{"transcode: the computer can't keep up"};

bool Available();  // whether ffmpeg is on the search path

// The input's codec, and the size and rate of the output. Zeros mean 15 pictures a second, 1920 by
// 1080 and 2000 kbit/s. The picture keeps its proportions and is fitted into the size.
struct VideoFormat {
    std::string Codec = {};  // of the input: "H265", else it is H.264
    int FPS = 0;
    int Width = 0;
    int Height = 0;
    int Kbps = 0;
    bool Hardware = false;  // decodes through DRM; see DecodesInHardware
    int Queue = 2;          // seconds of pictures that may wait for ffmpeg
};

// Whether ffmpeg can decode through DRM on this computer. If there may be such a device, the first
// call runs ffmpeg to test it, which takes 5 s at most. When its context ends sooner, the answer is
// no.
bool DecodesInHardware(const Context& context);

std::vector<std::string> Args(const VideoFormat& format);  // ffmpeg's arguments

// A key frame as a JPEG picture of the same size. It has its parameter sets, in Annex B.
Result<Bytes> Picture(const Context& context, std::string_view codec, ByteView keyFrame);

class filter;

// Re-encodes video into H.264 with a low delay. Pictures go in and come out in Annex B, one for
// one, and keep their times.
//
// Any thread may call it, but its two callbacks must neither close nor destroy it.
class Video {
public:
    using Out = std::function<void(ByteView picture, uint32_t time)>;
    using Failed = std::function<void(const Error&)>;

    struct Statistics {
        int64_t Frames = 0;  // number of pictures that have come out
        Duration Delay{};    // their average delay
    };

    // Both callbacks run on the conversion's thread. `failed` is called at most once: when ffmpeg
    // ends before Close or the context's end.
    static Result<std::unique_ptr<Video>> Start(const Context& context, const VideoFormat& format,
                                                Out out, Failed failed);
    ~Video();

    // Never waits: if the queue is full, it drops this picture and returns ErrTooSlow.
    // After a failure it returns that failure, and after Close it does nothing.
    Result<void> Frame(ByteView picture, uint32_t time);
    Statistics Stats() const;
    // Ends ffmpeg and waits for it. After that no callback runs.
    void Close();

private:
    struct stamp {
        uint32_t time;
        MonoTime queued;
    };

    Video(Clock& clock, uint32_t tick);
    uint32_t nextTime();
    void skipTime();

    Clock& clock;
    const uint32_t tick;  // time between pictures, at 90 kHz

    mutable Mutex mutex;
    std::deque<stamp> times GUARDED_BY(mutex);  // for the pictures that haven't come out yet
    uint32_t last GUARDED_BY(mutex) = 0;
    int64_t frames GUARDED_BY(mutex) = 0;
    Duration delay GUARDED_BY(mutex){};  // the sum of their delays

    std::unique_ptr<filter> ffmpeg;
};

}  // namespace tarnwel::transcode
