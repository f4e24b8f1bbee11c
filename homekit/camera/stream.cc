/*
 * Encodes what the camera supports for live views and its side of a stream's setup, and parses the
 * controller's setup and selection. The two parsers differ in strictness. ParseSetup refuses a
 * request without a session, a usable address, both ports or a suite for each medium, while
 * ParseSelected needs just the session and command and reads other missing numbers as 0.
 * ParseSetup and Endpoints::Response share their item numbers, because request and answer have the
 * same layout.
 */
#include "homekit/camera/stream.h"

#include <bit>

#include "homekit/camera/items.h"

namespace tarnwel::camera {
namespace {

namespace h264Item {
// Item 3 is the packetization mode here but a bit rate in a recording's parameters, so the two
// lists of numbers must stay separate.
enum : uint8_t { Profile = 1, Level = 2, Packetization = 3 };
}
namespace audioParameterItem {
// Item 4 is the packet time here, where a recording has the bit rate.
enum : uint8_t { Channels = 1, BitrateMode = 2, Rate = 3, PacketTime = 4 };
}
namespace setupItem {
// The numbers count up from Session, so Status is 2 and AudioSSRC is 7. A name inserted in the
// middle would shift all later ones and break the format.
enum : uint8_t { Session = 1, Status, Address, VideoSRTP, AudioSRTP, VideoSSRC, AudioSSRC };
}
namespace addressItem {
enum : uint8_t { Version = 1, Text = 2, VideoPort = 3, AudioPort = 4 };
}
namespace srtpItem {
enum : uint8_t { Suite = 1, Key = 2, Salt = 3 };
}

enum class ipVersion : uint8_t { V4 = 0, V6 = 1 };

// A format has a single rate, so a codec that is offered at two rates needs two formats.
Bytes encodeAudioFormat(const AudioFormat& format) {
    const Items parameters{u8(audioParameterItem::Channels, format.Channels),
                           u8(audioParameterItem::BitrateMode, format.BitrateMode),
                           u8(audioParameterItem::Rate, format.Rate)};
    return tlv8::Encode(
        {u8(audioItem::Codec, format.Codec), nested(audioItem::Parameters, parameters)});
}

// Returns an item and not encoded octets, so that Response can place it straight into its list;
// the type selects video or audio.
Item encodeSRTP(uint8_t type, const SRTP& srtp) {
    return nested(
        type,
        {u8(srtpItem::Suite, srtp.Suite), {srtpItem::Key, srtp.Key}, {srtpItem::Salt, srtp.Salt}});
}

// The section and its suite are required. A missing key or salt becomes empty, which lets the
// suite None come without them.
Result<SRTP> parseSRTP(const Items& setup, uint8_t type) {
    TRY(const auto items, requiredNested(setup, type));
    TRY(const auto suite, requiredCode<CryptoSuite>(items, srtpItem::Suite));
    return SRTP{suite, Copy(items.GetOrEmpty(srtpItem::Key)),
                Copy(items.GetOrEmpty(srtpItem::Salt))};
}

// A controller gives an address with its own interface as the zone ("fe80::1%en0"), which need not
// exist here.
Result<net::Address> parseAddress(std::string_view text) {
    // The full text is tried first, so a zone that is valid here is kept. Otherwise "fe80::1%en0"
    // is cut at index 7 and parsed again as "fe80::1".
    if (const auto address = net::Address::Parse(text)) return *address;
    const size_t percent = text.find('%');
    // Without a percent sign there is nothing left to remove, and a percent sign at the very end
    // has no zone after it. Both are malformed.
    if (percent == std::string_view::npos || percent + 1 == text.size()) return ErrMalformed;
    const auto bare = net::Address::Parse(text.substr(0, percent));
    // Only an IPv6 address may lose its zone this way; an IPv4 address followed by one is refused.
    if (!bare || !bare->Is6()) return ErrMalformed;
    return *bare;
}

// The item must have exactly two octets, low one first: 90 1F in hexadecimal is port 8080. A
// missing port is read as empty and fails the same check, but port 0 passes.
Result<uint16_t> parsePort(const Items& address, uint8_t type) {
    const auto value = address.GetOrEmpty(type);
    if (value.size() != sizeof(uint16_t)) return ErrMalformed;
    return ReadLittle<uint16_t>(value);
}

// A missing section is treated as an empty one, so every field becomes 0. A malformed section is
// still an error.
Result<RTP> parseRTP(const Items& stream, uint8_t type) {
    enum : uint8_t { PayloadType = 1, SSRC, MaxBitrate, RTCPInterval, MTU, ComfortNoise };
    TRY(const auto items, optionalNested(stream, type));
    const auto interval = items.GetOrEmpty(RTCPInterval);
    // The interval arrives as the four octets of a float. They are read as an integer and then
    // reinterpreted, not converted: 0x3F000000 gives 0.5. Any other length gives 0.
    const uint32_t intervalBits =
        interval.size() == sizeof(float) ? ReadLittle<uint32_t>(interval) : 0;
    return RTP{
        .PayloadType = codeOrZero(items, PayloadType),
        .SSRC = numberOrZero(items, SSRC),
        .MaxBitrate = numberOrZero(items, MaxBitrate),
        .RTCPInterval = std::bit_cast<float>(intervalBits),
        .MTU = numberOrZero(items, MTU),
        .ComfortNoise = codeOrZero(items, ComfortNoise),
    };
}

// The codec item is not looked at, and missing parameters or attributes give zeros. Callers must
// therefore expect a size or frame rate of 0.
Result<SelectedVideo> parseVideo(ByteView value) {
    TRY(const auto items, tlv8::Decode(value));
    TRY(const auto parameters, optionalNested(items, videoItem::Parameters));
    TRY(const auto attributes, optionalNested(items, videoItem::Attributes));
    TRY(const auto rtp, parseRTP(items, videoItem::RTP));
    // The resolution is filled by position, so width, height and frame rate must stay in this
    // order.
    return SelectedVideo{
        .Profile = codeOrZero<H264Profile>(parameters, h264Item::Profile),
        .Level = codeOrZero<H264Level>(parameters, h264Item::Level),
        .Resolution = {numberOrZero(attributes, attributeItem::Width),
                       numberOrZero(attributes, attributeItem::Height),
                       numberOrZero(attributes, attributeItem::FPS)},
        .RTP = rtp,
    };
}

Result<SelectedAudio> parseAudio(ByteView value) {
    TRY(const auto items, tlv8::Decode(value));
    TRY(const auto parameters, optionalNested(items, audioItem::Parameters));
    TRY(const auto rtp, parseRTP(items, audioItem::RTP));
    // Comfort is true only if its item is 1. It is separate from the RTP section's ComfortNoise,
    // which is a payload type.
    return SelectedAudio{
        .Codec = codeOrZero<AudioCodec>(items, audioItem::Codec),
        .Channels = codeOrZero(parameters, audioParameterItem::Channels),
        .Rate = codeOrZero<AudioRate>(parameters, audioParameterItem::Rate),
        .PacketTime = codeOrZero(parameters, audioParameterItem::PacketTime),
        .RTP = rtp,
        .Comfort = items.Byte(audioItem::ComfortNoise) == 1,
    };
}

}  // namespace

// Uses the same configuration encoder as the recording service, but with unseparated lists where
// that one passes separatedBy0.
Bytes SupportedVideo(const std::vector<H264Profile>& profiles, const std::vector<H264Level>& levels,
                     const std::vector<Resolution>& resolutions) {
    constexpr uint8_t nonInterleaved = 0;
    Items parameters{u8(h264Item::Packetization, nonInterleaved)};
    appendCodes(parameters, h264Item::Profile, unseparated, profiles);
    appendCodes(parameters, h264Item::Level, unseparated, levels);
    return encodeH264Configuration(parameters, unseparated, resolutions);
}

// The comfort noise item follows the formats and is written as 0 or 1, so it is present even when
// the feature is off.
Bytes SupportedAudio(bool comfortNoise, const std::vector<AudioFormat>& formats) {
    enum : uint8_t { Format = 1, ComfortNoise = 2 };
    Items items;
    appendList(items, Format, unseparated, formats, encodeAudioFormat);
    items.push_back(u8(ComfortNoise, comfortNoise));
    return tlv8::Encode(items);
}

Bytes SupportedRTP(const std::vector<CryptoSuite>& suites) {
    constexpr uint8_t suiteItem = 2;
    Items items;
    // The suites need a different separator from the other lists in this file, which are
    // unseparated.
    appendCodes(items, suiteItem, separatedBy255, suites);
    return tlv8::Encode(items);
}

Bytes Status(StreamingStatus status) {
    constexpr uint8_t statusItem = 1;
    return tlv8::Encode({u8(statusItem, status)});
}

// Every item is written whatever the status is, so an answer of Busy or Error still has an address
// and keys. The SSRCs are arguments because Endpoints does not hold them.
Bytes Endpoints::Response(SetupStatus status, uint32_t videoSSRC, uint32_t audioSSRC) const {
    const Items address{
        u8(addressItem::Version, Addr.Is6() ? ipVersion::V6 : ipVersion::V4),
        {addressItem::Text, AsBytes(Addr.Text())},
        u16(addressItem::VideoPort, VideoPort),
        u16(addressItem::AudioPort, AudioPort),
    };
    return tlv8::Encode({
        {setupItem::Session, Session},
        u8(setupItem::Status, status),
        nested(setupItem::Address, address),
        encodeSRTP(setupItem::VideoSRTP, Video),
        encodeSRTP(setupItem::AudioSRTP, Audio),
        u32(setupItem::VideoSSRC, videoSSRC),
        u32(setupItem::AudioSSRC, audioSSRC),
    });
}

// The address version is not read: the family follows from the text itself. Status and SSRCs are
// not looked for either, as they belong to the answer.
Result<Endpoints> ParseSetup(ByteView value) {
    TRY(const auto items, tlv8::Decode(value));
    Endpoints endpoints;
    TRY(endpoints.Session, requiredSession(items, setupItem::Session));
    TRY(const auto address, requiredNested(items, setupItem::Address));
    TRY(endpoints.Addr, parseAddress(AsText(address.GetOrEmpty(addressItem::Text))));
    TRY(endpoints.VideoPort, parsePort(address, addressItem::VideoPort));
    TRY(endpoints.AudioPort, parsePort(address, addressItem::AudioPort));
    TRY(endpoints.Video, parseSRTP(items, setupItem::VideoSRTP));
    TRY(endpoints.Audio, parseSRTP(items, setupItem::AudioSRTP));
    return endpoints;
}

uint32_t SelectedAudio::SampleRate() const {
    // Rate comes from the controller without a check, so the default has to cover codes that have
    // no case here.
    switch (Rate) {
        case AudioRate::KHz8: return 8000;
        case AudioRate::KHz16: return 16000;
        default: return 24000;
    }
}

Result<Selected> ParseSelected(ByteView value) {
    enum : uint8_t { Control = 1, Video = 2, Audio = 3 };
    // These numbers overlap with those above: 2 is the video in the outer list and the command in
    // the control. Each enum is valid only for its own list.
    enum : uint8_t { Session = 1, Command = 2 };  // of the control
    TRY(const auto items, tlv8::Decode(value));
    TRY(const auto control, requiredNested(items, Control));
    Selected selected;
    TRY(selected.Session, requiredSession(control, Session));
    TRY(selected.Command, requiredCode<SessionCommand>(control, Command));
    // A section that was not sent stays nullopt, which differs from one that was sent with its
    // fields left out and so holds zeros. A malformed section fails the whole selection.
    if (const auto video = items.Get(Video)) {
        TRY(selected.Video, parseVideo(*video));
    }
    if (const auto audio = items.Get(Audio)) {
        TRY(selected.Audio, parseAudio(*audio));
    }
    return selected;
}

}  // namespace tarnwel::camera
