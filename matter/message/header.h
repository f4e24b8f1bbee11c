#pragma once

#include <cstdint>
#include <optional>

#include "base/bytes.h"
#include "base/result.h"

namespace tarnwel::message {

inline constexpr ErrorKind ErrTruncated{"message: truncated"};
inline constexpr ErrorKind ErrUnsupportedVersion{"message: unsupported version"};

enum class SessionType : uint8_t { Unicast = 0, Group = 1 };

// The unencrypted header of every message:
//
//     flags 1 | session 2 | security flags 1 | counter 4 | [source 8] | [node 8 or group 2]
//     | [length 2, extensions]
struct Header {
    uint16_t SessionID = 0;
    message::SessionType SessionType = message::SessionType::Unicast;
    bool Privacy = false;  // counter and nodes are hidden; only for group messages
    bool Control = false;
    uint32_t MessageCounter = 0;
    std::optional<uint64_t> Source;
    std::optional<uint64_t> DestNode;  // at most one of these two is set
    std::optional<uint16_t> DestGroup;
    std::optional<Bytes> Extensions;  // present but empty differs from absent

    uint8_t SecurityFlags() const;
    Result<void> AppendTo(Bytes& message) const;  // on failure `message` is unchanged
};

// Reads the header at the start of a datagram and moves `message` on to what follows it.
Result<Header> DecodeHeader(ByteView& message);

// The header of an exchange's message, inside the encrypted part:
//
//     flags 1 | opcode 1 | exchange 2 | [vendor 2] | protocol 2 | [acknowledged counter 4]
//     | [length 2, extensions]
struct ProtocolHeader {
    bool Initiator = false;  // sent by the side that opened the exchange
    bool NeedsAck = false;
    uint8_t Opcode = 0;
    uint16_t ExchangeID = 0;
    uint16_t VendorID = 0;  // the protocol's vendor; 0 is the standard
    uint16_t ProtocolID = 0;
    std::optional<uint32_t> AckCounter;
    std::optional<Bytes> SecuredExtensions;

    Result<void> AppendTo(Bytes& message) const;
};

Result<ProtocolHeader> DecodeProtocolHeader(ByteView& message);

}  // namespace tarnwel::message
