/*
 * Takes H.264 and AAC frames out of an FLV stream and wraps them for decoders. `Reader` refills a
 * fixed buffer from the source and assembles whole tags from it. `Demuxer` holds one tag at a
 * time, stores what configuration packets contain, and returns a frame only once its configuration
 * has come. A frame's octets are views into the held tag, which is why the next call invalidates
 * them. `AnnexB` and `ADTS` copy them into streams with start codes or headers.
 */
#include "media/flv/demuxer.h"

#include <algorithm>

#include "base/cursor.h"
#include "base/text.h"

namespace tarnwel::flv {
namespace {

constexpr size_t minHeaderSize = 9, maxHeaderSize = 1024;
constexpr size_t tagHeaderSize = 11;
constexpr size_t trailerSize = 4;  // after the header and each tag, for reading backwards

constexpr uint8_t audioTag = 8, videoTag = 9;
constexpr uint8_t codecAVC = 7, formatAAC = 10;
constexpr uint8_t keyFrame = 1;
constexpr uint8_t configurationPacket = 0, framePacket = 1;

constexpr ErrorKind errBadConfiguration{"flv: bad AVC configuration"};

// Each set follows its length in 16 bits. The sets are copied because they must outlive the tag
// they came in.
std::vector<Bytes> readParameterSets(Cursor& in, int count) {
    std::vector<Bytes> sets;
    for (; count > 0; count--) sets.push_back(Copy(in.Take(in.Big<uint16_t>())));
    return sets;
}

// Cuts a payload into units, each after a big-endian length of `lengthSize` octets. The units are
// views into `payload`. Empty ones are dropped, so the result can be empty although the payload
// isn't.
Result<std::vector<ByteView>> split(ByteView payload, size_t lengthSize) {
    std::vector<ByteView> units;
    for (Cursor in(payload); !in.AtEnd();) {
        uint32_t length = 0;
        for (const auto octet : in.Take(lengthSize)) length = length << 8 | octet;
        if (in.Failed()) return Error("flv: short NAL unit length");
        if (length > in.Left()) {
            return Errorf("flv: NAL unit of {} bytes in {}", length, in.Left());
        }
        if (length > 0) units.push_back(in.Take(length));
    }
    return units;
}

}  // namespace

// A tag's header, in octets: type 1, size 3, time 3, the time's highest 1, stream 3.
Result<Tag> Reader::Next() {
    // The exchange marks the header as read before trying, so it is read at most once.
    if (!std::exchange(begun, true)) TRY(readHeader());
    // Filling first tells an end between tags, passed on as a bare ErrEnd, from one inside a tag,
    // which `read` turns into ErrCutShort.
    if (const auto more = fill(); !more) {
        return Is(more.error(), ErrEnd) ? more.error() : Wrap("flv: tag", more.error());
    }
    TRY(const auto header, read(tagHeaderSize, "flv: tag"));
    // The first four octets are the type and the 24-bit size; the mask removes the type.
    const size_t size = ReadBig<uint32_t>(header) & 0xffffff;
    // This comes before `read`, which reserves memory for the full size.
    if (size > MaxTagSize) return Errorf("flv: tag of {} bytes", size);
    TRY(auto data, read(size + trailerSize, "flv: tag"));
    data.resize(size);
    // The highest octet comes last, so it is rotated to the front: 00 00 02 01 is read as
    // 0x00000201 and becomes 0x01000002.
    const auto time = ReadBig<uint32_t>(ByteView(header).subspan(4));
    return Tag{static_cast<uint8_t>(header[0] & 0x1f), time >> 8 | time << 24, std::move(data)};
}

Result<void> Reader::readHeader() {
    TRY(const auto header, read(minHeaderSize, "flv: header"));
    if (!AsText(header).starts_with("FLV")) return Error("flv: not an FLV stream");
    const auto size = ReadBig<uint32_t>(ByteView(header).subspan(5));
    if (size < minHeaderSize || size > maxHeaderSize) {
        return Errorf("flv: header size {}", size);
    }
    // The header may be longer than the 9 octets read so far; the rest is skipped together with
    // the trailer.
    TRY(read(size - minHeaderSize + trailerSize, "flv: header"));
    return {};
}

// Reads more if the buffer is empty.
Result<void> Reader::fill() {
    if (taken < filled) return {};
    TRY(filled, source(buffer));
    taken = 0;
    return {};
}

Result<Bytes> Reader::read(size_t count, std::string_view what) {
    Bytes octets;
    octets.reserve(count);
    // A tag can be larger than the buffer, so it is gathered in steps, each limited by what is
    // still wanted and what is buffered.
    while (octets.size() < count) {
        if (const auto more = fill(); !more) {
            return Wrap(what, Is(more.error(), ErrEnd) ? Error(ErrCutShort) : more.error());
        }
        const size_t step = std::min(count - octets.size(), filled - taken);
        Append(octets, ByteView(buffer).subspan(taken, step));
        taken += step;
    }
    return octets;
}

Result<Frame> Demuxer::Next() {
    for (;;) {
        TRY(tag, reader.Next());
        if (tag.Type != videoTag && tag.Type != audioTag) continue;
        TRY(auto frame, tag.Type == videoTag ? video() : audio());
        // An empty optional stands for a tag without a frame, such as a configuration, and the
        // loop goes on to the next tag.
        if (frame) return *std::move(frame);
    }
}

// In bits: frame type 4, codec 4, packet type 8, composition time 24 (signed).
Result<std::optional<Frame>> Demuxer::video() {
    const ByteView data = tag.Data;
    std::optional<Frame> frame;
    if (data.size() < 5 || (data[0] & 15) != codecAVC) return frame;
    if (data[1] == configurationPacket) TRY(configureVideo(data.subspan(5)));
    if (data[1] != framePacket || lengthSize == 0) return frame;
    TRY(auto units, split(data.subspan(5), lengthSize));
    if (units.empty()) return frame;
    // The four octets read start with the packet type. Shifting left drops it, and the signed
    // shift back extends the sign: 01 ff ff fe becomes 0xfffffe00 and then -2.
    const auto composition = static_cast<int32_t>(ReadBig<uint32_t>(data.subspan(1)) << 8) >> 8;
    frame = Frame{true, tag.Time, data[0] >> 4 == keyFrame, composition, std::move(units), {}};
    return frame;
}

// In bits: format 4, sound parameters 4 (unused: AAC has its own), packet type 8.
Result<std::optional<Frame>> Demuxer::audio() {
    const ByteView data = tag.Data;
    std::optional<Frame> frame;
    if (data.size() < 2 || data[0] >> 4 != formatAAC) return frame;
    const auto payload = data.subspan(2);
    if (data[1] == configurationPacket) {
        if (payload.size() < 2) return Error("flv: bad AudioSpecificConfig");
        // `ADTS` reads 16 bits of this, hence the minimum of two octets.
        ASC = Copy(payload);
    } else if (data[1] == framePacket && !ASC.empty() && !payload.empty()) {
        frame = Frame{false, tag.Time, false, 0, {}, payload};
    }
    return frame;
}

// ISO/IEC 14496-15, section 5.3.3.1.
Result<void> Demuxer::configureVideo(ByteView record) {
    if (record.size() < 7 || record[0] != 1) return errBadConfiguration;
    // Skips the version, checked above, and three octets not used here. The low two bits of the
    // next one hold the length size less one: fd gives 2.
    Cursor in(record.subspan(4));
    const size_t size = (in.Octet() & 3U) + 1;
    if (size == 3) return Error("flv: AVC length size 3");
    auto sequenceSets = readParameterSets(in, in.Octet() & 0x1f);
    auto pictureSets = readParameterSets(in, in.Octet());
    // Nothing is stored until the whole record has been read, so a bad one leaves the earlier
    // configuration as it was.
    if (in.Failed()) return errBadConfiguration;
    lengthSize = size;
    SPS = std::move(sequenceSets);
    PPS = std::move(pictureSets);
    return {};
}

Result<Bytes> ADTS(ByteView asc, ByteView frame) {
    constexpr size_t headerSize = 7, maxLength = 0x1fff;
    constexpr uint16_t syncWithoutCRC = 0xfff1;
    constexpr uint64_t variableRate = 0x7ff;
    if (asc.size() < 2) return Error("flv: short AudioSpecificConfig");
    const uint64_t config = ReadBig<uint16_t>(asc);
    // From the top, 5 bits of object type, 4 of rate index and 4 of channels: 0x1208 gives 2, 4
    // and 1.
    const auto object = config >> 11, rate = config >> 7 & 15, channels = config >> 3 & 15;
    // The header has 2 bits for the object type less one and 3 for the channels, so larger values
    // would spill into neighbouring fields.
    if (object < 1 || object > 4 || rate > 12 || channels > 7) {
        return Errorf("flv: AAC object {}, rate index {}, channels {}", object, rate, channels);
    }
    const uint64_t length = headerSize + frame.size();
    if (length > maxLength) return Errorf("flv: AAC frame of {} bytes", frame.size());

    // The 40 bits after the sync word. Channels reach bit 32, across the border of the first
    // octet, so the fields are joined in 64 bits before they are written in two parts.
    const auto fields =
        (object - 1) << 38 | rate << 34 | channels << 30 | length << 13 | variableRate << 2;
    Bytes out;
    AppendBig(out, syncWithoutCRC);
    out.push_back(static_cast<uint8_t>(fields >> 32));
    AppendBig(out, static_cast<uint32_t>(fields));
    Append(out, frame);
    return out;
}

// The start code is written as four octets, 00 00 00 01, so a unit 41 becomes 00 00 00 01 41.
Bytes AnnexB(std::span<const ByteView> units) {
    constexpr uint32_t startCode = 1;
    size_t size = 0;
    for (const auto unit : units) size += sizeof startCode + unit.size();
    Bytes stream;
    stream.reserve(size);
    for (const auto unit : units) {
        AppendBig(stream, startCode);
        Append(stream, unit);
    }
    return stream;
}

}  // namespace tarnwel::flv
