#pragma once

#include <memory>
#include <string>

#include "matter/im/message.h"
#include "matter/server/frame.h"

namespace tarnwel::server {

inline constexpr uint16_t interactionModel = 1;  // the protocol's number

bool isOpcode(const transport::Message& message, im::Opcode opcode);

// The server's side of one exchange. It ends with the first message that the server sends, unless
// Keep was called. Copies share the exchange; destroying the last copy closes it.
class conversation {
public:
    conversation(const frame& around, const transport::Message& first);
    // Opens an exchange on which the server speaks first, and keeps it.
    static Result<conversation> Open(const frame& around,
                                     const std::shared_ptr<transport::Session>& with);

    const std::shared_ptr<transport::Session>& Session() const { return first.Session; }
    void Log(const std::string& line) const;

    // Keeps the exchange for more messages. Call it before the transport's handler returns.
    Result<void> Keep();

    Result<void> Send(im::Opcode opcode, const Result<Bytes>& payload) const;
    Result<void> SendStatus(im::Status status) const;
    // Ends the exchange with a status. It doesn't matter whether the peer receives it.
    void Refuse(im::Status status) const;

    // These two need a kept exchange. They wait for ResponseTimeout plus `longer`.
    Result<transport::Message> Receive(const Context& context, Duration longer = {}) const;
    Result<void> AwaitStatus(const Context& context) const;  // fails unless it is Success

    void Close() const;  // the last message is still repeated until it arrives

private:
    const frame* around;
    transport::Message first;  // without its payload
    std::shared_ptr<transport::Exchange> kept;
};

}  // namespace tarnwel::server
