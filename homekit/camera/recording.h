#pragma once

#include <vector>

#include "homekit/camera/values.h"

// Recording management: what a camera can record, and the hub's selection from that.
namespace tarnwel::camera {

// Events that start a recording, as bits of a set.
inline constexpr uint64_t TriggerMotion = 1U << 0;
inline constexpr uint64_t TriggerDoorbell = 1U << 1;

enum class Container : uint8_t { FragmentedMP4 = 0 };
enum class RecordingAudioCodec : uint8_t { AacLc = 0 };

struct RecordingAudio {
    RecordingAudioCodec Codec{};
    uint8_t Channels = 0;  // 0 is written as 1
    camera::BitrateMode BitrateMode{};
    std::vector<AudioRate> Rates;
};

Bytes SupportedRecording(uint32_t prebufferMS, uint32_t fragmentMS, uint64_t triggers);
Bytes SupportedVideoRecording(const std::vector<H264Profile>& profiles,
                              const std::vector<H264Level>& levels,
                              const std::vector<Resolution>& resolutions);
Bytes SupportedAudioRecording(const std::vector<RecordingAudio>& formats);

// The hub's selection. Where it lists several containers or sizes, this has the first.
struct Recording {
    uint32_t PrebufferMS = 0;
    uint64_t Triggers = 0;  // like every number here, the low 32 bits of what was written
    camera::Container Container{};
    uint32_t FragmentMS = 0;

    camera::VideoCodec VideoCodec{};
    H264Profile Profile{};
    H264Level Level{};
    uint32_t BitrateKbps = 0;
    uint32_t IFrameMS = 0;  // between key frames
    uint32_t Width = 0;
    uint32_t Height = 0;
    uint32_t FPS = 0;

    RecordingAudioCodec AudioCodec{};
    uint8_t Channels = 0;
    bool Constant = false;  // the sound's bit rate
    AudioRate Rate{};
    uint32_t AudioBitrate = 0;  // kbit/s
};

Result<Recording> ParseRecording(ByteView value);

}  // namespace tarnwel::camera
