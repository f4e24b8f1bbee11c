#pragma once

#include <string>

#include "homekit/hds/value.h"

namespace tarnwel::hds {

enum class MessageType : uint8_t { Event = 1, Request, Response };

// The content of one frame:
//
//     | length of the header, 1 octet | header, a dictionary | body, a dictionary |
struct Message {
    std::string Protocol;  // "control", "dataSend"
    std::string Topic;     // "hello", "open", …
    MessageType Type = MessageType::Event;
    int64_t ID = 0;      // of a request, and of the response to it
    int64_t Status = 0;  // of a response
    Value Body;          // a dictionary
};

Result<Bytes> encode(Dictionary header, Dictionary body);
Result<Message> decode(ByteView payload);

}  // namespace tarnwel::hds
