#pragma once

#include <memory>
#include <string>

#include "matter/im/message.h"
#include "matter/server/frame.h"

namespace tarnwel::server {

inline constexpr uint16_t interactionModel = 1;  // the protocol's number

bool isOpcode(const transport::Message& message, im::Opcode opcode);

// The server's side of one exchange. The first message that it sends is the last, unless it was
// kept. Copies stand for the same exchange, which is closed with the last of them at the latest.
class conversation {
public:
    conversation(const frame& around, const transport::Message& first);
    // One in which the server speaks first. It is kept.
    static Result<conversation> Open(const frame& around,
                                     const std::shared_ptr<transport::Session>& with);

    const std::shared_ptr<transport::Session>& Session() const { return first.Session; }
    void Log(const std::string& line) const;

    // For more messages. To be called before the transport's handler returns.
    Result<void> Keep();

    Result<void> Send(im::Opcode opcode, const Result<Bytes>& payload) const;
    Result<void> SendStatus(im::Status status) const;
    // The last word; whether the peer hears it changes nothing.
    void Refuse(im::Status status) const;

    // These two need it kept, and wait for ResponseTimeout and `longer`.
    Result<transport::Message> Receive(const Context& context, Duration longer = {}) const;
    Result<void> AwaitStatus(const Context& context) const;  // fails unless it is Success

    void Close() const;  // what was sent last is still repeated until it arrives

private:
    const frame* around;
    transport::Message first;  // without its payload
    std::shared_ptr<transport::Exchange> kept;
};

}  // namespace tarnwel::server
