#pragma once

#include <memory>
#include <string>
#include <utility>

#include "base/stream.h"
#include "base/turns.h"
#include "internal/drivers/reolink/protocol/message.h"

namespace tarnwel::reolink::protocol {

// For this package only: cuts a connection's octets into messages. One thread may read while others
// write, and any may close.
class messageStream {
public:
    explicit messageStream(std::unique_ptr<Stream> stream) : stream(std::move(stream)) {}

    // Takes one whole message. If that fails, it closes the connection.
    Result<void> Write(const Context& context, ByteView message);
    // Returns the next message. Its views are valid until the next call. Keep-alives are answered
    // and also returned. After a timeout it goes on where it stopped.
    Result<Message> Read(const Context& context, const Cipher& cipher);
    void Close() { stream->Close(); }
    std::string Host() const { return stream->PeerHost(); }

private:
    Result<void> fill(const Context& context);

    const std::unique_ptr<Stream> stream;
    Turns writing;  // messages of two threads must not mix

    Bytes input;  // from `start` to `end`: received, but not yet returned as a message
    size_t start = 0;
    size_t end = 0;
};

}  // namespace tarnwel::reolink::protocol
