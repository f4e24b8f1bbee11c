#pragma once

#include "homekit/hds/recording.h"
#include "internal/hapcam/feed.h"

namespace tarnwel::hapcam {

inline constexpr ErrorKind ErrNoKeyFrame{"hapcam: no key frame from the camera"};
inline constexpr ErrorKind ErrFeedEnded{"hapcam: the camera's stream ended"};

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
