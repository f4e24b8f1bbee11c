#include "internal/drivers/mqtt/packet.h"

#include <algorithm>
#include <array>
#include <utility>

#include "base/cursor.h"
#include "base/text.h"

namespace tarnwel::mqtt {
namespace {

constexpr uint8_t protocolLevel = 4;  // 3.1.1

// For the remaining length.
constexpr size_t maxLengthOctets = 4;
constexpr uint8_t moreFollows = 0x80;
constexpr uint8_t sevenBits = 0x7f;

// Flags in CONNECT's body.
constexpr uint8_t cleanSession = 0x02;
constexpr uint8_t withPassword = 0x40;
constexpr uint8_t withUser = 0x80;

// Flags in the header.
constexpr uint8_t retainFlag = 0x01;
constexpr uint8_t subscribeFlags = 0x02;

constexpr uint8_t subscriptionRefused = 0x80;

// CONNACK's return codes, from 1.
constexpr std::array<std::string_view, 5> refusals = {
    "doesn't speak MQTT 3.1.1",          "refused the client ID",        "is unavailable",
    "refused the user name or password", "says this user isn't allowed",
};

Bytes encode(PacketType type, uint8_t flags, ByteView body) {
    Bytes octets = {static_cast<uint8_t>(static_cast<uint8_t>(type) << 4 | flags)};
    size_t rest = body.size();
    for (; rest > sevenBits; rest >>= 7) octets.push_back(moreFollows | (rest & sevenBits));
    octets.push_back(static_cast<uint8_t>(rest));
    Append(octets, body);
    return octets;
}

void appendText(Bytes& body, std::string_view text) {
    AppendBig(body, static_cast<uint16_t>(text.size()));
    Append(body, AsBytes(text));
}

}  // namespace

void Framer::Feed(ByteView octets) {
    // Copies the rest, so that the memory of a large packet is freed.
    if (taken > 0) buffer = Copy(ByteView(buffer).subspan(std::exchange(taken, 0)));
    Append(buffer, octets);
}

Result<std::optional<Packet>> Framer::Next() {
    Cursor in(ByteView(buffer).subspan(taken));
    const uint8_t header = in.Octet();
    size_t length = 0;
    for (size_t place = 0;; place++) {
        if (place == maxLengthOctets) return Error("mqtt: bad remaining length");
        const uint8_t octet = in.Octet();
        length |= static_cast<size_t>(octet & sevenBits) << (7 * place);
        if ((octet & moreFollows) == 0) break;
    }
    if (!in.Failed() && length > MaxBodyLength) {
        return Errorf("mqtt: a {}-byte packet is too big", length);
    }
    const auto body = in.Take(length);
    if (in.Failed()) return std::optional<Packet>();

    taken = buffer.size() - in.Left();
    return std::optional(Packet{header, Copy(body)});
}

Bytes ConnectPacket(const Login& login, Duration keepAlive) {
    const bool user = !login.User.empty();
    const bool password = user && !login.Password.empty();
    const auto seconds = std::chrono::duration_cast<std::chrono::seconds>(keepAlive).count();

    Bytes body;
    appendText(body, "MQTT");
    body.push_back(protocolLevel);
    body.push_back(cleanSession | (user ? withUser : 0) | (password ? withPassword : 0));
    AppendBig(body, static_cast<uint16_t>(std::min<int64_t>(seconds, UINT16_MAX)));
    appendText(body, login.ClientID);
    if (user) appendText(body, login.User);
    if (password) appendText(body, login.Password);
    return encode(PacketType::Connect, 0, body);
}

Bytes SubscribePacket(uint16_t id, const std::vector<std::string>& filters) {
    Bytes body;
    AppendBig(body, id);
    for (const auto& filter : filters) {
        appendText(body, filter);
        body.push_back(0);  // QoS
    }
    return encode(PacketType::Subscribe, subscribeFlags, body);
}

Bytes PublishPacket(std::string_view topic, std::string_view payload, bool retain) {
    Bytes body;
    appendText(body, topic);
    Append(body, AsBytes(payload));
    return encode(PacketType::Publish, retain ? retainFlag : 0, body);
}

Bytes AckPacket(PacketType type, uint16_t id) {
    Bytes body;
    AppendBig(body, id);
    return encode(type, 0, body);
}

Bytes PingPacket() { return encode(PacketType::PingReq, 0, {}); }

Result<void> CheckConnAck(const Packet& packet) {
    if (packet.Type() != PacketType::ConnAck || packet.Body.size() != 2) {
        return Errorf("mqtt: the broker answered connect with packet type {:#x}", packet.Header);
    }
    const size_t code = packet.Body[1];
    if (code == 0) return {};
    if (code <= refusals.size()) return Errorf("mqtt: the broker {}", refusals[code - 1]);
    return Errorf("mqtt: the broker refused the connection (code {})", code);
}

Result<Message> ParsePublish(const Packet& packet) {
    Cursor in(packet.Body);
    Message message{.QoS = static_cast<uint8_t>(packet.Header >> 1 & 3)};
    message.Topic = in.Text(in.Big<uint16_t>());
    if (message.QoS > 0) message.ID = in.Big<uint16_t>();
    message.Payload = AsText(in.TakeRest());
    if (in.Failed()) return Error("mqtt: short publish");
    return message;
}

Result<std::vector<std::string>> RefusedFilters(const Packet& packet,
                                                const std::vector<std::string>& filters) {
    if (packet.Body.size() < 2) return Error("mqtt: short suback");
    const auto codes = ByteView(packet.Body).subspan(2);  // after the packet's id
    std::vector<std::string> refused;
    for (size_t i = 0; i < std::min(codes.size(), filters.size()); i++) {
        if (codes[i] == subscriptionRefused) refused.push_back(filters[i]);
    }
    return refused;
}

}  // namespace tarnwel::mqtt
