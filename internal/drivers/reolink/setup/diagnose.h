#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "internal/drivers/reolink/protocol/device.h"
#include "internal/drivers/reolink/protocol/events.h"
#include "internal/drivers/reolink/setup/setup.h"

// Examines a misbehaving camera without changing it. Each call signs in with `password`, which may
// be empty, and hangs up again.
namespace tarnwel::reolink::setup {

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
// fails.
Result<VideoInfo> Watch(const Context& context, const Target& target, std::string_view password,
                        std::string_view stream, Duration time, const Network& network = {});

Result<protocol::Webhook> ReadWebhook(const Context& context, const Target& target,
                                      std::string_view password, const Network& network = {});
Result<protocol::Encoding> ReadEncoding(const Context& context, const Target& target,
                                        std::string_view password, const Network& network = {});

// Succeeds if it could listen for the whole time. `onEvent` runs on the caller's thread.
Result<void> WatchAlarms(const Context& context, const Target& target, std::string_view password,
                         Duration time, const std::function<void(const protocol::Event&)>& onEvent,
                         const Network& network = {});

}  // namespace tarnwel::reolink::setup
