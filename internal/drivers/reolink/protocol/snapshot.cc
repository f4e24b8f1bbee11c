/*
 * Fetches one JPEG from the camera: the request names a stream, the reply announces the picture's
 * size, and messages of the same command bring its octets until that many have come or a message
 * is marked complete. nextPart picks these messages out of what the connection delivers, and
 * snapStream joins them. The first octets must be those of a JPEG, or the whole call fails.
 */
#include "internal/drivers/reolink/protocol/snapshot.h"

#include <algorithm>

#include "base/text.h"
#include "internal/drivers/reolink/protocol/binary_data.h"
#include "internal/drivers/reolink/protocol/document.h"

namespace tarnwel::reolink::protocol {
namespace {

constexpr int32_t maxPictureSize = 8 << 20;
constexpr ErrorKind errIncomplete{"reolink: the picture didn't all come"};

bool isJPEG(ByteView octets) { return AsText(octets).starts_with("\xFF\xD8"); }

Result<Message> nextPart(const Context& context, Conn& conn) {
    for (;;) {
        auto message = conn.Receive(context, conn.Timeout);
        // Running out of the time for the whole picture is passed on bare, because that error
        // already says what happened. Others get wrapped.
        if (!message && Is(message.error(), errIncomplete)) return message;
        if (!message) return Wrap("reolink: no picture from the camera", message.error());
        if (message->Command != command::Snapshot) continue;
        const auto code = message->Status;
        // Messages of the legacy classes have no status.
        if (code == status::None || code == status::Ok || code == status::Complete) return message;
        return Refusal(code, Errorf("reolink: the camera sent no picture ({})", code));
    }
}

bool announces(const Message& message, uint32_t id) {
    return message.ID == id && message.Body().find("<pictureSize>") != std::string::npos;
}

Result<size_t> announcedSize(const Message& message) {
    const auto text = xmlText(message.Body(), "pictureSize");
    // An unreadable number becomes 0, which the range below rejects. So a size returned from here
    // is at least 1, and snapStream can use 0 for "not announced yet".
    const auto size = number(text).value_or(0);
    if (size >= 1 && size <= maxPictureSize) return static_cast<size_t>(size);
    return Errorf("reolink: a picture of {} bytes", QuoteStart(text, 40));
}

// The reply contains the size; the picture follows in one or more messages.
Result<Bytes> snapStream(const Context& context, Conn& conn, std::string_view stream) {
    const auto request = field("channelId", 0) + field("logicChannel", 0) + field("time", 0) +
                         field("fullFrame", 0) + field("streamType", stream);
    TRY(const auto id, conn.Send(context, Channel::Video, command::Snapshot, ChannelExtension,
                                 body(record("Snap", request))));

    const Scope limited(context, 3 * conn.Timeout, errIncomplete);
    binaryData binary(conn.Cipher(), isJPEG);
    size_t size = 0;
    Bytes picture;
    for (;;) {
        TRY(const auto message, nextPart(limited, conn));
        if (size == 0) {
            if (!announces(message, id)) continue;
            TRY(size, announcedSize(message));
            // The reply may already bring the first octets; if it has none, the next message is
            // awaited.
            if (message.Payload.empty()) continue;
        }
        const auto data = binary.data(message);
        if (picture.empty() && !data.empty() && !isJPEG(data)) {
            return Error("reolink: the camera's picture isn't a JPEG");
        }
        // The picture never outgrows size, so the subtraction can't wrap. With 1000 octets
        // announced and 900 here, a part of 200 adds only 100.
        Append(picture, data.first(std::min(data.size(), size - picture.size())));
        if (picture.size() == size || message.Status == status::Complete) break;
    }
    if (picture.empty()) return errIncomplete;
    return picture;
}

}  // namespace

Result<Bytes> Snapshot(const Context& context, Conn& conn) {
    return snapStream(context, conn, "main");
}

Result<Bytes> SmallSnapshot(const Context& context, Conn& conn) {
    return snapStream(context, conn, "sub");
}

}  // namespace tarnwel::reolink::protocol
