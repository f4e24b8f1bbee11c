/*
 * Makes an ordered, reliable stream of octets out of UDP datagrams. Link has no socket or clock:
 * its caller passes in datagrams and the time, and sends whatever Tick() and Write() return.
 * Receive() decodes a datagram and hands it to the take() for its kind, which puts data in order
 * for Read() or drops acknowledged packets from the store for resending. Tick() has to be called
 * regularly, since it alone acknowledges, resends, sends heartbeats and notices a silent camera.
 */
#include "internal/drivers/reolink/udp/link.h"

#include <algorithm>
#include <initializer_list>

#include "base/cursor.h"
#include "base/text.h"
#include "platform/crypto/hash.h"
#include "platform/crypto/random.h"
#include "platform/xml/xml.h"

namespace tarnwel::reolink::udp {
namespace {

using namespace std::chrono_literals;

constexpr ErrorKind errSilent{"reolink: the camera stopped answering"};

constexpr auto resendPeriod = 500ms;
constexpr auto heartbeatPeriod = 1s;
constexpr auto maxSilence = 10s;
constexpr uint32_t window = 4096;  // maximum of early packets, and of unacknowledged ones
// Octets received in order but not yet read, 4 MiB. Beyond this the connection fails.
constexpr size_t maxUnread = 4 << 20;

constexpr ErrorKind errShort{"reolink: short UDP packet"};

constexpr uint32_t negotiationMagic = 0x2A87CF3A;
constexpr uint32_t dataMagic = 0x2A87CF10;
constexpr uint32_t ackMagic = 0x2A87CF20;

// A constant of the protocol, the same in every camera.
constexpr uint32_t scrambleTable[] = {0x1F2D3C4B, 0x5A6C7F8D, 0x38172E4B, 0x8271635A,
                                      0x863F1A2B, 0xA5C6F7D8, 0x8371E1B4, 0x17F2D3A5};

// Applying it twice restores the text.
Bytes scramble(ByteView octets, uint32_t transaction) {
    Bytes result = Copy(octets);
    for (size_t i = 0; i < result.size(); i++) {
        // Each octet takes one octet of a table word, the lowest first. Octet 33 uses word 33 / 4
        // % 8 = 0 and its bits 8 to 15. The sum with the transaction wraps at 32 bits.
        const uint32_t word = scrambleTable[i / 4 % std::size(scrambleTable)] + transaction;
        result[i] ^= static_cast<uint8_t>(word >> (8 * (i % 4)));
    }
    return result;
}

// The cameras use their own variant of zlib's CRC-32: it starts from 0 and isn't inverted at the
// end. They drop datagrams with any other checksum.
uint32_t checksum(ByteView scrambled) { return crypto::RawCrc32(0, scrambled); }

uint32_t lengthOf(ByteView octets) { return static_cast<uint32_t>(octets.size()); }

// Writes each header word with its low octet first, so the five words of a data packet take 20
// octets.
Bytes assemble(std::initializer_list<uint32_t> header, ByteView rest) {
    Bytes packet;
    packet.reserve(header.size() * sizeof(uint32_t) + rest.size());
    for (const auto word : header) AppendLittle(packet, word);
    Append(packet, rest);
    return packet;
}

// The cursor remembers a failed read, so one check after the last read covers them all. The
// checksum is of the scrambled body and is compared before the text is restored.
Result<Packet> decodeNegotiation(Cursor& in) {
    const auto length = in.Little<uint32_t>();
    if (in.Little<uint32_t>() != 1) in.Fail();
    const auto transaction = in.Little<uint32_t>();
    const auto sum = in.Little<uint32_t>();
    const auto body = in.Take(length);
    if (in.Failed()) return errShort;
    if (sum != checksum(body)) return Error("reolink: bad UDP checksum");
    return Negotiation{transaction, std::string(AsText(scramble(body, transaction)))};
}

// Payload is a view into the datagram, so it must be copied by whoever keeps it longer.
Result<Packet> decodeData(Cursor& in) {
    Data data{.Receiver = in.Little<int32_t>()};
    in.Skip(4);
    data.Number = in.Little<uint32_t>();
    data.Payload = in.Take(in.Little<uint32_t>());
    if (in.Failed()) return errShort;
    return data;
}

// The two skips pass over words that Encode() fills but that aren't needed here: the two before
// UpTo and the one after it.
Result<Packet> decodeAck(Cursor& in) {
    Ack ack{.Receiver = in.Little<int32_t>()};
    in.Skip(8);
    ack.UpTo = in.Little<uint32_t>();
    in.Skip(4);
    ack.Bitmap = Copy(in.Take(in.Little<uint32_t>()));
    if (in.Failed()) return errShort;
    return ack;
}

}  // namespace

Result<Packet> Decode(ByteView datagram) {
    Cursor in(datagram);
    const auto magic = in.Little<uint32_t>();
    if (in.Failed()) return errShort;
    switch (magic) {
        case negotiationMagic: return decodeNegotiation(in);
        case dataMagic: return decodeData(in);
        case ackMagic: return decodeAck(in);
        default: return Errorf("reolink: not a Reolink UDP packet ({:08x})", magic);
    }
}

Bytes Encode(const Negotiation& packet) {
    // Length and checksum are those of the scrambled body, which is what the receiver can check
    // first.
    const auto body = scramble(AsBytes(packet.Body), packet.Transaction);
    return assemble({negotiationMagic, lengthOf(body), 1, packet.Transaction, checksum(body)},
                    body);
}

Bytes Encode(const Data& packet) {
    const auto receiver = static_cast<uint32_t>(packet.Receiver);
    return assemble({dataMagic, receiver, 0, packet.Number, lengthOf(packet.Payload)},
                    packet.Payload);
}

Bytes Encode(const Ack& packet) {
    const auto receiver = static_cast<uint32_t>(packet.Receiver);
    // This word tells the camera a second time that nothing has arrived yet; after the first
    // packet it is 0.
    const uint32_t noneYet = packet.UpTo == Ack::Nothing ? Ack::Nothing : 0;
    return assemble({ackMagic, receiver, 0, noneYet, packet.UpTo, 0, lengthOf(packet.Bitmap)},
                    packet.Bitmap);
}

Bytes EncodeNegotiation(std::string body) {
    // Adding 1 keeps the transaction from being 0.
    const auto transaction = static_cast<uint32_t>(1 + crypto::SystemRandom().Below(255));
    return Encode(Negotiation{transaction, std::move(body)});
}

// The camera gets the full maxSilence from now to send its first packet. The first heartbeat is
// due at once, the first resend only after a period.
Link::Link(int32_t self, int32_t other, MonoTime now)
    : self(self),
      other(other),
      lastHeard(now),
      nextResend(now + resendPeriod),
      nextHeartbeat(now) {}

Result<void> Link::Receive(ByteView datagram, MonoTime now) {
    const auto packet = Decode(datagram);
    // Datagrams that can't be decoded are dropped without error and don't count as a sign of life.
    // All other kinds do, so acknowledgements alone keep a quiet connection open.
    if (!packet) return {};
    lastHeard = now;
    return std::visit([this](const auto& kind) { return take(kind); }, *packet);
}

// Only a disconnect notice ends the connection. Other negotiation texts, and those that don't
// parse, are ignored.
Result<void> Link::take(const Negotiation& negotiation) {
    const auto root = xml::Parse(negotiation.Body);
    if (!root || root->Name != "P2P") return {};
    if (root->Find("D2C_DISC") == nullptr && root->Find("C2D_DISC") == nullptr) return {};
    return Error("reolink: the camera ended the connection");
}

Result<void> Link::take(const Data& data) {
    // The unsigned difference modulo 2^32 sorts out old packets as well. If 10 is wanted, 13 gives
    // 3 and is early, while the repeated 9 gives 0xFFFFFFFF, which is beyond the window and
    // dropped.
    const uint32_t ahead = data.Number - static_cast<uint32_t>(want);
    if (data.Receiver != self || ahead >= window) return {};
    if (ahead != 0) {
        early[want + ahead] = Copy(data.Payload);
        return {};
    }
    unread.insert(unread.end(), data.Payload.begin(), data.Payload.end());
    // Steps past the packet just added, then takes whatever follows without a gap. If 10 came and
    // 11, 12 and 14 were early, 11 and 12 are added and want stops at 13, so it always names the
    // first missing packet.
    while (const auto following = early.extract(++want)) {
        unread.insert(unread.end(), following.mapped().begin(), following.mapped().end());
    }
    if (unread.size() > maxUnread) return Error("reolink: the camera sent more than was read");
    return {};
}

// UpTo covers itself and all before it, and entry i of the bitmap stands for packet UpTo + 1 + i.
// With UpTo 7 and the bitmap 0, 1, 1, packets 9 and 10 are erased too and 8 will be sent again.
Result<void> Link::take(const Ack& ack) {
    if (ack.Receiver != self || ack.UpTo == Ack::Nothing) return {};
    unacknowledged.erase(unacknowledged.begin(), unacknowledged.upper_bound(ack.UpTo));
    for (uint32_t i = 0; i < ack.Bitmap.size(); i++) {
        if (ack.Bitmap[i] != 0) unacknowledged.erase(ack.UpTo + 1 + i);
    }
    return {};
}

Result<std::vector<Bytes>> Link::Tick(MonoTime now) {
    if (now - lastHeard > maxSilence) return errSilent;
    // Sent on every call, even if nothing new has come, so the next one makes up for a lost
    // acknowledgement.
    std::vector<Bytes> datagrams = {Encode(acknowledgement())};
    if (now >= nextResend) {
        // Counted from now and not from the missed time, so a late call causes one resend and not
        // several.
        nextResend = now + resendPeriod;
        for (const auto& [number, datagram] : unacknowledged) datagrams.push_back(datagram);
    }
    if (now >= nextHeartbeat) {
        nextHeartbeat = now + heartbeatPeriod;
        datagrams.push_back(notice("C2D_HB"));
    }
    return datagrams;
}

// Cuts the octets into numbered packets of at most MaxPayloadSize. The caller sends them, and a
// copy of each is kept until it is acknowledged.
Result<std::vector<Bytes>> Link::Write(ByteView octets) {
    // Otherwise our answers would pile up if a camera sends data but never acknowledges ours.
    if (unacknowledged.size() >= window) return errSilent;
    std::vector<Bytes> datagrams;
    while (!octets.empty()) {
        const auto payload = octets.first(std::min(octets.size(), MaxPayloadSize));
        octets = octets.subspan(payload.size());
        datagrams.push_back(Encode(Data{other, next, payload}));
        // The finished datagram is kept, so a resend has the same number and the camera can
        // recognise a repeat.
        unacknowledged[next++] = datagrams.back();
    }
    return datagrams;
}

// Returns 0 if nothing is waiting, which doesn't mean that the connection has ended.
size_t Link::Read(std::span<uint8_t> into) {
    const size_t count = std::min(into.size(), unread.size());
    const auto end = unread.begin() + static_cast<ptrdiff_t>(count);
    std::copy(unread.begin(), end, into.data());
    unread.erase(unread.begin(), end);
    return count;
}

// The bitmap starts with the missing packet, so its first octet is always 0.
Ack Link::acknowledgement() const {
    // Before packet 0 there is no last packet to name, so UpTo keeps its default and early packets
    // go unmentioned.
    if (want == 0) return {.Receiver = other};
    Ack ack{.Receiver = other, .UpTo = static_cast<uint32_t>(want - 1)};
    for (const auto& [number, payload] : early) {
        // Fills the gap before an early packet with zeros. If 5 is wanted and 7, 8 and 10 are
        // early, UpTo is 4 and the bitmap becomes 0, 0, 1, 1, 0, 1. This needs the packets in
        // rising order, or resize() would cut off earlier entries.
        ack.Bitmap.resize(static_cast<size_t>(number - want));
        ack.Bitmap.push_back(1);
    }
    return ack;
}

// Our own ID goes into cid and the camera's into did. The text is negotiation and not data, so it
// has no number and isn't resent.
Bytes Link::notice(std::string_view name) const {
    return EncodeNegotiation(Format("<P2P>\n<{}>\n<cid>{}</cid>\n<did>{}</did>\n</{}>\n</P2P>\n",
                                    name, self, other, name));
}

}  // namespace tarnwel::reolink::udp
