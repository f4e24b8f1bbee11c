/*
 * Packs a message's header and body into one payload and unpacks it again, with the header's size
 * in the first octet to show where the body begins.
 */
#include "homekit/hds/message.h"

namespace tarnwel::hds {

Result<Bytes> encode(Dictionary header, Dictionary body) {
    TRY(const Bytes head, Marshal(std::move(header)));
    // One octet holds the size, so 255 is the longest header; 256 would be written as 0.
    if (head.size() > UINT8_MAX) return Error("hds: header too long");
    TRY(const Bytes rest, Marshal(std::move(body)));
    Bytes payload{static_cast<uint8_t>(head.size())};
    Append(payload, head);
    Append(payload, rest);
    return payload;
}

Result<Message> decode(ByteView payload) {
    // A size equal to the payload's is refused too, since the size octet itself takes one place.
    if (payload.empty() || payload[0] >= payload.size()) return Error("hds: payload cut short");
    const size_t headerSize = payload[0];
    const auto header = Unmarshal(payload.subspan(1, headerSize));
    if (!header) return Wrap("header", header.error());
    const auto body = Unmarshal(payload.subspan(1 + headerSize));
    if (!body) return Wrap("message", body.error());
    if (!header->As<Dictionary>() || !body->As<Dictionary>()) {
        return Error("hds: header or message isn't a dictionary");
    }

    static constexpr std::pair<std::string_view, MessageType> topicKeys[] = {
        {"event", MessageType::Event},
        {"request", MessageType::Request},
        {"response", MessageType::Response},
    };
    const Value& head = *header;
    // The first key present decides the type, so a header with both event and request is read as
    // an event.
    for (const auto& [key, type] : topicKeys) {
        if (head[key].IsNull()) continue;
        return Message{.Protocol = std::string(head["protocol"].Text()),
                       .Topic = std::string(head[key].Text()),
                       .Type = type,
                       .ID = head["id"].Integer(),
                       .Status = type == MessageType::Response ? head["status"].Integer() : 0,
                       .Body = *body};
    }
    return Error("hds: header without a topic");
}

}  // namespace tarnwel::hds
