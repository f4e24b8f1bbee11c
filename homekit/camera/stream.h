#pragma once

#include <optional>
#include <vector>

#include "homekit/camera/values.h"
#include "platform/net/address.h"

// RTP stream management, the service of live views over SRTP. A controller reads what is supported,
// writes its endpoints and reads the camera's. Then it writes a selection with the command to
// start.
namespace tarnwel::camera {

enum class CryptoSuite : uint8_t { Aes128CmSha1Tag80 = 0, Aes256CmSha1Tag80 = 1, None = 2 };
enum class SetupStatus : uint8_t { Success = 0, Busy = 1, Error = 2 };
enum class StreamingStatus : uint8_t { Available = 0, InUse = 1 };
enum class SessionCommand : uint8_t { End, Start, Suspend, Resume, Reconfigure };

struct AudioFormat {
    AudioCodec Codec{};
    uint8_t Channels = 0;
    AudioRate Rate{};
    camera::BitrateMode BitrateMode{};
};

Bytes SupportedVideo(const std::vector<H264Profile>& profiles, const std::vector<H264Level>& levels,
                     const std::vector<Resolution>& resolutions);
Bytes SupportedAudio(bool comfortNoise, const std::vector<AudioFormat>& formats);
Bytes SupportedRTP(const std::vector<CryptoSuite>& suites);
Bytes Status(StreamingStatus status);

// Unchecked values from the controller: the lengths may not fit the suite.
struct SRTP {
    CryptoSuite Suite{};
    Bytes Key;
    Bytes Salt;
};

// One side of a live view.
struct Endpoints {
    SessionID Session{};
    net::Address Addr;
    uint16_t VideoPort = 0;
    uint16_t AudioPort = 0;
    SRTP Video;
    SRTP Audio;

    // The answer to a setup request, which announces these endpoints.
    Bytes Response(SetupStatus status, uint32_t videoSSRC, uint32_t audioSSRC) const;
};

// An address's zone is left out if this machine has no such interface.
Result<Endpoints> ParseSetup(ByteView value);

// In a selection, every field that the controller left out is 0.
struct RTP {
    uint8_t PayloadType = 0;
    uint32_t SSRC = 0;
    uint32_t MaxBitrate = 0;  // kbit/s
    float RTCPInterval = 0;   // seconds; any float, also NaN
    uint32_t MTU = 0;
    uint8_t ComfortNoise = 0;  // its payload type
};

struct SelectedVideo {
    H264Profile Profile{};
    H264Level Level{};
    camera::Resolution Resolution;
    camera::RTP RTP;
};

struct SelectedAudio {
    AudioCodec Codec{};
    uint8_t Channels = 0;
    AudioRate Rate{};
    uint32_t PacketTime = 0;  // milliseconds
    camera::RTP RTP;
    bool Comfort = false;

    uint32_t SampleRate() const;  // in Hz; 24000 for an unknown code
};

struct Selected {
    SessionID Session{};
    SessionCommand Command{};
    std::optional<SelectedVideo> Video;
    std::optional<SelectedAudio> Audio;
};

Result<Selected> ParseSelected(ByteView value);

}  // namespace tarnwel::camera
