/*
 * Builds and reads the TLV8 items that the camera values share. Lenient readers turn a missing
 * item into nothing or 0, while strict ones return ErrMalformed; both take numbers through
 * readLittle(). Decoding errors of nested items are passed on in either case.
 */
#include "homekit/camera/items.h"

#include <algorithm>

namespace tarnwel::camera {
namespace {

Bytes encodeAttributes(const Resolution& size) {
    return tlv8::Encode({u16(attributeItem::Width, size.Width),
                         u16(attributeItem::Height, size.Height),
                         u8(attributeItem::FPS, size.FPS)});
}

}  // namespace

uint64_t readLittle(ByteView value) {
    uint64_t number = 0;
    // Starts at the highest octet that counts and shifts it up: 88 13 gives 0x13, then 0x1388, or
    // 5000.
    for (size_t i = std::min(value.size(), sizeof number); i-- > 0;)
        number = number << 8 | value[i];
    return number;
}

Result<Items> optionalNested(const Items& items, uint8_t type) {
    return tlv8::Decode(items.GetOrEmpty(type));
}

uint32_t numberOrZero(const Items& items, uint8_t type) {
    return static_cast<uint32_t>(readLittle(items.GetOrEmpty(type)));
}

Result<ByteView> required(const Items& items, uint8_t type) {
    const auto value = items.Get(type);
    if (!value) return ErrMalformed;
    return *value;
}

Result<Items> requiredNested(const Items& items, uint8_t type) {
    TRY(const auto value, required(items, type));
    return tlv8::Decode(value);
}

// An empty item is refused like a missing one, so a 0 returned here was really sent.
Result<uint64_t> requiredNumber(const Items& items, uint8_t type) {
    const auto value = items.GetOrEmpty(type);
    if (value.empty() || value.size() > sizeof(uint64_t)) return ErrMalformed;
    return readLittle(value);
}

Result<SessionID> requiredSession(const Items& items, uint8_t type) {
    const auto value = items.GetOrEmpty(type);
    SessionID session{};
    if (value.size() != session.size()) return ErrMalformed;
    std::copy(value.begin(), value.end(), session.begin());
    return session;
}

// The separator goes between the sizes only. Lists within the parameters must already have theirs.
Bytes encodeH264Configuration(const Items& parameters, separator between,
                              const std::vector<Resolution>& resolutions) {
    constexpr uint8_t configurationItem = 1;
    Items video{u8(videoItem::Codec, VideoCodec::H264), nested(videoItem::Parameters, parameters)};
    appendList(video, videoItem::Attributes, between, resolutions, encodeAttributes);
    return tlv8::Encode({nested(configurationItem, video)});
}

}  // namespace tarnwel::camera
