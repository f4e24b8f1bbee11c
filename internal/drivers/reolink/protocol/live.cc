/*
 * Starts live views on a camera's connection, cuts their octets into frames and sound, and fetches
 * single pictures. Live waits for the camera's consent on the caller's thread; then the view's own
 * thread loops from nextVideo through binaryData and MediaReader to the callback, beginning with
 * the reply to the start. A failure there and a call of Close both lead to stop, and whichever
 * comes first decides what Err tells. Glimpse goes the same way on the caller's thread, up to the
 * first key frame. Snapshot has its own loop around nextPart.
 */
#include "internal/drivers/reolink/protocol/live.h"

#include <algorithm>

#include "base/join.h"
#include "base/text.h"
#include "internal/drivers/reolink/protocol/document.h"

namespace tarnwel::reolink::protocol {
namespace {

using namespace std::chrono_literals;

// The wait for each message of a live view. Any message starts it anew, also one that isn't video.
constexpr auto maxSilence = 10s;
// Keeps a dead connection from holding up Close.
constexpr auto stopTimeout = 1s;
constexpr int maxOtherMessages = 64;  // allowed before the reply to the start
constexpr uint64_t maxTracedMessages = 40;
constexpr size_t maxTracedOctets = 16;
constexpr std::string_view noVideo = "reolink: no video from the camera";

// The start and the stop send the same document, so that the stop names the handle and stream of
// the start.
std::string previewXML(std::string_view stream) {
    return body(record("Preview", field("channelId", 0) +
                                      field("handle", stream == MainStream ? 0 : 256) +
                                      field("streamType", stream)));
}

void trace(const Conn& conn, std::string_view label, const Message& message, ByteView data = {}) {
    if (!conn.Trace) return;
    Bytes kind;
    AppendLittle(kind, static_cast<uint16_t>(message.Class));
    const auto digits = [](uint8_t octet) { return Format("{:02x}", octet); };
    const auto first = JoinTexts(data.first(std::min(data.size(), maxTracedOctets)), " ", digits);
    conn.Trace(
        Format("{}: cmd {} id {:08x} status {} class {} body {} payload {} raw {} data {} {}",
               label, message.Command, message.ID, message.Status, Hex(kind), message.Body().size(),
               message.Payload.size(), message.Raw.size(), data.size(), first));
}

Result<Message> start(const Context& context, Conn& conn, std::string_view stream) {
    TRY(const auto id,
        conn.Send(context, Channel::Video, command::StartLive, "", previewXML(stream)));
    // Each wait has its own timeout, so without this bound a camera that keeps sending other
    // messages would never let the loop end.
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

// The packets of a live view. Each begins with a marker of four characters. Numbers are
// little-endian. The `size` octets of data are padded to a multiple of 8:
//
//     "1001", "1002"   | 32 | width | height | · fps | 14 octets
//     "x0dc", "x1dc"   | codec | size | extra | microseconds | ···· | `extra` octets | frame
//     "05wb"           | size:16 ·· | AAC
//     "01wb"           | size:16 ·· | 00 01 ·· ADPCM

constexpr size_t markerSize = 4;
constexpr size_t infoSize = 32;
constexpr size_t videoHeaderSize = 24;
constexpr size_t soundHeaderSize = 8;
constexpr size_t adpcmPrefixSize = 4;
constexpr uint16_t adpcmTag = 0x0100;
constexpr size_t maxFrameSize = 8 << 20;
constexpr size_t maxExtraSize = 1024;
constexpr size_t maxHeld = maxFrameSize + 64;

// The packet at the start of some octets.
struct packet {
    // Incomplete may become whole with more octets. Damaged has a known marker but impossible
    // fields, Unknown has no known marker; cut skips an octet for both, but IsMedia accepts a
    // damaged packet.
    enum class state : uint8_t { Whole, Incomplete, Damaged, Unknown };

    state found = state::Whole;
    // With header and padding; 0 unless the packet is whole.
    size_t size = 0;
    // Its data is a view of the parsed octets and lasts no longer than they do.
    Media media;
};

constexpr packet incomplete{.found = packet::state::Incomplete};
constexpr packet damaged{.found = packet::state::Damaged};

uint32_t word(ByteView octets, size_t at) { return ReadLittle<uint32_t>(octets.subspan(at)); }
uint16_t halfWord(ByteView octets, size_t at) { return ReadLittle<uint16_t>(octets.subspan(at)); }

// The packet is whole only once its padding has come too. With a header of 24 and 13 octets of
// data, it takes 24 + 16 = 40 octets, and Data has 13.
packet withData(Media media, ByteView octets, size_t header, size_t size) {
    const size_t whole = header + (size + 7) / 8 * 8;
    if (octets.size() < whole) return incomplete;
    media.Data = octets.subspan(header, size);
    return {.size = whole, .media = media};
}

packet parseInfo(ByteView octets) {
    if (octets.size() < infoSize) return incomplete;
    if (word(octets, 4) != infoSize) return damaged;
    return {.size = infoSize,
            .media = {.Width = word(octets, 8), .Height = word(octets, 12), .FPS = octets[17]}};
}

packet parseVideo(ByteView octets, MediaKind kind) {
    if (octets.size() < videoHeaderSize) return incomplete;
    const auto codec = AsText(octets.subspan(4, 4));
    const size_t size = word(octets, 8);
    const size_t extra = word(octets, 12);
    // Checked before the data is awaited: a false size would otherwise make the reader hold octets
    // for a frame that never ends.
    if ((codec != H264 && codec != H265) || size > maxFrameSize || extra > maxExtraSize) {
        return damaged;
    }
    // Codec gets the constant, so it doesn't point into the octets. The extra octets count as
    // header and are thus left out of Data.
    return withData(
        {.Kind = kind, .Codec = codec == H264 ? H264 : H265, .Micros = word(octets, 16)}, octets,
        videoHeaderSize + extra, size);
}

packet parseAac(ByteView octets) {
    if (octets.size() < soundHeaderSize) return incomplete;
    return withData({.Kind = MediaKind::Aac}, octets, soundHeaderSize, halfWord(octets, 4));
}

packet parseAdpcm(ByteView octets) {
    if (octets.size() < soundHeaderSize + adpcmPrefixSize) return incomplete;
    const size_t size = halfWord(octets, 4);
    // The size includes the prefix of four octets: 516 gives 512 octets of sound in a packet of 8
    // + 520.
    if (size < adpcmPrefixSize || halfWord(octets, 8) != adpcmTag) return damaged;
    auto sound = withData({.Kind = MediaKind::Adpcm}, octets, soundHeaderSize, size);
    // An incomplete packet has no data to cut the prefix from.
    if (sound.size != 0) sound.media.Data = sound.media.Data.subspan(adpcmPrefixSize);
    return sound;
}

packet parseMedia(ByteView octets) {
    if (octets.size() < markerSize) return incomplete;
    const auto marker = AsText(octets.first(markerSize));
    if (marker == "1001" || marker == "1002") return parseInfo(octets);
    if (marker == "05wb") return parseAac(octets);
    if (marker == "01wb") return parseAdpcm(octets);
    // The first character may be any digit: "30dc" is a key frame and "31dc" another frame.
    if (marker[0] >= '0' && marker[0] <= '9') {
        if (marker.ends_with("0dc")) return parseVideo(octets, MediaKind::KeyFrame);
        if (marker.ends_with("1dc")) return parseVideo(octets, MediaKind::Frame);
    }
    return {.found = packet::state::Unknown};
}

// Single pictures.

constexpr int32_t maxPictureSize = 8 << 20;
constexpr ErrorKind errIncomplete{"reolink: the picture didn't all come"};

bool isJPEG(ByteView octets) { return AsText(octets).starts_with("\xFF\xD8"); }

// Keep-alives and other messages don't prolong the wait.
Result<Message> nextPart(const Context& context, Conn& conn) {
    const Scope limited(context, conn.Timeout);
    for (;;) {
        auto message = conn.Receive(limited, conn.Timeout);
        if (!message && Is(message.error(), errIncomplete)) return message;
        if (!message) return Wrap("reolink: no picture from the camera", message.error());
        if (message->Command != command::Snapshot) continue;
        const auto code = message->Status;
        // Messages of the legacy classes have no status.
        if (code == status::None || code == status::Ok || code == status::Complete) return message;
        const auto refusal = Format("reolink: the camera sent no picture ({})", code);
        if (code == status::Unsupported) return Error(refusal, ErrNoPictures);
        return Refusal(code, Error(refusal));
    }
}

bool announces(const Message& message, uint32_t id) {
    return message.ID == id && message.Body().find("<pictureSize>") != std::string::npos;
}

Result<size_t> announcedSize(const Message& message) {
    const auto text = xmlText(message.Body(), "pictureSize");
    const auto size = number(text).value_or(0);
    if (size >= 1 && size <= maxPictureSize) return static_cast<size_t>(size);
    return Errorf("reolink: a picture of {} bytes", QuoteStart(text, 40));
}

}  // namespace

// Also true for fewer than four octets, which parseMedia finds incomplete, and for a damaged
// packet.
bool IsMedia(ByteView octets) { return parseMedia(octets).found != packet::state::Unknown; }

// A packet that arrives in one piece is never copied.
Result<void> MediaReader::Add(ByteView octets, const OnMedia& onMedia) {
    if (held.empty()) {
        Append(held, cut(octets, onMedia));
    } else {
        Append(held, octets);
        const auto rest = cut(held, onMedia);
        // The packets are views of `held`, so it's erased only after the callbacks have returned.
        // If 20 of 100 octets are left over, the first 80 go.
        held.erase(held.begin(), held.end() - std::ssize(rest));
    }
    if (held.size() <= maxHeld) return {};
    held = Bytes();
    return Error("reolink: media stream lost its framing");
}

// Returns the rest after the last complete packet.
ByteView MediaReader::cut(ByteView octets, const OnMedia& onMedia) {
    // Ends only at an incomplete packet, and an empty rest counts as one. After a wrong octet it
    // tries the next one, so it finds the following marker wherever that begins.
    for (;;) {
        const auto next = parseMedia(octets);
        if (next.found == packet::state::Incomplete) return octets;
        if (next.found == packet::state::Whole) {
            onMedia(next.media);
            octets = octets.subspan(next.size);
        } else {
            skipped++;
            octets = octets.subspan(1);
        }
    }
}

Result<std::unique_ptr<LiveView>> Live(const Context& context, ConnPtr conn,
                                       std::string_view stream, OnMedia onMedia) {
    if (stream != MainStream && stream != SubStream) {
        return Error("reolink: no stream " + Quote(stream));
    }
    TRY(auto first, start(context, *conn, stream));
    return std::unique_ptr<LiveView>(new LiveView(context.Detached(), std::move(conn), stream,
                                                  std::move(onMedia), std::move(first)));
}

// The thread in `reader` uses the other members, so they must be initialised before it. C++ goes
// by the order of their declarations in the class, not by this list.
LiveView::LiveView(const Context& root, ConnPtr conn, std::string_view stream, OnMedia onMedia,
                   Message first)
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

void LiveView::run(Message first) {
    binaryData binary(conn->Cipher(), IsMedia);
    MediaReader packets;
    uint64_t count = 0;
    // Asks before each packet, so that the rest of a message is dropped once the view is closed.
    const OnMedia deliver = [this](const Media& media) {
        if (!closed) onMedia(media);
    };

    Result<Message> message = std::move(first);
    while (message) {
        const auto data = binary.data(*message);
        if (++count <= maxTracedMessages) {
            trace(*conn, Format("data aes={} skipped={}", binary.enciphered(), packets.Skipped()),
                  *message, data);
        }
        const auto added = packets.Add(data, deliver);
        // A framing error takes the place of the next message, which ends the loop and reaches
        // stop.
        message = added ? nextVideo(done, *conn) : added.error();
    }
    if (conn->Trace) {
        conn->Trace(Format("live view: {} messages, {} bytes skipped, {} held", count,
                           packets.Skipped(), packets.Held()));
    }
    // Does nothing after Close, so the error that closing the connection causes here isn't
    // reported.
    stop(message.error());
}

void LiveView::stop(std::optional<Error> why) {
    {
        const MutexLock lock(mutex);
        // Both the view's thread and a caller can come here; the first one does the work. The lock
        // sets `closed` and `failure` together and is released before the send, so Err needn't
        // wait for the network.
        if (closed.exchange(true)) return;
        failure = std::move(why);
    }
    // If this fails, the camera still notices that the connection is closed.
    (void)conn->Send(Scope(done, stopTimeout), Channel::Video, command::StopLive, "",
                     previewXML(stream));
    conn->Close();
    // Comes last because the send above runs in a scope of `done`.
    done.Cancel();
}

// The reply contains the size; the picture follows in one or more messages.
Result<Bytes> Snapshot(const Context& context, Conn& conn, Picture picture) {
    const auto request = field("channelId", 0) + field("logicChannel", 0) + field("time", 0) +
                         field("fullFrame", 0) +
                         field("streamType", picture == Picture::Main ? "main" : "sub");
    TRY(const auto id, conn.Send(context, Channel::Video, command::Snapshot, ChannelExtension,
                                 body(record("Snap", request))));

    // Limits all parts together, while nextPart limits the wait for each.
    const Scope limited(context, 3 * conn.Timeout, errIncomplete);
    binaryData binary(conn.Cipher(), isJPEG);
    size_t size = 0;
    Bytes jpeg;
    for (;;) {
        TRY(const auto message, nextPart(limited, conn));
        if (size == 0) {
            if (!announces(message, id)) continue;
            TRY(size, announcedSize(message));
            if (message.Payload.empty()) continue;
        }
        const auto data = binary.data(message);
        // Checked on the first octets alone, as later parts begin in the middle of the picture.
        if (jpeg.empty() && !data.empty() && !isJPEG(data)) {
            return Error("reolink: the camera's picture isn't a JPEG");
        }
        // Leaves out what goes beyond the announced size: with 900 of 1000 octets in hand, a part
        // of 128 adds 100.
        Append(jpeg, data.first(std::min(data.size(), size - jpeg.size())));
        if (jpeg.size() == size || message.Status == status::Complete) break;
    }
    if (jpeg.empty()) return errIncomplete;
    return jpeg;
}

Result<void> Glimpse(const Context& context, Conn& conn, const OnMedia& onKeyFrame) {
    TRY(auto message, start(context, conn, MainStream));
    binaryData binary(conn.Cipher(), IsMedia);
    MediaReader packets;
    bool seen = false;
    const OnMedia take = [&](const Media& media) {
        // One Add can deliver several key frames; only the first is passed on.
        if (media.Kind == MediaKind::KeyFrame && !std::exchange(seen, true)) onKeyFrame(media);
    };
    for (;;) {
        TRY(packets.Add(binary.data(message), take));
        if (seen) break;
        TRY(message, nextVideo(context, conn));
    }
    // The connection stays open, so the camera has to be told to stop. If this fails, the key
    // frame has been delivered all the same.
    TRY(conn.Send(context, Channel::Video, command::StopLive, "", previewXML(MainStream)));
    return {};
}

}  // namespace tarnwel::reolink::protocol
