#pragma once

#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "base/log.h"
#include "base/wait.h"
#include "internal/hapcam/source.h"
#include "media/fmp4/muxer.h"
#include "media/fmp4/reorder.h"

namespace tarnwel::hapcam {

inline constexpr std::chrono::milliseconds prebufferLength{4000};  // as Home is told

using feedItem = std::variant<fmp4::SharedUnit, fmp4::SharedSound>;

size_t memoryOf(const fmp4::AccessUnit& unit);  // in octets, about

// One stream from the camera for all recordings. It keeps what came since the last key frame, so
// that a recording can begin before the hub has asked for it. Pictures and sound are stored once:
// the buffer and the subscribers share them.
//
// Any thread may call it. It runs once, and is never started again.
class feed {
public:
    // What doesn't fit is lost. It is closed when the feed ends.
    using subscriber = std::shared_ptr<Queue<feedItem>>;

    feed(const Context& parent, std::string name, Logf logf);

    // Wakes the camera, and returns when its stream has ended or the feed is closed.
    void run(Source& source);
    void close() { life.Cancel(); }  // doesn't wait
    void end();                      // after run, or in its place: closes the camera's stream
    bool ended();

    subscriber subscribe();  // begins with the buffered sound, then the buffered pictures
    void unsubscribe(const subscriber& which);
    size_t users();

    void keyFrame();                         // calls the driver: hold no lock
    Result<fmp4::Muxer> muxer();             // fails while a parameter set is missing
    std::optional<fmp4::AAC> soundFormat();  // from the first frame on

private:
    void video(const rtp::Packet& packet);
    void h265(ByteView picture, uint32_t time);
    void audio(ByteView adts, uint32_t time);
    void take(fmp4::AccessUnit picture) REQUIRES(mutex);
    void buffer(const fmp4::SharedUnit& picture) REQUIRES(mutex);
    void offer(const feedItem& item) REQUIRES(mutex);
    void logFirstPicture() const;

    const std::string name;
    const Logf logf;
    Scope life;
    const MonoTime start;

    Mutex mutex;
    std::shared_ptr<Stream> stream GUARDED_BY(mutex);  // while it runs
    bool over GUARDED_BY(mutex) = false;
    std::vector<subscriber> subscribers GUARDED_BY(mutex);

    fmp4::Reorder reorder GUARDED_BY(mutex);
    fmp4::Depacketizer h264 GUARDED_BY(mutex);
    fmp4::HEVCFrames hevc GUARDED_BY(mutex);
    bool isHEVC GUARDED_BY(mutex) = false;
    bool keyed GUARDED_BY(mutex) = false;            // a key frame has come
    std::optional<fmp4::AAC> aac GUARDED_BY(mutex);  // of the first frame

    std::vector<fmp4::SharedUnit> pictures GUARDED_BY(mutex);  // the first is a key frame
    size_t picturesMemory GUARDED_BY(mutex) = 0;
    std::vector<fmp4::SharedSound> sound GUARDED_BY(mutex);
};

}  // namespace tarnwel::hapcam
