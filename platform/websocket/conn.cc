/*
 * Turns a stream of octets into WebSocket messages and back. Reading goes through nextFrame, which
 * cuts frames out of a buffer, and collect, which joins fragments; what they have gathered stays
 * in members, so a read that timed out can be resumed. Outgoing frames leave through write, where
 * taking turns keeps them whole and guards the closed flag. Heartbeat wraps the reading with timed
 * pings.
 */
#include "platform/websocket/conn.h"

#include <algorithm>
#include <array>
#include <utility>

#include "base/text.h"
#include "platform/crypto/random.h"

namespace tarnwel::ws {
namespace {

constexpr size_t readSize = 4096;
constexpr auto closeTimeout = std::chrono::seconds(1);
// The status code in network order: 1000 is 0x03e8, so the octets are 03 e8.
constexpr std::array<uint8_t, 2> normalClosure = {1000 >> 8, 1000 & 0xff};

Error ofStream(const Error& error) { return Is(error, tarnwel::ErrClosed) ? ErrClosed : error; }

}  // namespace

Conn::Conn(std::unique_ptr<Stream> stream, Bytes received, Clock& clock)
    : stream(std::move(stream)), clock(clock), received(std::move(received)) {}

Result<Message> Conn::Read(const Context& context) {
    for (;;) {
        TRY(auto frame, nextFrame(context));
        if (frame.Opcode == Opcode::Pong) continue;
        if (frame.Opcode == Opcode::Ping) {
            TRY(write(context, Opcode::Pong, AsBytes(frame.Payload)));
            continue;
        }
        if (frame.Opcode == Opcode::Close) {
            // Echoes just the status code: 03e9 6279 is answered with 03e9, and an empty payload
            // with an empty one.
            closeWith(
                AsBytes(frame.Payload.substr(0, normalClosure.size())));  // without its reason
            return ErrClosed;
        }
        const bool isLast = frame.Final;
        TRY(collect(std::move(frame)));
        // Leaves unfinished empty, so that the next message may start with a text or binary frame.
        if (isLast) return *std::exchange(unfinished, std::nullopt);
    }
}

Result<void> Conn::collect(Frame frame) {
    if (unfinished) {
        if (frame.Opcode != Opcode::Continuation) return Error("ws: bad fragment");
        unfinished->Payload += frame.Payload;
    } else if (frame.Opcode == Opcode::Text || frame.Opcode == Opcode::Binary) {
        unfinished = {frame.Opcode, std::move(frame.Payload)};
    } else {
        return Errorf("ws: unexpected opcode {}", static_cast<int>(frame.Opcode));
    }
    return {};
}

Result<Frame> Conn::nextFrame(const Context& context) {
    // Can't wrap, because collect adds only payloads that fitted the room left before. After a
    // first fragment of 1 octet, 4194303 remain.
    const size_t room = MaxMessageSize - (unfinished ? unfinished->Payload.size() : 0);
    for (;;) {
        TRY(auto frame, ReadFrame(ByteView(received).subspan(consumed), room));
        if (frame) {
            // The buffer is cut only before the next read, since one read may bring several
            // frames.
            consumed += frame->Size;
            return *std::move(frame);
        }
        // Uses a new buffer, so that the memory for one large message isn't kept for years.
        if (consumed > 0) received = Copy(ByteView(received).subspan(std::exchange(consumed, 0)));
        std::array<uint8_t, readSize> piece;
        const auto count = stream->Read(context, piece);
        if (!count) return ofStream(count.error());
        lastHeard = clock.Now().Mono;
        Append(received, ByteView(piece).first(*count));
    }
}

Result<void> Conn::WriteText(const Context& context, std::string_view text) {
    return write(context, Opcode::Text, AsBytes(text));
}

Result<void> Conn::WriteBinary(const Context& context, ByteView octets) {
    return write(context, Opcode::Binary, octets);
}

Result<void> Conn::Ping(const Context& context) { return write(context, Opcode::Ping, {}); }

Result<void> Conn::write(const Context& context, Opcode opcode, ByteView payload) {
    MaskingKey key;
    crypto::SystemRandom().Fill(key);
    Bytes frame;
    AppendFrame(frame, opcode, payload, key);

    TRY(const auto mine, writing.Take(context));
    // Another thread may have sent the close frame while this one waited for its turn.
    if (closed) return ErrClosed;
    const auto written = stream->Write(context, frame);
    closed = !written || opcode == Opcode::Close;
    if (written) return {};
    stream->Close();  // half a frame may have been sent
    return ofStream(written.error());
}

void Conn::Close() { closeWith(normalClosure); }

void Conn::closeWith(ByteView payload) {
    // If the server no longer reads, this may fail.
    (void)write(Scope(Context::Root(clock), closeTimeout), Opcode::Close, payload);
    // Also ends a write stuck in another thread, which holds the turn and so keeps the close frame
    // from going out.
    stream->Close();
}

// Uses this->rule because the parameter has been moved from; rule is declared before nextPing and
// so is set first.
Heartbeat::Heartbeat(const Clock& clock, Conn& conn, Rule rule)
    : conn(conn), rule(std::move(rule)), nextPing(clock.Now().Mono + this->rule.PingPeriod) {}

Result<Message> Heartbeat::Read(const Context& context) {
    while (!context.Ended()) {
        const auto now = context.Time().Now().Mono;
        const auto givenUp = conn.LastHeard() + rule.MaxSilence;
        if (now >= givenUp) return rule.Silent;
        const bool pingIsDue = now >= nextPing;
        // Counts from now, so that periods missed between calls cause one ping, not several.
        if (pingIsDue) nextPing = now + rule.PingPeriod;

        const Scope untilDue(context, std::min(nextPing, givenUp) - now);
        if (pingIsDue) TRY(conn.Ping(untilDue));
        auto message = conn.Read(untilDue);
        if (message || !untilDue.Ended()) return message;
    }
    return context.Cause();
}

}  // namespace tarnwel::ws
