#include "homekit/camera/secure_video.h"

#include "homekit/camera/items.h"

namespace tarnwel::camera {
namespace {

namespace tiersItem {
enum : uint8_t { Codec = 1, PayloadType = 2, Tier = 3 };
}
namespace controlItem {
enum : uint8_t { Session = 1, Command = 2, Video = 3, VideoSSRC = 4, Audio = 5, AudioSSRC = 6 };
}

Bytes encodeVideoTier(const VideoTier& tier) {
    enum : uint8_t { ID = 1, Quality = 2, Kbps = 3, Width = 4, Height = 5, FPS = 6 };
    return tlv8::Encode({u32(ID, tier.ID), u8(Quality, tier.Quality), u32(Kbps, tier.Kbps),
                         u16(Width, tier.Width), u16(Height, tier.Height), u8(FPS, tier.FPS)});
}

Bytes encodeAudioTier(const AudioTier& tier) {
    enum : uint8_t { ID = 1, Bitrate = 2, Rate = 3, Depth = 4, PacketTime = 5, Channels = 6 };
    return tlv8::Encode({u32(ID, tier.ID), u32(Bitrate, tier.Bitrate), u8(Rate, tier.Rate),
                         u8(Depth, tier.Depth), u8(PacketTime, tier.PacketTime),
                         u8(Channels, tier.Channels)});
}

Bytes encodeStream(const SensorStream& stream) {
    enum : uint8_t { ID = 1, Quality = 2, Width = 3, Height = 4, FPS = 5, Kbps = 6, PeakKbps = 7 };
    return tlv8::Encode({{ID, stream.ID},
                         u8(Quality, stream.Quality),
                         u16(Width, stream.Width),
                         u16(Height, stream.Height),
                         u8(FPS, stream.FPS),
                         u32(Kbps, stream.Kbps),
                         u32(PeakKbps, stream.PeakKbps)});
}

Bytes encodeSensor(const Sensor& sensor) {
    enum : uint8_t { Size = 1, UUID = 2, Type = 3, Intent = 4, Stream = 5 };
    Items items{
        nested(Size, {u16(attributeItem::Width, sensor.Width),
                      u16(attributeItem::Height, sensor.Height)}),
        {UUID, sensor.UUID},
        u8(Type, sensor.Type),
        u8(Intent, sensor.Intent),
    };
    appendList(items, Stream, separatedBy0, sensor.Streams, encodeStream);
    return tlv8::Encode(items);
}

Bytes encodeContributor(const crypto::Uuid& sensor) {
    constexpr uint8_t uuidItem = 1;
    return tlv8::Encode({Item(uuidItem, sensor)});
}

constexpr uint8_t sensorItem = 1;  // the same in both lists of sensors

}  // namespace

Bytes SupportedVideoTiers(VideoCodec codec, uint8_t payloadType,
                          const std::vector<VideoTier>& tiers) {
    Items items{u8(tiersItem::Codec, codec), u8(tiersItem::PayloadType, payloadType)};
    appendList(items, tiersItem::Tier, separatedBy0, tiers, encodeVideoTier);
    return tlv8::Encode(items);
}

Bytes SupportedAudioTiers(AudioCodec codec, uint8_t payloadType,
                          const std::vector<AudioTier>& tiers) {
    Items items{u8(tiersItem::Codec, codec), u8(tiersItem::PayloadType, payloadType)};
    appendList(items, tiersItem::Tier, separatedBy0, tiers, encodeAudioTier);
    return tlv8::Encode(items);
}

Bytes Capabilities(const std::vector<Sensor>& sensors) {
    enum : uint8_t { Version = 1, Sensors = 2 };  // "version" is a guess: it is always 1
    Items list;
    appendList(list, sensorItem, separatedBy0, sensors, encodeSensor);
    return tlv8::Encode({u8(Version, 1), nested(Sensors, list)});
}

Bytes ContributingSensors(const std::vector<crypto::Uuid>& sensors) {
    Items list;
    appendList(list, sensorItem, separatedBy0, sensors, encodeContributor);
    return tlv8::Encode(list);
}

Result<StreamingControl> ParseStreamingControl(ByteView value) {
    TRY(const auto items, tlv8::Decode(value));
    const auto number = [&](uint8_t type) {
        return static_cast<uint32_t>(items.Uint(type).value_or(0));
    };
    StreamingControl control;
    TRY(control.Session, requiredSession(items, controlItem::Session));
    TRY(control.Command, requiredCode<StreamingCommand>(items, controlItem::Command));
    control.Video = number(controlItem::Video);
    control.VideoSSRC = number(controlItem::VideoSSRC);
    control.Audio = number(controlItem::Audio);
    control.AudioSSRC = number(controlItem::AudioSSRC);
    control.HasAudio = items.Uint(controlItem::Audio).has_value();
    return control;
}

Bytes SessionStatus(const SessionID& session, SessionResult status) {
    enum : uint8_t { Session = 1, Status = 2 };
    return tlv8::Encode({{Session, session}, u8(Status, status)});
}

}  // namespace tarnwel::camera
