/*
 * Cuts a camera's media stream into packets without needing to know where the pieces of the stream
 * begin or end. `parseMedia` picks a parser by the marker, and the result says whether a whole
 * packet is there, more octets are needed, or the octets can't be used. `cut` repeats this over
 * its input, passes on whole packets and steps over the rest, and `Add` keeps the unfinished tail
 * for the next call. IsMedia asks the same parser, so both agree on what a packet's start looks
 * like.
 */
#include "internal/drivers/reolink/protocol/media.h"

// Each packet begins with a marker of four characters. Numbers are little-endian. The `size` octets
// of data are padded to a multiple of 8:
//
//     "1001", "1002"   | 32 | width | height | · fps | 14 octets
//     "x0dc", "x1dc"   | codec | size | extra | microseconds | ···· | `extra` octets | frame
//     "05wb"           | size:16 ·· | AAC
//     "01wb"           | size:16 ·· | 00 01 ·· ADPCM
namespace tarnwel::reolink::protocol {
namespace {

constexpr size_t markerSize = 4;
constexpr size_t infoSize = 32;
constexpr size_t videoHeaderSize = 24;
constexpr size_t soundHeaderSize = 8;
constexpr size_t adpcmPrefixSize = 4;
constexpr uint16_t adpcmTag = 0x0100;
constexpr size_t maxFrameSize = 8 << 20;
constexpr size_t maxExtraSize = 1024;
// The largest frame needs 24 octets of header besides its 8388608 of data.
constexpr size_t maxHeld = maxFrameSize + 64;

// The packet at the start of some octets.
struct packet {
    // Only Whole comes with a size; the others leave it 0. Damaged has a known marker but
    // impossible fields. `cut` treats it like Unknown, while IsMedia accepts it.
    enum class state : uint8_t { Whole, Incomplete, Damaged, Unknown };

    state found = state::Whole;
    size_t size = 0;
    Media media;
};

constexpr packet incomplete{.found = packet::state::Incomplete};
constexpr packet damaged{.found = packet::state::Damaged};

uint32_t word(ByteView octets, size_t at) { return ReadLittle<uint32_t>(octets.subspan(at)); }
uint16_t halfWord(ByteView octets, size_t at) { return ReadLittle<uint16_t>(octets.subspan(at)); }

// The padding counts from the end of all headers: with a header of 27 and 13 octets of data, the
// packet takes 27 + 16 = 43. It is incomplete until its padding is there too, else the padding
// would later be skipped as damage.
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
    // Checked before waiting for the data. Otherwise a damaged length of up to 4 GiB would make
    // the reader hold everything that follows.
    if ((codec != H264 && codec != H265) || size > maxFrameSize || extra > maxExtraSize) {
        return damaged;
    }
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
    // The size includes the four octets before the sound, so 6 means 2 octets of sound, and
    // anything below 4 is impossible.
    if (size < adpcmPrefixSize || halfWord(octets, 8) != adpcmTag) return damaged;
    auto sound = withData({.Kind = MediaKind::Adpcm}, octets, soundHeaderSize, size);
    // A size of 0 means that the packet is incomplete and has no data to take a prefix from.
    if (sound.size != 0) sound.media.Data = sound.media.Data.subspan(adpcmPrefixSize);
    return sound;
}

packet parseMedia(ByteView octets) {
    if (octets.size() < markerSize) return incomplete;
    const auto marker = AsText(octets.first(markerSize));
    if (marker == "1001" || marker == "1002") return parseInfo(octets);
    if (marker == "05wb") return parseAac(octets);
    if (marker == "01wb") return parseAdpcm(octets);
    if (marker[0] >= '0' && marker[0] <= '9') {
        if (marker.ends_with("0dc")) return parseVideo(octets, MediaKind::KeyFrame);
        if (marker.ends_with("1dc")) return parseVideo(octets, MediaKind::Frame);
    }
    return {.found = packet::state::Unknown};
}

}  // namespace

// Fewer than four octets count as a possible start, even none at all.
bool IsMedia(ByteView octets) { return parseMedia(octets).found != packet::state::Unknown; }

// A packet that arrives in one piece is never copied.
Result<void> MediaReader::Add(ByteView octets, const OnMedia& onMedia) {
    if (held.empty()) {
        Append(held, cut(octets, onMedia));
    } else {
        Append(held, octets);
        const auto rest = cut(held, onMedia);
        // `rest` is the tail of `held`, so erasing everything before it keeps just the unfinished
        // packet.
        held.erase(held.begin(), held.end() - std::ssize(rest));
    }
    // Looks only at what is left after cutting, so one large piece full of whole packets is fine.
    // Octets dropped here aren't added to `skipped`.
    if (held.size() <= maxHeld) return {};
    held = Bytes();
    return Error("reolink: media stream lost its framing");
}

// Returns the rest after the last complete packet.
ByteView MediaReader::cut(ByteView octets, const OnMedia& onMedia) {
    for (;;) {
        const auto next = parseMedia(octets);
        if (next.found == packet::state::Incomplete) return octets;
        if (next.found == packet::state::Whole) {
            // The data points into `octets`, which may be `held`, so the callback mustn't add to
            // the same reader.
            onMedia(next.media);
            octets = octets.subspan(next.size);
        } else {
            // Moves on by one octet, not by the size in a damaged header, so that a real packet
            // inside the supposed one is still found.
            skipped++;
            octets = octets.subspan(1);
        }
    }
}

}  // namespace tarnwel::reolink::protocol
