#pragma once

#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "base/log.h"
#include "base/wait.h"
#include "homekit/hds/recording.h"
#include "internal/hapcam/source.h"
#include "media/fmp4/access_unit.h"
#include "media/fmp4/muxer.h"

namespace tarnwel::hapcam {

inline constexpr std::chrono::milliseconds prebufferLength{4000};  // Home gets this value

using feedItem = std::variant<fmp4::SharedUnit, fmp4::SharedSound>;

// One stream from the camera for all recordings. It keeps everything since the last key frame, so
// that a recording can begin before the hub asks for it. The buffer and the subscribers share the
// same pictures and sound.
//
// Any thread may call it. It runs only once.
class feed {
public:
    // Items that don't fit are lost. The queue is closed when the feed ends.
    using subscriber = std::shared_ptr<Queue<feedItem>>;

    feed(const Context& parent, std::string name, Logf logf);

    // Wakes the camera. Returns when the camera's stream has ended or the feed is closed.
    void run(Source& source);
    void close() { life.Cancel(); }  // doesn't wait
    void end();                      // closes the camera's stream; call it after run, or instead
    bool ended();

    subscriber subscribe();  // first gets the buffered sound, then the buffered pictures
    void unsubscribe(const subscriber& which);
    size_t users();

    void keyFrame();                         // calls the driver: hold no lock
    Result<fmp4::Muxer> muxer();             // fails while a parameter set is missing
    std::optional<fmp4::AAC> soundFormat();  // known after the first frame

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
    bool keyed GUARDED_BY(mutex) = false;            // after the first key frame
    std::optional<fmp4::AAC> aac GUARDED_BY(mutex);  // from the first frame

    std::vector<fmp4::SharedUnit> pictures GUARDED_BY(mutex);  // the first is a key frame
    size_t picturesMemory GUARDED_BY(mutex) = 0;
    std::vector<fmp4::SharedSound> sound GUARDED_BY(mutex);
};

struct clipOptions {
    uint32_t fragmentMS;  // selected by Home; limited to 1 to 10 s
    bool withAudio;
};

// Sends a subscriber's pictures and sound as fragmented MP4: the initialisation segment, then
// fragments that each begin with a key frame. When the feed ends, or after 300 s, the rest is sent
// as the last fragment. If the context ends, nothing more is sent, which is no error.
Result<void> sendClip(const Context& context, feed& from, Queue<feedItem>& items,
                      const clipOptions& options, const hds::SendFragment& send);

}  // namespace tarnwel::hapcam
