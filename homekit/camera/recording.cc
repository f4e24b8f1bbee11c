/*
 * Converts between TLV8 values and the recording types. The encoders build the innermost item
 * lists first and nest them outwards, and ParseRecording opens the same levels from the outside in
 * before it reads a field. Both directions share the item numbers below, so a changed number
 * alters what is announced and what is understood. Nothing is kept between calls.
 */
#include "homekit/camera/recording.h"

#include <algorithm>

#include "homekit/camera/items.h"

namespace tarnwel::camera {
namespace {

namespace generalItem {
enum : uint8_t { Prebuffer = 1, Triggers = 2, Container = 3 };
}
namespace containerItem {
enum : uint8_t { Type = 1, Parameters = 2 };
}
// Equal to containerItem::Type, without a clash, because it is looked up in the nested parameters
// and not in the container itself.
constexpr uint8_t fragmentLengthItem = 1;  // of a container's parameters
namespace h264Item {
// Bitrate and KeyFrameInterval are read from a selection; SupportedVideoRecording adds only
// profiles and levels under these numbers.
enum : uint8_t { Profile = 1, Level = 2, Bitrate = 3, KeyFrameInterval = 4 };
}
namespace audioParameterItem {
enum : uint8_t { Channels = 1, BitrateMode = 2, Rate = 3, Bitrate = 4 };
}

// One format can list several rates, while a selection is read as having one. The channel count is
// raised to at least 1: 0 becomes 1 and 2 stays 2.
Bytes encodeAudioFormat(const RecordingAudio& format) {
    Items parameters{u8(audioParameterItem::Channels, std::max<uint8_t>(format.Channels, 1)),
                     u8(audioParameterItem::BitrateMode, format.BitrateMode)};
    appendCodes(parameters, audioParameterItem::Rate, separatedBy0, format.Rates);
    return tlv8::Encode(
        {u8(audioItem::Codec, format.Codec), nested(audioItem::Parameters, parameters)});
}

// Keeps the low 32 bits and does not refuse a larger number: 4294967301 becomes 5.
Result<uint32_t> number(const Items& items, uint8_t type) {
    TRY(const auto wide, requiredNumber(items, type));
    return static_cast<uint32_t>(wide);
}

}  // namespace

// The fragment length ends up three levels down: in the parameters, in the container, in the whole
// value.
Bytes SupportedRecording(uint32_t prebufferMS, uint32_t fragmentMS, uint64_t triggers) {
    const Items container{
        u8(containerItem::Type, Container::FragmentedMP4),
        nested(containerItem::Parameters, {u32(fragmentLengthItem, fragmentMS)}),
    };
    // The triggers are a set of bits, so motion and doorbell together are written as 3.
    return tlv8::Encode({u32(generalItem::Prebuffer, prebufferMS),
                         u64(generalItem::Triggers, triggers),
                         nested(generalItem::Container, container)});
}

Bytes SupportedVideoRecording(const std::vector<H264Profile>& profiles,
                              const std::vector<H264Level>& levels,
                              const std::vector<Resolution>& resolutions) {
    Items parameters;
    appendCodes(parameters, h264Item::Profile, separatedBy0, profiles);
    appendCodes(parameters, h264Item::Level, separatedBy0, levels);
    return encodeH264Configuration(parameters, separatedBy0, resolutions);
}

Bytes SupportedAudioRecording(const std::vector<RecordingAudio>& formats) {
    constexpr uint8_t formatItem = 1;
    Items items;
    appendList(items, formatItem, separatedBy0, formats, encodeAudioFormat);
    return tlv8::Encode(items);
}

// Every section is opened before any field is read, so a missing one fails the whole parse at
// once. A later failure returns the error in place of the partly filled result.
Result<Recording> ParseRecording(ByteView value) {
    enum : uint8_t { General = 1, Video = 2, Audio = 3 };
    TRY(const auto items, tlv8::Decode(value));
    TRY(const auto general, requiredNested(items, General));
    TRY(const auto video, requiredNested(items, Video));
    TRY(const auto audio, requiredNested(items, Audio));
    TRY(const auto container, requiredNested(general, generalItem::Container));
    TRY(const auto fragments, requiredNested(container, containerItem::Parameters));
    TRY(const auto h264, requiredNested(video, videoItem::Parameters));
    TRY(const auto attributes, requiredNested(video, videoItem::Attributes));
    TRY(const auto sound, requiredNested(audio, audioItem::Parameters));

    Recording r;
    TRY(r.PrebufferMS, number(general, generalItem::Prebuffer));
    TRY(r.Triggers, number(general, generalItem::Triggers));
    TRY(r.Container, requiredCode<Container>(container, containerItem::Type));
    TRY(r.FragmentMS, number(fragments, fragmentLengthItem));

    TRY(r.VideoCodec, requiredCode<VideoCodec>(video, videoItem::Codec));
    TRY(r.Profile, requiredCode<H264Profile>(h264, h264Item::Profile));
    TRY(r.Level, requiredCode<H264Level>(h264, h264Item::Level));
    TRY(r.BitrateKbps, number(h264, h264Item::Bitrate));
    TRY(r.IFrameMS, number(h264, h264Item::KeyFrameInterval));
    TRY(r.Width, number(attributes, attributeItem::Width));
    TRY(r.Height, number(attributes, attributeItem::Height));
    TRY(r.FPS, number(attributes, attributeItem::FPS));

    TRY(r.AudioCodec, requiredCode<RecordingAudioCodec>(audio, audioItem::Codec));
    TRY(r.Channels, requiredCode(sound, audioParameterItem::Channels));
    // The mode may be missing, unlike the other items read here. It then counts as code 0, which
    // is compared like a code that was sent.
    r.Constant =
        codeOrZero<BitrateMode>(sound, audioParameterItem::BitrateMode) == BitrateMode::Constant;
    TRY(r.Rate, requiredCode<AudioRate>(sound, audioParameterItem::Rate));
    TRY(r.AudioBitrate, number(sound, audioParameterItem::Bitrate));
    return r;
}

}  // namespace tarnwel::camera
