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
// One thread reads; any thread may write and close. After a failure the connection can't be used,
// except when the context of a Read ended: the next Read then continues where that one stopped.
class Conn {
public:
    // `received` are the octets that came after the handshake's reply. `clock` must outlive the
    // connection.
    Conn(std::unique_ptr<Stream> stream, Bytes received, Clock& clock);

    // The next whole message. Meanwhile it answers the server's pings and its close.
    Result<Message> Read(const Context& context);
    // When the server last sent anything, even a pong; at first, when the connection began. Only
    // for the thread that reads.
    MonoTime LastHeard() const { return lastHeard; }

    Result<void> WriteText(const Context& context, std::string_view text);
    Result<void> WriteBinary(const Context& context, ByteView octets);
    Result<void> Ping(const Context& context);

    // Sends a close frame, for a second at most, and ends reads and writes in progress with
    // ErrClosed. The destructor hangs up without a close frame.
    void Close();

private:
    Result<Frame> nextFrame(const Context& context);
    Result<void> collect(Frame frame);
    Result<void> write(const Context& context, Opcode opcode, ByteView payload);
    void closeWith(ByteView payload);

    const std::unique_ptr<Stream> stream;
    Clock& clock;

    // Only for the thread that reads.
    Bytes received;
    size_t consumed = 0;  // of `received`
    std::optional<Message> unfinished;
    MonoTime lastHeard = clock.Now().Mono;

    Turns writing;
    bool closed = false;  // no more frames may be sent; guarded by `writing`
};

// Reads from a connection that may be quiet for hours, and pings to check that the server is still
// there. Only for the thread that reads.
class Heartbeat {
public:
    struct Rule {
        Duration PingPeriod;
        Duration MaxSilence;  // without even a pong
        Error Silent;         // the error after that
    };

    // `conn` must outlive it. The first ping is due one period from now.
    Heartbeat(const Clock& clock, Conn& conn, Rule rule);

    // Like Conn::Read. It pings only while it waits.
    Result<Message> Read(const Context& context);

private:
    Conn& conn;
    const Rule rule;
    MonoTime nextPing;
};

}  // namespace tarnwel::ws
