#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/bytes.h"
#include "base/clock.h"
#include "base/result.h"

// The packets of MQTT 3.1.1 that a client without a persistent session needs:
//
//     | type:4 flags:4 | remaining length: 1 to 4 octets, 7 bits each, the lowest first | body |
//
// A text in a body is its length in two octets, big-endian, and then the text.
namespace tarnwel::mqtt {

inline constexpr size_t MaxTextLength = 65535;
inline constexpr size_t MaxBodyLength = 1 << 20;  // limit for packets from a broker

enum class PacketType : uint8_t {
    Connect = 1,
    ConnAck = 2,
    Publish = 3,
    PubAck = 4,
    PubRec = 5,
    PubRel = 6,
    PubComp = 7,
    Subscribe = 8,
    SubAck = 9,
    PingReq = 12,
    PingResp = 13,
};

struct Packet {
    uint8_t Header = 0;
    Bytes Body;

    PacketType Type() const { return static_cast<PacketType>(Header >> 4); }
};

// Splits a broker's stream into packets, however it is cut into pieces.
class Framer {
public:
    void Feed(ByteView octets);
    // The oldest packet; nothing while it is incomplete. After a failure the connection is
    // unusable.
    Result<std::optional<Packet>> Next();

private:
    Bytes buffer;
    size_t taken = 0;  // octets of `buffer` that Next has returned
};

struct Login {
    std::string ClientID;
    std::string User;  // without it the password isn't sent either
    std::string Password;
};

// Packets that we send. No text may be longer than MaxTextLength. All use QoS 0.
Bytes ConnectPacket(const Login& login, Duration keepAlive);
Bytes SubscribePacket(uint16_t id, const std::vector<std::string>& filters);
Bytes PublishPacket(std::string_view topic, std::string_view payload, bool retain);
Bytes AckPacket(PacketType type, uint16_t id);
Bytes PingPacket();

// A PUBLISH. Its texts point into the packet.
struct Message {
    std::string_view Topic;
    std::string_view Payload;
    uint8_t QoS = 0;
    uint16_t ID = 0;  // only with a QoS above 0
};

// Packets that we receive.
Result<void> CheckConnAck(const Packet& packet);  // fails with the broker's reason
Result<Message> ParsePublish(const Packet& packet);
// The subscribed filters that a SUBACK refuses.
Result<std::vector<std::string>> RefusedFilters(const Packet& packet,
                                                const std::vector<std::string>& filters);

}  // namespace tarnwel::mqtt
