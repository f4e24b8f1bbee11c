#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/thread.h"
#include "internal/drivers/reolink/protocol/conn.h"

namespace tarnwel::reolink::protocol {

inline constexpr std::string_view MainStream = "mainStream";
inline constexpr std::string_view SubStream = "subStream";

enum class MediaKind : uint8_t { Info, KeyFrame, Frame, Aac, Adpcm };

inline constexpr std::string_view H264 = "H264";
inline constexpr std::string_view H265 = "H265";

// One packet of a live view.
struct Media {
    MediaKind Kind = MediaKind::Info;
    ByteView Data;  // a frame or sound; valid only during the call

    // For frames.
    std::string_view Codec;  // H264 or H265 above, which are never destroyed
    uint32_t Micros = 0;     // the camera's time stamp, which wraps

    // For Info.
    uint32_t Width = 0;
    uint32_t Height = 0;
    uint8_t FPS = 0;

    bool IsVideo() const { return Kind == MediaKind::KeyFrame || Kind == MediaKind::Frame; }
};

using OnMedia = std::function<void(const Media&)>;

// Whether the octets can be the start of a packet, even a damaged one.
bool IsMedia(ByteView octets);

// Cuts a stream into packets, however it is divided. After damage it skips to the next packet.
class MediaReader {
public:
    // Fails and drops the buffered data if that is more than a packet can hold.
    Result<void> Add(ByteView octets, const OnMedia& onMedia);

    uint64_t Skipped() const { return skipped; }
    size_t Held() const { return held.size(); }

private:
    ByteView cut(ByteView octets, const OnMedia& onMedia);

    Bytes held;  // the start of a packet
    uint64_t skipped = 0;
};

// A running live view, with a thread that reads the connection. It ends with Close, when the camera
// stops it or is silent for 10 s, or when the connection breaks.
//
// Any thread may call it, its own included. The destructor closes it and waits for the thread. So
// don't destroy it in `onMedia`, in a hook on Done, or while holding a lock that these need.
class LiveView {
public:
    ~LiveView();

    // Tells the camera to stop, which takes up to a second, and hangs up. Doesn't wait for a
    // running call of `onMedia`. Can be called again.
    void Close();
    // Ends together with the view. Its hooks run on the thread that ended the view.
    Context Done() const { return done; }
    // Why the view ended by itself. Nothing while it runs or if Close ended it.
    std::optional<Error> Err() const;

private:
    friend Result<std::unique_ptr<LiveView>> Live(const Context&, ConnPtr, std::string_view,
                                                  OnMedia);

    LiveView(const Context& root, ConnPtr conn, std::string_view stream, OnMedia onMedia,
             Message first);
    void run(Message first);
    void stop(std::optional<Error> why);

    const ConnPtr conn;
    const std::string stream;
    const OnMedia onMedia;
    Scope done;
    std::atomic<bool> closed = false;

    mutable Mutex mutex;
    std::optional<Error> failure GUARDED_BY(mutex);

    Thread reader;
};

// Starts MainStream or SubStream on a signed-in connection, and closes the connection if that
// fails. The context only limits the start. `onMedia` gets the packets in order on the view's
// thread, possibly before this function returns.
Result<std::unique_ptr<LiveView>> Live(const Context& context, ConnPtr conn,
                                       std::string_view stream, OnMedia onMedia);

enum class Picture : uint8_t { Main, Sub };  // of the main or the smaller stream

// Returns a JPEG picture within three times the connection's Timeout. Fails with ErrNoPictures if
// the camera doesn't know the request.
inline constexpr ErrorKind ErrNoPictures{"reolink: the camera has no command for pictures"};
Result<Bytes> Snapshot(const Context& context, Conn& conn, Picture picture = Picture::Main);
// Shows the main stream until its first key frame, and passes that on.
Result<void> Glimpse(const Context& context, Conn& conn, const OnMedia& onKeyFrame);

}  // namespace tarnwel::reolink::protocol
