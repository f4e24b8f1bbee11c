#pragma once

#include <cstdint>
#include <functional>
#include <memory>

#include "base/bytes.h"
#include "base/context.h"
#include "base/result.h"
#include "media/rtp/packet.h"

// The interface between a camera's driver and its accessory.
namespace tarnwel::hapcam {

// Receives the media of a live view, a remote view or a recording. The driver calls the functions
// that are set, from any of its threads, even several at once. They keep none of their arguments
// and never close the stream. They may wait a moment while the network takes a large key frame, but
// for nothing else.
struct Sink {
    // H.264 (RFC 6184) at 90 kHz. A new SSRC marks a new source.
    std::function<void(const rtp::Packet&)> Video;
    // If the driver converts the video first: the time of each picture, as it comes from the
    // camera. Otherwise the sound would be ahead of the pictures.
    std::function<void(uint32_t time)> VideoCame;
    std::function<void(const rtp::Packet&)> Audio;           // Opus at 48 kHz
    std::function<void(ByteView adts, uint32_t time)> AAC;   // one frame; the time is at 90 kHz
    std::function<void(ByteView unit, uint32_t time)> H265;  // one picture in Annex B, at 90 kHz

    bool Recording = false;  // nobody watches now, so it may come late, but is to be complete

    // The requested values; 0 means no request.
    int Width = 0;
    int Height = 0;
    int Kbps = 0;
};

// A camera's running stream. Any thread may call it, also after Close; its destructor closes it.
class Stream {
public:
    virtual ~Stream() = default;

    // After it, no function of the sink runs: hold no lock that they take.
    virtual void Close() = 0;
    // Ends with the stream, whoever ended it.
    virtual Context Done() const = 0;
    virtual void KeyFrame() = 0;  // requests one, without waiting for the camera
    // Sends Opus at 48 kHz to the camera's speaker. It doesn't wait either.
    virtual void Talk(const rtp::Packet& packet) = 0;
};

// Why there is no picture from a camera that gives none while it streams.
inline constexpr ErrorKind ErrStreaming{"hapcam: the camera streams"};

// A driver's side of one camera. It outlives the accessory's Camera, and any thread may call it.
class Source {
public:
    virtual ~Source() = default;

    // The context ends when the consumer does. After a failure the sink isn't called.
    virtual Result<std::unique_ptr<Stream>> Live(const Context& context, Sink sink) = 0;
    virtual Result<Bytes> Snapshot(const Context& context) = 0;  // a JPEG picture
    // If not, a recording begins only after the picture of its event.
    virtual bool PicturesWhileStreaming() const { return false; }
};

struct TimedPicture {
    Bytes JPEG;
    WallTime Taken;  // zero: unknown
};

// A source whose pictures may be older than the request. Only SnapshotAt is called.
class TimedSource : public Source {
public:
    virtual Result<TimedPicture> SnapshotAt(const Context& context) = 0;

    Result<Bytes> Snapshot(const Context& context) final {
        TRY(auto picture, SnapshotAt(context));
        return std::move(picture.JPEG);
    }
};

}  // namespace tarnwel::hapcam
