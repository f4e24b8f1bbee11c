#pragma once

#include "homekit/hds/recording.h"
#include "internal/hapcam/feed.h"

namespace tarnwel::hapcam {

inline constexpr ErrorKind ErrNoKeyFrame{"hapcam: no key frame from the camera"};
inline constexpr ErrorKind ErrFeedEnded{"hapcam: the camera's stream ended"};

struct clipOptions {
    uint32_t fragmentMS;  // as Home selected it; taken as 1 to 10 s
    bool withAudio;
};

// Sends what a subscriber gets as fragmented MP4: the initialisation segment, then fragments that
// each begin with a key frame. When the feed ends, and after 300 s, the rest goes out as the last
// fragment. The context's end is no error, and nothing more is sent then.
Result<void> sendClip(const Context& context, feed& from, Queue<feedItem>& items,
                      const clipOptions& options, const hds::SendFragment& send);

}  // namespace tarnwel::hapcam
