/*
 * Prepares a camera's video for a WebRTC connection. addRID edits a session description so that it
 * offers the video as one layer with limits on size, frame rate and bit rate. lengthPrefixed
 * changes the framing of an H.265 picture, and protectedTrack encrypts each frame as a whole, cuts
 * the result into pieces and numbers them. Its mutex keeps the pieces of one frame together when
 * several threads write.
 */
#include "internal/hapcam/remote_media.h"

#include <algorithm>

#include "base/cursor.h"
#include "base/text.h"
#include "internal/hapcam/core.h"
#include "media/rtp/nal.h"
#include "media/webrtc/peer.h"

namespace tarnwel::hapcam {
namespace {

// With the octet of flags in front, a payload has at most 1200 octets.
constexpr size_t maxPiece = 1199;
constexpr uint8_t firstPieceBit = 0x80;
constexpr uint8_t lastPieceBit = 0x40;

constexpr std::string_view extensionPrefix = "a=extmap:";
constexpr std::string_view streamIDExtension = "urn:ietf:params:rtp-hdrext:sdes:rtp-stream-id";
constexpr int maxExtensionID = 14;

using lines = std::vector<std::string>;

auto beginningWith(std::string_view prefix) {
    return [prefix](const std::string& line) { return line.starts_with(prefix); };
}

lines linesOf(std::string_view description) {
    lines all;
    for (auto line : Split(description, '\n')) {
        if (line.ends_with('\r')) line.remove_suffix(1);
        all.emplace_back(line);
    }
    // The final line end leaves an empty string, which addRID would write out as a blank line.
    if (!all.empty() && all.back().empty()) all.pop_back();
    return all;
}

// The line that declares the header extension for layers, with a free number. Nothing if there is
// one already.
std::optional<std::string> streamIDLine(const lines& all) {
    std::vector<std::string_view> taken;
    for (const std::string_view line : all) {
        if (!line.starts_with(extensionPrefix)) continue;
        if (line.find(streamIDExtension) != std::string_view::npos) return std::nullopt;
        const auto rest = line.substr(extensionPrefix.size());
        taken.push_back(rest.substr(0, rest.find_first_of("/ ")));
    }
    // With 1, 2 and 4 taken, the number is 3.
    int id = 1;
    while (id < maxExtensionID && std::ranges::count(taken, Format("{}", id)) > 0) id++;
    return Format("{}{} {}", extensionPrefix, id, streamIDExtension);
}

}  // namespace

std::string addRID(std::string_view description, const Secure& settings) {
    auto all = linesOf(description);
    const auto video = std::ranges::find_if(all, beginningWith("m=video"));
    if (video == all.end()) return std::string(description);
    const auto next = std::find_if(video + 1, all.end(), beginningWith("m="));
    const auto connection = std::find_if(video + 1, next, beginningWith("c="));

    const auto kbps = peakKbps(settings);
    std::string layer;
    if (const auto line = streamIDLine(all)) layer = "\r\n" + *line;
    // New lines are appended to existing strings, since inserting into the vector would invalidate
    // the iterators. The bandwidth is added first, so that it stays ahead of the layer if both go
    // to the same string.
    layer += Format("\r\na=rid:1 send max-width={};max-height={};max-fps={};max-br={}",
                    settings.Width, settings.Height, settings.FPS, kbps * 1000);
    *(connection != next ? connection : video) +=
        Format("\r\nb=AS:{}\r\nb=TIAS:{}", kbps, kbps * 1000);
    *(next - 1) += layer + "\r\na=simulcast:send 1";

    std::string text;
    for (const auto& line : all) text += line + "\r\n";
    return text;
}

Bytes lengthPrefixed(ByteView accessUnit) {
    const auto units = rtp::SplitAnnexB(accessUnit);
    Bytes frame;
    frame.reserve(accessUnit.size() + units.size() * sizeof(uint32_t));
    for (const auto unit : units) {
        // Leaves out delimiters and units shorter than the two-octet header.
        if (unit.size() < 2 || rtp::h265::TypeOf(unit[0]) == rtp::h265::Delimiter) continue;
        AppendBig(frame, static_cast<uint32_t>(unit.size()));
        Append(frame, unit);
    }
    return frame;
}

protectedTrack::protectedTrack(sframe::Key key, Send send)
    : send(std::move(send)),
      sender(sframe::NewSender(std::move(key))),
      sequence(static_cast<uint16_t>(randSSRC())) {}

Result<void> protectedTrack::write(ByteView frame, uint32_t timestamp, bool marker) {
    const MutexLock lock(mutex);
    // The first frame gets a random timestamp, and later ones keep their distance from it, modulo
    // 2^32.
    if (written++ == 0) timestampOffset = randSSRC() - timestamp;
    const auto sealed = sender.Protect(frame);
    for (Cursor rest(sealed); !rest.AtEnd();) {
        // 2500 sealed octets go out as 1199, 1199 and 102, flagged 0x80, 0 and 0x40. A single
        // piece has both bits, 0xc0.
        payload.assign(1, rest.Left() == sealed.size() ? firstPieceBit : 0);
        Append(payload, rest.Take(std::min(rest.Left(), maxPiece)));
        if (rest.AtEnd()) payload[0] |= lastPieceBit;
        const auto sent = send({.Marker = marker && rest.AtEnd(),
                                .Sequence = sequence++,
                                .Timestamp = timestamp + timestampOffset,
                                .Payload = payload});
        // A missing connection is no error here, and the numbers run on. Any other failure leaves
        // the rest of the frame unsent.
        if (!sent && !Is(sent.error(), webrtc::ErrNotConnected)) return sent.error();
    }
    return {};
}

int64_t protectedTrack::frames() const {
    const MutexLock lock(mutex);
    return written;
}

}  // namespace tarnwel::hapcam
