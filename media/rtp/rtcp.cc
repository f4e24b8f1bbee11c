/*
 * Translates between RTCP datagrams and the `Control` messages. ParseRTCP walks a compound
 * datagram and gives each packet's body its own Cursor, from which readPacket adds messages, or
 * nothing for a kind it doesn't handle. Writing goes the other way round: the body is built first,
 * then appendPacket puts the header before it, because the header holds the body's length. Each
 * Append function adds to the end of `to`, so that successive calls form a compound datagram.
 * Transport feedback and CNAME are only written.
 */
#include "media/rtp/rtcp.h"

#include <algorithm>

#include "base/cursor.h"
#include "media/rtp/packet.h"

//     version(2) padding(1) count or format(5)   type(8)   words that follow(16)   sender(32)   …

namespace tarnwel::rtp {
namespace {

constexpr uint8_t countBits = 0x1f;

constexpr uint8_t typeSenderReport = 200;
constexpr uint8_t typeReceiverReport = 201;
constexpr uint8_t typeSourceDescription = 202;
constexpr uint8_t typeTransportFeedback = 205;
constexpr uint8_t typePayloadFeedback = 206;
constexpr uint8_t formatNack = 1;  // of transport feedback
constexpr uint8_t formatTransportWide = 15;
constexpr uint8_t formatPictureLoss = 1;
constexpr uint8_t formatFullIntraRequest = 4;
constexpr uint8_t itemCNAME = 1;

constexpr int32_t maxLost = (1 << 23) - 1;
constexpr int nackMaskBits = 16;  // one for each number after the item's own

// The count comes from five bits, so a wrong one allocates at most 31 reports. Whether the body
// really held them is checked by ParseRTCP afterwards.
std::vector<ReceptionReport> readReports(Cursor& in, size_t count) {
    std::vector<ReceptionReport> reports(count);
    for (auto& report : reports) {
        report.Media = in.Big<uint32_t>();
        const auto lost = in.Big<uint32_t>();
        report.FractionLost = static_cast<uint8_t>(lost >> 24);
        // The left shift pushes out the fraction and puts the sign of the 24-bit number on top;
        // the right shift copies it down. 0xfffffe becomes -2.
        report.TotalLost = static_cast<int32_t>(lost << 8) >> 8;
        report.HighestSequence = in.Big<uint32_t>();
        report.Jitter = in.Big<uint32_t>();
        report.LastSenderReport = in.Big<uint32_t>();
        report.Delay = in.Big<uint32_t>();
    }
    return reports;
}

std::vector<uint16_t> readMissing(Cursor& in) {
    std::vector<uint16_t> missing;
    while (!in.AtEnd()) {
        const auto first = in.Big<uint16_t>();
        const auto mask = in.Big<uint16_t>();
        missing.push_back(first);
        for (int bit = 0; bit < nackMaskBits; bit++) {
            // Bit 0 stands for the number after `first`: 100 with mask 0x0005 means 100, 101 and
            // 103. The cast lets numbers wrap past 65535.
            if ((mask >> bit & 1) != 0) missing.push_back(static_cast<uint16_t>(first + bit + 1));
        }
    }
    return missing;
}

void readPacket(uint8_t type, uint8_t count, Cursor& in, std::vector<Control>& packets) {
    const auto word = [&] { return in.Big<uint32_t>(); };
    if (type == typeSenderReport) {
        // The braces guarantee evaluation from left to right, so the reads follow the wire.
        // Parentheses wouldn't.
        packets.emplace_back(SenderReport{word(), in.Big<uint64_t>(), word(), word(), word(),
                                          readReports(in, count)});
    } else if (type == typeReceiverReport) {
        packets.emplace_back(ReceiverReport{word(), readReports(in, count)});
    } else if (type == typeTransportFeedback && count == formatNack) {
        packets.emplace_back(Nack{word(), word(), readMissing(in)});
    } else if (type == typePayloadFeedback && count == formatPictureLoss) {
        packets.emplace_back(PictureLoss{word(), word()});
    } else if (type == typePayloadFeedback && count == formatFullIntraRequest) {
        const auto sender = word();
        in.Skip(wordSize);  // each item names its own stream
        // One packet can ask for several streams, and each item of two words becomes a message of
        // its own. The number is the top octet of the second word.
        while (!in.AtEnd()) {
            packets.emplace_back(
                FullIntraRequest{sender, word(), static_cast<uint8_t>(word() >> 24)});
        }
    }
}

struct head {
    uint8_t type;
    uint8_t count;
};

void writeWords(Bytes& to, std::initializer_list<uint32_t> words) {
    for (const auto word : words) AppendBig(to, word);
}

uint8_t writeReports(Bytes& to, std::span<const ReceptionReport> reports) {
    // The header's count has five bits, so reports after the 31st are dropped. The returned count
    // is of those written.
    reports = reports.first(std::min<size_t>(reports.size(), countBits));
    for (const auto& report : reports) {
        // Without the clamp, a loss of 8388608 would turn into -8388608 in 24 bits.
        const auto lost =
            static_cast<uint32_t>(std::clamp(report.TotalLost, -maxLost - 1, maxLost));
        writeWords(to,
                   {report.Media, uint32_t{report.FractionLost} << 24 | (lost & 0xffffff),
                    report.HighestSequence, report.Jitter, report.LastSenderReport, report.Delay});
    }
    return static_cast<uint8_t>(reports.size());
}

head writeBody(Bytes& to, const SenderReport& report) {
    AppendBig(to, report.Sender);
    AppendBig(to, report.NTPTime);
    writeWords(to, {report.RTPTime, report.Packets, report.Octets});
    return {typeSenderReport, writeReports(to, report.Reports)};
}

head writeBody(Bytes& to, const ReceiverReport& report) {
    AppendBig(to, report.Sender);
    return {typeReceiverReport, writeReports(to, report.Reports)};
}

head writeBody(Bytes& to, const Nack& nack) {
    writeWords(to, {nack.Sender, nack.Media});
    for (auto next = nack.Missing.begin(); next != nack.Missing.end();) {
        const uint16_t first = *next++;
        uint16_t mask = 0;
        for (; next != nack.Missing.end(); ++next) {
            // The distance is taken modulo 65536, so 0 after 65535 gives bit 0. A duplicate or
            // slightly older number gives a huge distance and starts a new item. 100, 101, 103,
            // 120 become 100 with mask 0x0005, and 120 with an empty mask.
            const auto bit = static_cast<uint16_t>(*next - first - 1);
            if (bit >= nackMaskBits) break;
            mask |= 1 << bit;
        }
        AppendBig(to, first);
        AppendBig(to, mask);
    }
    return {typeTransportFeedback, formatNack};
}

head writeBody(Bytes& to, const PictureLoss& loss) {
    writeWords(to, {loss.Sender, loss.Media});
    return {typePayloadFeedback, formatPictureLoss};
}

head writeBody(Bytes& to, const FullIntraRequest& request) {
    // The usual place of the media SSRC stays zero, because the item after it names the stream.
    writeWords(to, {request.Sender, 0, request.Media, uint32_t{request.Number} << 24});
    return {typePayloadFeedback, formatFullIntraRequest};
}

// Fills the last word with zeros.
void appendPacket(Bytes& to, head kind, Bytes body) {
    // The length field counts whole words after the first one, which is exactly the body: 13
    // octets become 16, and the field says 4.
    body.resize((body.size() + wordSize - 1) / wordSize * wordSize);
    to.push_back(version2 | kind.count);
    to.push_back(kind.type);
    AppendBig(to, static_cast<uint16_t>(body.size() / wordSize));
    Append(to, body);
}

// The result is also the packet's status symbol.
unsigned deltaSize(std::optional<int16_t> delta) {
    // One octet holds 0 to 255 unsigned; a negative or larger delta takes two, signed. So 300 and
    // -1 both give 2.
    if (!delta) return 0;
    return *delta >= 0 && *delta <= UINT8_MAX ? 1 : 2;
}

}  // namespace

Result<std::vector<Control>> ParseRTCP(ByteView datagram) {
    std::vector<Control> packets;
    Cursor in(datagram);
    // Runs at least once, so an empty datagram also goes through the header checks.
    do {
        const uint8_t first = in.Octet();
        const uint8_t type = in.Octet();
        auto octets = in.Take(in.Big<uint16_t>() * wordSize);
        if (in.Failed() || (first & versionBits) != version2) return ErrMalformed;
        if ((first & paddingBit) != 0 && !removePadding(octets)) return ErrMalformed;
        Cursor body(octets);
        // A separate Cursor keeps reads inside this packet, and lets `in` go on at the next one
        // even if the body wasn't read. One failed body rejects the whole datagram, including the
        // messages already collected.
        readPacket(type, first & countBits, body, packets);
        if (body.Failed()) return ErrMalformed;
    } while (!in.AtEnd());
    return packets;
}

void AppendRTCP(Bytes& to, const Control& packet) {
    Bytes body;
    const auto kind = std::visit([&](const auto& one) { return writeBody(body, one); }, packet);
    appendPacket(to, kind, std::move(body));
}

void AppendTransportFeedback(Bytes& to, const TransportFeedback& feedback) {
    // The only kind of chunk that can express everything.
    constexpr unsigned twoBitSymbols = 0xc000;
    constexpr size_t symbolsPerChunk = 7;
    const auto& deltas = feedback.Deltas;
    Bytes body;
    // The number of deltas must fit in 16 bits. The reference time takes the upper 24 bits of its
    // word, the feedback's number the lower 8.
    writeWords(body, {feedback.Sender, feedback.Media,
                      uint32_t{feedback.First} << 16 | static_cast<uint16_t>(deltas.size()),
                      feedback.ReferenceTime << 8 | feedback.Number});
    for (size_t first = 0; first < deltas.size(); first += symbolsPerChunk) {
        unsigned chunk = twoBitSymbols;
        for (size_t i = 0; i < symbolsPerChunk && first + i < deltas.size(); i++) {
            // The first symbol is the highest: deltas of 4, none and 300 give 0xc000 | 1 << 12 | 2
            // << 8 = 0xd200. Places left over in the last chunk stay zero; the count in the header
            // tells where the symbols end.
            chunk |= deltaSize(deltas[first + i]) << 2 * (symbolsPerChunk - 1 - i);
        }
        AppendBig(body, static_cast<uint16_t>(chunk));
    }
    // The deltas follow all the chunks, hence a second pass. Their sizes must match the symbols,
    // so both passes ask deltaSize; a lost packet adds nothing here.
    for (const auto delta : deltas) {
        if (deltaSize(delta) == 1) body.push_back(static_cast<uint8_t>(*delta));
        if (deltaSize(delta) == 2) AppendBig(body, static_cast<uint16_t>(*delta));
    }
    appendPacket(to, {typeTransportFeedback, formatTransportWide}, std::move(body));
}

void AppendCNAME(Bytes& to, uint32_t sender, std::string_view name) {
    Bytes body;
    AppendBig(body, sender);
    body.push_back(itemCNAME);
    body.push_back(static_cast<uint8_t>(name.size()));
    Append(body, AsBytes(name));
    // The zero is needed even when the body already fills its words. A name of 4 octets makes 4 +
    // 2 + 4 + 1 = 11, which appendPacket pads to 12.
    body.push_back(0);  // ends the items
    appendPacket(to, {typeSourceDescription, 1}, std::move(body));
}

uint64_t NTPTime(WallTime time) {
    constexpr uint64_t secondsFrom1900To1970 = 2'208'988'800;
    // Rounding down keeps the rest positive before 1970 too: -0.25 s becomes -1 s and 750,000,000
    // ns.
    const auto seconds = std::chrono::floor<std::chrono::seconds>(time.time_since_epoch());
    const auto nanoseconds = std::chrono::nanoseconds(time.time_since_epoch() - seconds).count();
    // Seconds beyond 32 bits are shifted out, so the result wraps in 2036. The nanoseconds stay
    // below 2^30 and can't overflow when shifted; half a second gives 0x80000000.
    return (static_cast<uint64_t>(seconds.count()) + secondsFrom1900To1970) << 32 |
           (static_cast<uint64_t>(nanoseconds) << 32) / 1'000'000'000;
}

}  // namespace tarnwel::rtp
