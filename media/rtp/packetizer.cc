/*
 * Turns the NAL units of one picture into RTP packets, in their order. Packetize first removes
 * units that aren't sent, then takes a run of parameter sets, a whole unit or a unit in fragments
 * at each step. All three ways end in send, which hands out the shared `next` and advances its
 * sequence number across pictures. Its payload points into the caller's picture or into `buffer`,
 * which the next built payload overwrites, so `emit` must use or copy it before returning.
 */
#include "media/rtp/packetizer.h"

#include <algorithm>

#include "media/rtp/nal.h"

// A payload begins like a NAL unit. Two types that video doesn't use mark the special payloads:
//
//     aggregation   header   size(16) unit   size(16) unit …
//     fragment      header   first(1) last(1) the unit's type(6)   a piece of what follows its header

namespace tarnwel::rtp {
namespace {

// 1200 - 12 = 1188 octets, which leaves no room for a header extension.
constexpr size_t maxPayload = MaxPacketSize - HeaderSize;
constexpr size_t sizeField = 2;

struct format {
    size_t headerSize;
    int typeShift;
    uint8_t typeBits;  // position of the type in the first octet
    uint8_t firstParameterSet, lastParameterSet, delimiter, filler, aggregation, fragment;

    // Reads the first octet, so the unit must not be empty. In H.265, 0x42 gives 0x42 >> 1 = 33,
    // an SPS.
    uint8_t typeOf(ByteView unit) const { return (unit[0] & typeBits) >> typeShift; }

    // Begins a payload with the unit's header, but another type.
    void beginPayload(Bytes& payload, ByteView unit, uint8_t type) const {
        payload.assign(unit.data(), unit.data() + headerSize);
        // The other bits of the unit's header survive: an H.264 unit that begins with 0x65 gives
        // 0x7c for type 28.
        payload[0] = static_cast<uint8_t>((payload[0] & ~typeBits) | type << typeShift);
    }
};

const format& formatOf(Codec codec) {
    static constexpr format ofH264{.headerSize = 1,
                                   .typeShift = 0,
                                   .typeBits = 0x1f,
                                   .firstParameterSet = h264::SPS,
                                   .lastParameterSet = h264::PPS,
                                   .delimiter = h264::Delimiter,
                                   .filler = h264::Filler,
                                   .aggregation = h264::Aggregation,
                                   .fragment = h264::Fragment};
    static constexpr format ofH265{.headerSize = 2,
                                   .typeShift = 1,
                                   .typeBits = 0x7e,
                                   .firstParameterSet = h265::VPS,
                                   .lastParameterSet = h265::PPS,
                                   .delimiter = h265::Delimiter,
                                   .filler = h265::Filler,
                                   .aggregation = h265::Aggregation,
                                   .fragment = h265::Fragment};
    return codec == Codec::H264 ? ofH264 : ofH265;
}

}  // namespace

Packetizer::Packetizer(Codec codec, uint8_t payloadType, uint32_t ssrc, uint16_t firstSequence)
    : codec(codec), next{.PayloadType = payloadType, .Sequence = firstSequence, .SSRC = ssrc} {}

void Packetizer::Packetize(ByteView accessUnit, uint32_t timestamp, const Emit& emit) {
    const auto& form = formatOf(codec);
    auto units = SplitAnnexB(accessUnit);
    // Removal comes before the loop, so that the marker falls on the last unit that is really
    // sent. It also drops units shorter than the header, which beginPayload copies in full.
    std::erase_if(units, [&](ByteView unit) {
        const auto type = form.typeOf(unit);
        return unit.size() < form.headerSize || type == form.delimiter || type == form.filler;
    });
    next.Timestamp = timestamp;
    for (std::span<const ByteView> left = units; !left.empty();) {
        // The count is zero for a unit that isn't a parameter set or is too large to aggregate; at
        // least one keeps the loop moving. A lone parameter set goes out as it is, without the
        // extra header and size field.
        const size_t count = std::max<size_t>(countAggregable(left), 1);
        const bool endsPicture = count == left.size();
        if (count > 1) {
            send(aggregate(left.first(count)), endsPicture, emit);
        } else if (left[0].size() <= maxPayload) {
            send(left[0], endsPicture, emit);
        } else {
            fragment(left[0], endsPicture, emit);
        }
        left = left.subspan(count);
    }
}

size_t Packetizer::countAggregable(std::span<const ByteView> units) const {
    const auto& form = formatOf(codec);
    size_t size = form.headerSize;
    size_t count = 0;
    for (const auto unit : units) {
        const auto type = form.typeOf(unit);
        // The size grows before the check, so the unit that breaks the limit isn't counted. An
        // H.264 SPS of 30 octets and a PPS of 4 need 1 + 2 + 30 + 2 + 4 = 39.
        size += sizeField + unit.size();
        if (type < form.firstParameterSet || type > form.lastParameterSet || size > maxPayload)
            break;
        count++;
    }
    return count;
}

ByteView Packetizer::aggregate(std::span<const ByteView> units) {
    const auto& form = formatOf(codec);
    form.beginPayload(buffer, units[0], form.aggregation);
    for (const auto unit : units) {
        AppendBig(buffer, static_cast<uint16_t>(unit.size()));
        Append(buffer, unit);
    }
    return buffer;
}

void Packetizer::fragment(ByteView unit, bool endsPicture, const Emit& emit) {
    const auto& form = formatOf(codec);
    uint8_t marks = FirstFragmentBit;
    // The unit's header isn't sent as data, since the payload header and the fragment's own header
    // carry its bits. Each piece leaves room for both: an H.264 unit of 3000 octets has 2999 to
    // send, in pieces of 1186, 1186 and 627.
    for (auto left = unit.subspan(form.headerSize); !left.empty(); marks = 0) {
        const auto piece = left.first(std::min(left.size(), maxPayload - form.headerSize - 1));
        left = left.subspan(piece.size());
        // Packetize passes only units above maxPayload, which need at least two pieces, so no
        // fragment has both marks.
        if (left.empty()) marks |= LastFragmentBit;
        form.beginPayload(buffer, unit, form.fragment);
        buffer.push_back(marks | form.typeOf(unit));
        Append(buffer, piece);
        send(buffer, endsPicture && left.empty(), emit);
    }
}

void Packetizer::send(ByteView payload, bool marker, const Emit& emit) {
    next.Payload = payload;
    next.Marker = marker;
    emit(next);
    next.Sequence++;
}

}  // namespace tarnwel::rtp
