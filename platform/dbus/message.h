#pragma once

#include <string>

#include "base/result.h"
#include "platform/dbus/value.h"

// The wire format of the D-Bus Specification, version 1, without passing of descriptors:
//
//     | order | type | flags | 1 | body's length | serial | fields, a(yv) | padding to 8 | body |
//
// Every value begins at a multiple of its alignment. Nesting is limited to a depth of 32.
namespace tarnwel::dbus {

enum class MessageType : uint8_t { Call = 1, Return = 2, Error = 3, Signal = 4 };

// Fields that are empty or zero are absent.
struct Message {
    MessageType Type = MessageType::Call;
    uint8_t Flags = 0;
    uint32_t Serial = 0;
    std::string Path;
    std::string Interface;
    std::string Member;
    std::string ErrorName;
    uint32_t ReplySerial = 0;
    std::string Destination;
    std::string Sender;
    std::string Signature;
    List Body;  // one value for each complete type of the signature
};

inline constexpr size_t MaxMessageSize = 16 << 20;
inline constexpr size_t FixedHeaderSize = 16;

// Little-endian, dictionaries in the order of their keys' texts.
Result<Bytes> Encode(const Message& message);

// The size of the whole message that begins with these FixedHeaderSize octets.
Result<size_t> MessageSize(ByteView start);
Result<Message> Decode(ByteView octets);

}  // namespace tarnwel::dbus
