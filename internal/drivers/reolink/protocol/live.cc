#include "internal/drivers/reolink/protocol/live.h"

#include <algorithm>

#include "base/text.h"
#include "internal/drivers/reolink/protocol/binary_data.h"
#include "internal/drivers/reolink/protocol/document.h"

namespace tarnwel::reolink::protocol {
namespace {

using namespace std::chrono_literals;

constexpr auto maxSilence = 10s;
constexpr auto stopTimeout = 1s;
constexpr int maxOtherMessages = 64;  // allowed before the reply to the start
constexpr uint64_t maxTracedMessages = 40;
constexpr size_t maxTracedOctets = 16;
constexpr std::string_view noVideo = "reolink: no video from the camera";

std::string previewXML(std::string_view stream) {
    return body(record("Preview", field("channelId", 0) +
                                      field("handle", stream == MainStream ? 0 : 256) +
                                      field("streamType", stream)));
}

void trace(const Conn& conn, std::string_view label, const Message& message, ByteView data = {}) {
    if (!conn.Trace) return;
    Bytes kind;
    AppendLittle(kind, static_cast<uint16_t>(message.Class));
    std::string first;
    for (const auto octet : data.first(std::min(data.size(), maxTracedOctets))) {
        first += Format("{}{:02x}", first.empty() ? "" : " ", octet);
    }
    conn.Trace(
        Format("{}: cmd {} id {:08x} status {} class {} body {} payload {} raw {} data {} {}",
               label, message.Command, message.ID, message.Status, Hex(kind), message.Body().size(),
               message.Payload.size(), message.Raw.size(), data.size(), first));
}

Result<Message> start(const Context& context, Conn& conn, std::string_view stream) {
    TRY(const auto id,
        conn.Send(context, Channel::Video, command::StartLive, "", previewXML(stream)));
    for (int i = 0; i < maxOtherMessages; i++) {
        auto message = conn.Receive(context, conn.Timeout);
        if (!message) return Wrap(noVideo, message.error());
        trace(conn, "reply", *message);
        if (message->Command != command::StartLive || message->ID != id) continue;
        const auto code = message->Status;
        if (code == status::Ok) return message;
        return Refusal(code, Errorf("reolink: the camera turned the video down ({})", code));
    }
    return Error(std::string(noVideo));
}

Result<Message> nextVideo(const Context& context, Conn& conn) {
    for (;;) {
        TRY(auto message, conn.Receive(context, maxSilence));
        if (message.Command != command::StartLive) {
            trace(conn, "other", message);
        } else if (message.Status == status::None || message.Status == status::Ok) {
            return message;
        } else {
            return Errorf("reolink: the camera ended the video ({})", message.Status);
        }
    }
}

}  // namespace

Result<std::unique_ptr<LiveView>> Live(const Context& context, std::unique_ptr<Conn> conn,
                                       std::string_view stream, OnMedia onMedia) {
    if (stream != MainStream && stream != SubStream) {
        return Error("reolink: no stream " + Quote(stream));
    }
    TRY(auto first, start(context, *conn, stream));
    return std::unique_ptr<LiveView>(new LiveView(context.Detached(), std::move(conn), stream,
                                                  std::move(onMedia), std::move(first)));
}

LiveView::LiveView(const Context& root, std::unique_ptr<Conn> conn, std::string_view stream,
                   OnMedia onMedia, Message first)
    : conn(std::move(conn)),
      stream(stream),
      onMedia(std::move(onMedia)),
      done(root),
      reader("reolink live", [this, first = std::move(first)] { run(first); }) {}

LiveView::~LiveView() { Close(); }

void LiveView::Close() { stop(std::nullopt); }

std::optional<Error> LiveView::Err() const {
    const MutexLock lock(mutex);
    return failure;
}

bool LiveView::isClosed() const {
    const MutexLock lock(mutex);
    return closed;
}

void LiveView::run(Message first) {
    binaryData binary(conn->Cipher(), IsMedia);
    MediaReader packets;
    uint64_t count = 0;
    const OnMedia deliver = [this](const Media& media) {
        if (!isClosed()) onMedia(media);
    };

    Result<Message> message = std::move(first);
    while (message) {
        const auto data = binary.data(*message);
        if (++count <= maxTracedMessages) {
            trace(*conn, Format("data aes={} skipped={}", binary.enciphered(), packets.Skipped()),
                  *message, data);
        }
        const auto added = packets.Add(data, deliver);
        message = added ? nextVideo(done, *conn) : added.error();
    }
    if (conn->Trace) {
        conn->Trace(Format("live view: {} messages, {} bytes skipped, {} held", count,
                           packets.Skipped(), packets.Held()));
    }
    stop(message.error());
}

void LiveView::stop(std::optional<Error> why) {
    {
        const MutexLock lock(mutex);
        if (closed) return;
        closed = true;
        failure = std::move(why);
    }
    // If this fails, the camera still notices that the connection is closed.
    (void)conn->Send(Scope(done, stopTimeout), Channel::Video, command::StopLive, "",
                     previewXML(stream));
    conn->Close();
    done.Cancel();
}

}  // namespace tarnwel::reolink::protocol
