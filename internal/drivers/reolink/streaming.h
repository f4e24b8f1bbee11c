#pragma once

#include <atomic>
#include <functional>
#include <string_view>

#include "base/current.h"
#include "internal/drivers/reolink/account.h"
#include "internal/drivers/reolink/protocol/live.h"

namespace tarnwel::reolink {

struct PictureSize {
    int Width = 0;
    int Height = 0;
    int FPS = 0;

    bool operator==(const PictureSize&) const = default;
};

struct KeyFrame {
    std::string_view Codec;
    Bytes Data;
};

// Shared by the live views of one camera. A feature that failed in one view stays off until the
// next start.
struct Streaming {
    const Account Camera;
    const tarnwel::Logf Logf;
    // Called with the main stream's size for a secure-video camera, on the view's reader thread. It
    // must not block.
    const std::function<void(const PictureSize&)> OnSize;

    std::atomic<bool> MainIsH264 = false;
    std::atomic<bool> SharperFailed = false;
    std::atomic<bool> FFmpegSoundFailed = false;
    std::atomic<bool> SoundFailed = false;

    // The newest of a running view, as a picture: while it streams, the camera gives none.
    Current<KeyFrame> Latest{};

    std::string_view ChosenStream() const {  // by the camera's owner, for live views
        return Camera.Stream.empty() ? protocol::SubStream : std::string_view(Camera.Stream);
    }
};

}  // namespace tarnwel::reolink
