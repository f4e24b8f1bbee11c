#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/stream.h"
#include "base/turns.h"
#include "platform/websocket/frame.h"

namespace tarnwel::ws {

inline constexpr ErrorKind ErrClosed{"ws: closed"};  // by either side

inline constexpr size_t MaxMessageSize = size_t{4} << 20;

struct Message {
    ws::Opcode Opcode = Opcode::Text;  // or Binary
    std::string Payload;
};

// The client's end of an open WebSocket (RFC 6455); client.h makes one.
//
// One thread reads, any may write and close. A failure ends the connection's use, but for a wait in
// Read that its context ended: the next Read goes on where that one stopped.
class Conn {
public:
    // `received` is what came behind the handshake's reply. `clock` must outlive the connection.
    Conn(std::unique_ptr<Stream> stream, Bytes received, Clock& clock);

    // The next whole message. Answers the server's pings and its close on the way.
    Result<Message> Read(const Context& context);
    // When the server last sent anything, be it only a pong; at first, when the connection began.
    // For the thread that reads.
    MonoTime LastHeard() const { return lastHeard; }

    Result<void> WriteText(const Context& context, std::string_view text);
    Result<void> WriteBinary(const Context& context, ByteView octets);
    Result<void> Ping(const Context& context);

    // Says goodbye, for a second at most, and wakes whoever reads or writes with ErrClosed. The
    // destructor hangs up without a word.
    void Close();

private:
    Result<Frame> nextFrame(const Context& context);
    Result<void> collect(Frame frame);
    Result<void> write(const Context& context, Opcode opcode, ByteView payload);
    void closeWith(ByteView payload);

    const std::unique_ptr<Stream> stream;
    Clock& clock;

    // Of the thread that reads.
    Bytes received;
    size_t consumed = 0;  // of `received`
    std::optional<Message> unfinished;
    MonoTime lastHeard = clock.Now().Mono;

    Turns writing;
    bool closed = false;  // no frame may follow; whoever has the turn has this too
};

}  // namespace tarnwel::ws
