#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/context.h"
#include "base/mutex.h"
#include "base/result.h"

// Conversions by the outside program ffmpeg, each in a child process of its own.
namespace tarnwel::transcode {

inline constexpr ErrorKind ErrTooSlow{"transcode: the computer can't keep up"};

bool Available();  // whether ffmpeg is on the search path

// What to convert, and into what. A number that is 0 is 15 pictures a second, 1920 by 1080 and
// 2000 kbit/s. The picture keeps its shape and is fitted into the size.
struct VideoFormat {
    std::string Codec = {};  // of the input: "H265", else it is H.264
    int FPS = 0;
    int Width = 0;
    int Height = 0;
    int Kbps = 0;
    bool Hardware = false;  // decodes through DRM; see DecodesInHardware
};

// Whether ffmpeg can decode through DRM on this computer. Where there may be such a device the
// first call takes a moment, 5 s at most: it runs ffmpeg. When its context ends sooner, the answer
// is no.
bool DecodesInHardware(const Context& context);

std::vector<std::string> Args(const VideoFormat& format);  // ffmpeg's

class filter;

// Re-encodes video into H.264 of low delay. Pictures go in and come out in Annex B, one for one,
// and keep their times.
//
// Any thread may call it, but its two callbacks may neither close nor destroy it.
class Video {
public:
    using Out = std::function<void(ByteView picture, uint32_t time)>;
    using Failed = std::function<void(const Error&)>;

    struct Statistics {
        int64_t Frames = 0;  // that have come out
        Duration Delay{};    // their average
    };

    // Both callbacks run on the conversion's thread. `failed` is called at most once: when ffmpeg
    // ends before Close or the context does.
    static Result<std::unique_ptr<Video>> Start(const Context& context, const VideoFormat& format,
                                                Out out, Failed failed);
    ~Video();

    // Never waits: with two seconds of pictures queued it drops this one and gives ErrTooSlow.
    // After a failure it gives that, and after Close it does nothing.
    Result<void> Frame(ByteView picture, uint32_t time);
    Statistics Stats() const;
    // Ends ffmpeg and waits for it. No callback runs once it has returned.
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
    const uint32_t tick;  // between pictures, at 90 kHz

    mutable Mutex mutex;
    std::deque<stamp> times GUARDED_BY(mutex);  // of the pictures that are still to come out
    uint32_t last GUARDED_BY(mutex) = 0;
    int64_t frames GUARDED_BY(mutex) = 0;
    Duration delay GUARDED_BY(mutex){};  // their sum

    std::unique_ptr<filter> ffmpeg;
};

}  // namespace tarnwel::transcode
