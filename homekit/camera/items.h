#pragma once

#include "homekit/camera/values.h"
#include "homekit/tlv8/tlv8.h"

// For this package only: the kinds of item that its values consist of.
namespace tarnwel::camera {

using tlv8::Item;
using tlv8::Items;

// Numbers of a fixed width, the low octet first.
template <class Code>
Item u8(uint8_t type, Code code) {
    return tlv8::Byte(type, static_cast<uint8_t>(code));
}
template <class Number>
Item little(uint8_t type, Number number) {
    Item item(type, {});
    AppendLittle(item.Value, number);
    return item;
}
inline Item u16(uint8_t type, uint32_t number) {
    return little(type, static_cast<uint16_t>(number));
}
inline Item u32(uint8_t type, uint32_t number) { return little(type, number); }
inline Item u64(uint8_t type, uint64_t number) { return little(type, number); }

inline Item nested(uint8_t type, const Items& items) { return {type, tlv8::Encode(items)}; }

// The type of the empty item between the elements of a list. Controllers expect a different one,
// or none, from value to value.
using separator = std::optional<uint8_t>;
inline constexpr separator unseparated;
inline constexpr separator separatedBy0 = uint8_t{0};
inline constexpr separator separatedBy255 = uint8_t{255};

// Appends an item of `type` for each element, with the value that `encode` returns.
template <class Element, class Encode>
void appendList(Items& to, uint8_t type, separator between, const std::vector<Element>& elements,
                Encode encode) {
    for (const auto& element : elements) {
        if (between && &element != &elements.front()) to.emplace_back(*between, ByteView());
        to.emplace_back(type, encode(element));
    }
}

template <class Code>
void appendCodes(Items& to, uint8_t type, separator between, const std::vector<Code>& codes) {
    appendList(to, type, between, codes,
               [](Code code) { return Bytes{static_cast<uint8_t>(code)}; });
}

// Takes any length; octets after the eighth don't count.
uint64_t readLittle(ByteView value);

// For items that may be missing: they read as empty or 0. So does a code that isn't one octet.
Result<Items> optionalNested(const Items& items, uint8_t type);
uint32_t numberOrZero(const Items& items, uint8_t type);  // the low 32 bits, of any length
template <class Code = uint8_t>
Code codeOrZero(const Items& items, uint8_t type) {
    const int code = items.Byte(type);
    return static_cast<Code>(code < 0 ? 0 : code);
}

// For items that must be there, else ErrMalformed.
Result<ByteView> required(const Items& items, uint8_t type);
Result<Items> requiredNested(const Items& items, uint8_t type);
Result<uint64_t> requiredNumber(const Items& items, uint8_t type);  // of 1 to 8 octets
Result<SessionID> requiredSession(const Items& items, uint8_t type);
template <class Code = uint8_t>
Result<Code> requiredCode(const Items& items, uint8_t type) {
    const int code = items.Byte(type);
    if (code < 0) return ErrMalformed;
    return static_cast<Code>(code);
}

// The item types that live views and recordings share.
namespace videoItem {
enum : uint8_t { Codec = 1, Parameters = 2, Attributes = 3, RTP = 4 };
}
namespace attributeItem {
enum : uint8_t { Width = 1, Height = 2, FPS = 3 };
}
namespace audioItem {
enum : uint8_t { Codec = 1, Parameters = 2, RTP = 3, ComfortNoise = 4 };
}

// A supported video configuration: H.264 with `parameters`, in the given sizes.
Bytes encodeH264Configuration(const Items& parameters, separator between,
                              const std::vector<Resolution>& resolutions);

}  // namespace tarnwel::camera
