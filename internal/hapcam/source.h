#pragma once

#include <cstdint>
#include <functional>
#include <memory>

#include "base/bytes.h"
#include "base/context.h"
#include "base/result.h"
#include "media/rtp/packet.h"

// Where a camera's driver meets the camera accessory.
namespace tarnwel::hapcam {

// What a live view, a remote view or the recorder hands a driver to feed. The driver calls those
// functions that are present, from any of its threads and also side by side. They keep nothing of
// what they are given and never close the stream. They wait for nothing but, for a moment, for the
// network to take a large key frame.
struct Sink {
    // H.264 (RFC 6184) at 90 kHz. A change of the SSRC marks a new source.
    std::function<void(const rtp::Packet&)> Video;
    std::function<void(const rtp::Packet&)> Audio;           // Opus at 48 kHz
    std::function<void(ByteView adts, uint32_t time)> AAC;   // one frame; the time is at 90 kHz
    std::function<void(ByteView unit, uint32_t time)> H265;  // one picture in Annex B, at 90 kHz

    // What was asked for; 0 where nobody asked.
    int Width = 0;
    int Height = 0;
    int Kbps = 0;
};

// A camera's running stream. Any thread may call it, also after Close; its destructor closes it.
class Stream {
public:
    virtual ~Stream() = default;

    // No function of the sink runs once it has returned: hold no lock that they take.
    virtual void Close() = 0;
    // Ends when the stream does, whoever ended it.
    virtual Context Done() const = 0;
    virtual void KeyFrame() = 0;  // asks for one, without waiting for the camera
    // Opus at 48 kHz for the camera's speaker; doesn't wait either.
    virtual void Talk(const rtp::Packet& packet) = 0;
};

// A driver's side of one camera. It outlives the accessory's Camera, and any thread may call it.
class Source {
public:
    virtual ~Source() = default;

    // The context ends when the consumer does. After a failure the sink is never called.
    virtual Result<std::unique_ptr<Stream>> Live(const Context& context, Sink sink) = 0;
    virtual Result<Bytes> Snapshot(const Context& context) = 0;  // a JPEG picture
};

struct TimedPicture {
    Bytes JPEG;
    WallTime Taken;  // zero: not known
};

// A source whose pictures may be older than the question. It is asked only through SnapshotAt.
class TimedSource : public Source {
public:
    virtual Result<TimedPicture> SnapshotAt(const Context& context) = 0;

    Result<Bytes> Snapshot(const Context& context) final {
        TRY(auto picture, SnapshotAt(context));
        return std::move(picture.JPEG);
    }
};

}  // namespace tarnwel::hapcam
