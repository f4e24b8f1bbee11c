/*
 * Encodes the tiers and sensors that a secure-video camera offers, and encodes or parses the
 * messages that control its streams and remote views. Small helpers handle one nested element
 * each, and the public functions put them into lists or collect them from lists. Parsers return
 * the first error from a required or malformed part and fill in defaults for optional ones. No
 * session is remembered here: its ID travels in the messages, and callers have to match it.
 */
#include "homekit/camera/secure_video.h"

#include "homekit/camera/items.h"

namespace tarnwel::camera {
namespace {

// Width and Height are 32-bit fields but become 16-bit items, so they must not exceed 65535.
Bytes encodeVideoTier(const VideoTier& tier) {
    enum : uint8_t { ID = 1, Quality = 2, Kbps = 3, Width = 4, Height = 5, FPS = 6 };
    return tlv8::Encode({u32(ID, tier.ID), u8(Quality, tier.Quality), u32(Kbps, tier.Kbps),
                         u16(Width, tier.Width), u16(Height, tier.Height), u8(FPS, tier.FPS)});
}

// With the values in use, the bit rate of 24000 needs more than one octet, and the four numbers
// after it take one octet each.
Bytes encodeAudioTier(const AudioTier& tier) {
    enum : uint8_t { ID = 1, Bitrate = 2, Rate = 3, Depth = 4, PacketTime = 5, Channels = 6 };
    return tlv8::Encode({u32(ID, tier.ID), u32(Bitrate, tier.Bitrate), u8(Rate, tier.Rate),
                         u8(Depth, tier.Depth), u8(PacketTime, tier.PacketTime),
                         u8(Channels, tier.Channels)});
}

// Writes the codec and payload type once, then one entry for each tier. Tier is deduced from both
// the vector and the function pointer, so the encoder must take exactly the vector's element type.
template <class Tier>
Bytes encodeTiers(uint8_t codec, uint8_t payloadType, const std::vector<Tier>& tiers,
                  Bytes (*encodeTier)(const Tier&)) {
    enum : uint8_t { Codec = 1, PayloadType = 2, Entry = 3 };
    Items items{u8(Codec, codec), u8(PayloadType, payloadType)};
    appendList(items, Entry, separatedBy0, tiers, encodeTier);
    return tlv8::Encode(items);
}

// The numbering differs from a video tier's: the bit rate is item 6 here and item 3 there, so the
// two enums cannot be merged.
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

// The size is a nested list that uses the shared attribute numbers, while the streams are added
// directly to the sensor's own list, after its fixed items.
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

// The identifier is item 1 of its own small list here, but item 2 in a full sensor.
Bytes encodeContributor(const crypto::Uuid& sensor) {
    constexpr uint8_t uuidItem = 1;
    return tlv8::Encode({Item(uuidItem, sensor)});
}

constexpr uint8_t sensorItem = 1;  // the same in both lists of sensors

namespace candidateItem {
enum : uint8_t { Text = 1, Mid = 2, MLine = 3 };
}
namespace keyItem {
enum : uint8_t { Key = 1, KID = 2 };
}
namespace offerItem {  // an answer has the first three
enum : uint8_t { Session = 1, SDP = 2, Candidate = 3, Status = 4, Key = 5 };
}

Bytes encodeCandidate(const Candidate& candidate) {
    Items items{Item(candidateItem::Text, AsBytes(candidate.Candidate))};
    if (!candidate.Mid.empty()) items.emplace_back(candidateItem::Mid, AsBytes(candidate.Mid));
    // 0 is a valid index and is written; a negative one means none and leaves the item out.
    if (candidate.MLine >= 0) {
        items.push_back(u16(candidateItem::MLine, static_cast<uint32_t>(candidate.MLine)));
    }
    return tlv8::Encode(items);
}

// Reverses encodeCandidate. Only the text is required; a missing Mid becomes an empty string,
// which is also how the struct marks none.
Result<Candidate> decodeCandidate(ByteView value) {
    TRY(const auto items, tlv8::Decode(value));
    TRY(const auto text, required(items, candidateItem::Text));
    Candidate candidate{std::string(AsText(text)),
                        std::string(AsText(items.GetOrEmpty(candidateItem::Mid)))};
    // A missing or empty item leaves MLine at its default of -1. Anything else must be a proper
    // number, or the whole candidate is refused.
    if (!items.GetOrEmpty(candidateItem::MLine).empty()) {
        TRY(const auto index, requiredNumber(items, candidateItem::MLine));
        // The unsigned cast keeps a received index from turning into the -1 that means none:
        // 0xFFFFFFFF is stored as 4294967295.
        candidate.MLine = static_cast<uint32_t>(index);
    }
    return candidate;
}

Bytes encodeSFrameKey(const SFrameKey& key) {
    return tlv8::Encode({{keyItem::Key, key.Key}, u64(keyItem::KID, key.KID)});
}

// Both items are required. The key is copied, so the result owns its octets and can outlive the
// parsed value.
Result<SFrameKey> decodeSFrameKey(ByteView value) {
    TRY(const auto items, tlv8::Decode(value));
    TRY(const auto key, required(items, keyItem::Key));
    TRY(const auto kid, requiredNumber(items, keyItem::KID));
    return SFrameKey{Copy(key), kid};
}

// A removal is a nested list with the key ID as item 1; in an added key the ID is item 2.
Result<uint64_t> decodeRemoval(ByteView value) {
    constexpr uint8_t kidItem = 1;
    TRY(const auto items, tlv8::Decode(value));
    return requiredNumber(items, kidItem);
}

// Decodes each item of one type and keeps duplicates. No such item gives an empty vector and not
// an error, but one bad element fails the whole list.
template <class Element>
Result<std::vector<Element>> decodeAll(const Items& items, uint8_t type,
                                       Result<Element> (*decode)(ByteView)) {
    std::vector<Element> elements;
    for (const ByteView value : items.All(type)) {
        TRY(auto element, decode(value));
        elements.push_back(std::move(element));
    }
    return elements;
}

// Whether the options, if there are any, ask for SFrame.
Result<bool> offerSFrame(const Items& request, uint8_t optionsItem) {
    constexpr uint8_t sframeItem = 1;
    TRY(const auto options, optionalNested(request, optionsItem));
    // Missing options or a missing item read as 0, meaning no. Any other code, 2 as well as 1,
    // means yes. Options that are present but malformed have already returned an error above.
    return codeOrZero(options, sframeItem) != 0;
}

}  // namespace

// The codec is cast to a plain number so that encodeTiers can serve both the video and the audio
// enum.
Bytes SupportedVideoTiers(VideoCodec codec, uint8_t payloadType,
                          const std::vector<VideoTier>& tiers) {
    return encodeTiers(static_cast<uint8_t>(codec), payloadType, tiers, encodeVideoTier);
}

Bytes SupportedAudioTiers(AudioCodec codec, uint8_t payloadType,
                          const std::vector<AudioTier>& tiers) {
    return encodeTiers(static_cast<uint8_t>(codec), payloadType, tiers, encodeAudioTier);
}

// The sensors form a list that is nested as one item beside the version. ContributingSensors has
// no such wrapper and encodes its list as the whole value.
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

// The session and the command are required. The four numbers are lenient, so a caller must be
// ready for 0 in each of them.
Result<StreamingControl> ParseStreamingControl(ByteView value) {
    enum : uint8_t { Session = 1, Command = 2, Video = 3, VideoSSRC = 4, Audio = 5, AudioSSRC = 6 };
    TRY(const auto items, tlv8::Decode(value));
    const auto number = [&](uint8_t type) {
        return static_cast<uint32_t>(items.Uint(type).value_or(0));
    };
    StreamingControl control;
    TRY(control.Session, requiredSession(items, Session));
    TRY(control.Command, requiredCode<StreamingCommand>(items, Command));
    control.Video = number(Video);
    control.VideoSSRC = number(VideoSSRC);
    control.Audio = number(Audio);
    control.AudioSSRC = number(AudioSSRC);
    // Tells a given 0 from no usable number, since control.Audio is 0 in both cases.
    control.HasAudio = items.Uint(Audio).has_value();
    return control;
}

Bytes SessionStatus(const SessionID& session, SessionResult status) {
    enum : uint8_t { Session = 1, Status = 2 };
    return tlv8::Encode({{Session, session}, u8(Status, status)});
}

// The options are item 1 here but item 3 in a reoffer, which is why offerSFrame takes the number
// as an argument.
Result<bool> ParseSolicitOffer(ByteView value) {
    constexpr uint8_t optionsItem = 1;
    TRY(const auto items, tlv8::Decode(value));
    return offerSFrame(items, optionsItem);
}

// Parts that are unset are left out, so a refusal needs no code of its own: an Offer with only
// Status set to CameraOff comes out as item 4 with the value 1. A default session ID counts as
// unset.
Bytes Offer::Encode() const {
    Items items;
    if (Session != SessionID{}) items.emplace_back(offerItem::Session, Session);
    if (!SDP.empty()) items.emplace_back(offerItem::SDP, AsBytes(SDP));
    appendList(items, offerItem::Candidate, separatedBy0, Candidates, encodeCandidate);
    items.push_back(u8(offerItem::Status, Status));
    if (SFrame) items.emplace_back(offerItem::Key, encodeSFrameKey(*SFrame));
    return tlv8::Encode(items);
}

// The SDP is required, but an answer without candidates is accepted. The text is copied into
// strings that the result owns.
Result<Answer> ParseAnswer(ByteView value) {
    TRY(const auto items, tlv8::Decode(value));
    TRY(const auto session, requiredSession(items, offerItem::Session));
    TRY(const auto sdp, required(items, offerItem::SDP));
    TRY(auto candidates, decodeAll(items, offerItem::Candidate, decodeCandidate));
    return Answer{session, std::string(AsText(sdp)), std::move(candidates)};
}

// Item 3 holds the options here, whereas in an answer it is a candidate, so offerItem cannot be
// used.
Result<Reoffer> ParseReoffer(ByteView value) {
    enum : uint8_t { Session = 1, SDP = 2, Options = 3 };
    TRY(const auto items, tlv8::Decode(value));
    TRY(const auto session, requiredSession(items, Session));
    TRY(const auto sdp, required(items, SDP));
    TRY(const bool wantsSFrame, offerSFrame(items, Options));
    return Reoffer{session, std::string(AsText(sdp)), wantsSFrame};
}

// With no candidates in this message, the status is item 3 and the key item 4, not 4 and 5 as in
// an offer. The status is written in every case; an empty SDP or an absent key is left out.
Bytes ReofferAnswer(const SessionID& session, std::string_view sdp, SessionResult status,
                    const std::optional<SFrameKey>& key) {
    enum : uint8_t { Session = 1, SDP = 2, Status = 3, Key = 4 };
    Items items{Item(Session, session)};
    if (!sdp.empty()) items.emplace_back(SDP, AsBytes(sdp));
    items.push_back(u8(Status, status));
    if (key) items.emplace_back(Key, encodeSFrameKey(*key));
    return tlv8::Encode(items);
}

// Either list may be missing and is then empty, so a session alone is a valid update. A key ID
// that occurs in both lists stays in both, and the caller decides which change comes first.
Result<SessionUpdate> ParseSessionUpdate(ByteView value) {
    enum : uint8_t { Session = 1, Add = 2, Remove = 3 };
    TRY(const auto items, tlv8::Decode(value));
    SessionUpdate update;
    TRY(update.Session, requiredSession(items, Session));
    TRY(update.Add, decodeAll(items, Add, decodeSFrameKey));
    TRY(update.Remove, decodeAll(items, Remove, decodeRemoval));
    return update;
}

Result<WebRTCControl> ParseWebRTCControl(ByteView value) {
    enum : uint8_t { Session = 1, Command = 2 };
    TRY(const auto items, tlv8::Decode(value));
    TRY(const auto session, requiredSession(items, Session));
    TRY(const auto command, requiredNumber(items, Command));
    // A command other than End, such as 2, is passed on as an unnamed enum value, so callers must
    // compare it before they act.
    return WebRTCControl{session, WebRTCCommand{static_cast<uint8_t>(command)}};
}

}  // namespace tarnwel::camera
