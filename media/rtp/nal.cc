#include "media/rtp/nal.h"

#include <algorithm>

// A payload begins like a NAL unit. Two types that video doesn't use mark the special payloads:
//
//     aggregation   header   size(16) unit   size(16) unit …
//     fragment      header   first(1) last(1) the unit's type(6)   a piece after its header

namespace tarnwel::rtp {
namespace {

constexpr size_t maxPayload = MaxPacketSize - HeaderSize;
constexpr size_t sizeField = 2;

struct format {
    size_t headerSize;
    int typeShift;
    uint8_t typeBits;  // position of the type in the first octet
    uint8_t firstParameterSet, lastParameterSet, delimiter, filler, aggregation, fragment;

    uint8_t typeOf(ByteView unit) const { return (unit[0] & typeBits) >> typeShift; }

    // Begins a payload with the unit's header, but another type.
    void beginPayload(Bytes& payload, ByteView unit, uint8_t type) const {
        payload.assign(unit.data(), unit.data() + headerSize);
        payload[0] = static_cast<uint8_t>((payload[0] & ~typeBits) | type << typeShift);
    }
};

// In the order of Codec.
constexpr format formats[] = {
    {1, 0, 0x1f, h264::SPS, h264::PPS, h264::Delimiter, h264::Filler, h264::Aggregation,
     h264::Fragment},
    {2, 1, 0x7e, h265::VPS, h265::PPS, h265::Delimiter, h265::Filler, h265::Aggregation,
     h265::Fragment},
};
const format& formatOf(Codec codec) { return formats[static_cast<size_t>(codec)]; }

}  // namespace

std::vector<ByteView> SplitAnnexB(ByteView stream) {
    std::vector<ByteView> units;
    // No unit ends in a zero: such zeros belong to a start code of four octets, or are padding.
    const auto add = [&](ByteView unit) {
        while (!unit.empty() && unit.back() == 0) unit = unit.first(unit.size() - 1);
        if (!unit.empty()) units.push_back(unit);
    };
    // Searches for the 01, which is much rarer in video than the zeros.
    const auto text = AsText(stream);
    size_t begin = 0;
    for (size_t one = text.find('\1', 2); one != text.npos; one = text.find('\1', one + 1)) {
        if (text[one - 1] != 0 || text[one - 2] != 0) continue;
        if (begin != 0) add(stream.subspan(begin, one - begin));
        begin = one + 1;
    }
    add(stream.subspan(begin));
    return units;
}

Packetizer::Packetizer(Codec codec, uint8_t payloadType, uint32_t ssrc, uint16_t firstSequence)
    : codec(codec), next{.PayloadType = payloadType, .Sequence = firstSequence, .SSRC = ssrc} {}

void Packetizer::Packetize(ByteView accessUnit, uint32_t timestamp, const Emit& emit) {
    const auto& form = formatOf(codec);
    auto units = SplitAnnexB(accessUnit);
    std::erase_if(units, [&](ByteView unit) {
        const auto type = form.typeOf(unit);
        return unit.size() < form.headerSize || type == form.delimiter || type == form.filler;
    });
    next.Timestamp = timestamp;
    for (std::span<const ByteView> left = units; !left.empty();) {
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
    for (auto left = unit.subspan(form.headerSize); !left.empty(); marks = 0) {
        const auto piece = left.first(std::min(left.size(), maxPayload - form.headerSize - 1));
        left = left.subspan(piece.size());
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
