#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "internal/drivers/reolink/protocol/events.h"
#include "internal/drivers/reolink/sessions.h"

// Examines what a misbehaving camera sends, without changing it.
namespace tarnwel::reolink {

struct VideoInfo {
    std::string Stream;
    std::string Codec;
    uint32_t Width = 0;
    uint32_t Height = 0;
    uint8_t FPS = 0;  // as announced
    uint64_t Frames = 0;
    uint64_t KeyFrames = 0;
    uint64_t Bytes = 0;  // of all frames
    std::optional<Error> VideoErr;

    std::string Audio;  // "AAC", "ADPCM", or empty if there was none
    uint64_t AudioFrames = 0;
    tarnwel::Bytes AudioHead;  // start of the first packet; shows its framing

    size_t PictureBytes = 0;
    std::optional<Error> PictureErr;
};

// Counts a stream's packets for `time`, and then takes a picture. Fails only if the first sign-in
// fails. `trace`, if set, logs the stream's messages.
Result<VideoInfo> Watch(const Context& context, const Dialer& dial, std::string_view stream,
                        Duration time, const Logf& trace = {});

// Succeeds if it could listen for the whole time. `onEvent` runs on the caller's thread.
Result<void> WatchAlarms(const Context& context, const Dialer& dial, Duration time,
                         const std::function<void(const protocol::Event&)>& onEvent);

}  // namespace tarnwel::reolink
