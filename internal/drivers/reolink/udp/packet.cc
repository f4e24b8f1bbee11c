/*
 * Turns the three packet types into datagrams and back. Decode reads the first word and passes the
 * same cursor to the decoder for that type, which goes on where it stopped. Each decoder reads its
 * fields in wire order and then tests the cursor once, so a length that runs past the datagram is
 * an error. Each Encode lists its header words and leaves the octets to assemble.
 */
#include "internal/drivers/reolink/udp/packet.h"

#include <initializer_list>

#include "base/cursor.h"
#include "base/text.h"
#include "platform/crypto/crc32.h"

namespace tarnwel::reolink::udp {
namespace {

constexpr ErrorKind errShort{"reolink: short UDP packet"};

constexpr uint32_t negotiationMagic = 0x2A87CF3A;
constexpr uint32_t dataMagic = 0x2A87CF10;
constexpr uint32_t ackMagic = 0x2A87CF20;

// A constant of the protocol, the same in every camera.
constexpr uint32_t scrambleTable[] = {0x1F2D3C4B, 0x5A6C7F8D, 0x38172E4B, 0x8271635A,
                                      0x863F1A2B, 0xA5C6F7D8, 0x8371E1B4, 0x17F2D3A5};

// Applying it twice restores the text.
Bytes scramble(ByteView octets, uint32_t transaction) {
    // Octet i uses word i / 4 % 8, lowest octet first: octet 5 takes bits 8 to 15 of word 1, and
    // octet 32 starts again at word 0. The sum wraps at 32 bits.
    Bytes result = Copy(octets);
    for (size_t i = 0; i < result.size(); i++) {
        const uint32_t word = scrambleTable[i / 4 % std::size(scrambleTable)] + transaction;
        result[i] ^= static_cast<uint8_t>(word >> (8 * (i % 4)));
    }
    return result;
}

// The cameras use their own variant of zlib's CRC-32: it starts from 0 and isn't inverted at the
// end. They drop datagrams with any other checksum.
uint32_t checksum(ByteView scrambled) { return crypto::RawCrc32(0, scrambled); }

uint32_t lengthOf(ByteView octets) { return static_cast<uint32_t>(octets.size()); }

Bytes assemble(std::initializer_list<uint32_t> header, ByteView rest) {
    Bytes packet;
    packet.reserve(header.size() * sizeof(uint32_t) + rest.size());
    for (const auto word : header) AppendLittle(packet, word);
    Append(packet, rest);
    return packet;
}

Result<Packet> decodeNegotiation(Cursor& in) {
    const auto length = in.Little<uint32_t>();
    if (in.Little<uint32_t>() != 1) in.Fail();
    const auto transaction = in.Little<uint32_t>();
    const auto sum = in.Little<uint32_t>();
    const auto body = in.Take(length);
    // First the length, then the sum, which covers the octets while still scrambled. A wrong
    // constant word gives the short error too.
    if (in.Failed()) return errShort;
    if (sum != checksum(body)) return Error("reolink: bad UDP checksum");
    return Negotiation{transaction, std::string(AsText(scramble(body, transaction)))};
}

Result<Packet> decodeData(Cursor& in) {
    Data data{.Receiver = in.Little<int32_t>()};
    // The zero word, which isn't checked.
    in.Skip(4);
    data.Number = in.Little<uint32_t>();
    data.Payload = in.Take(in.Little<uint32_t>());
    if (in.Failed()) return errShort;
    return data;
}

Result<Packet> decodeAck(Cursor& in) {
    Ack ack{.Receiver = in.Little<int32_t>()};
    // The zero word and the none-yet word: the up-to word alone says whether anything came in
    // order.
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
    // Fewer than four octets have no type to switch on.
    if (in.Failed()) return errShort;
    switch (magic) {
        case negotiationMagic: return decodeNegotiation(in);
        case dataMagic: return decodeData(in);
        case ackMagic: return decodeAck(in);
        default: return Errorf("reolink: not a Reolink UDP packet ({:08x})", magic);
    }
}

Bytes Encode(const Negotiation& packet) {
    const auto body = scramble(AsBytes(packet.Body), packet.Transaction);
    return assemble({negotiationMagic, lengthOf(body), 1, packet.Transaction, checksum(body)},
                    body);
}

Bytes Encode(const Data& packet) {
    // A negative id keeps its bits: -2 is sent as FE FF FF FF.
    const auto receiver = static_cast<uint32_t>(packet.Receiver);
    return assemble({dataMagic, receiver, 0, packet.Number, lengthOf(packet.Payload)},
                    packet.Payload);
}

Bytes Encode(const Ack& packet) {
    const auto receiver = static_cast<uint32_t>(packet.Receiver);
    // With nothing in order both words are FFFFFFFF; after packet 4 they are 0 and 4.
    const uint32_t noneYet = packet.UpTo == Ack::Nothing ? Ack::Nothing : 0;
    return assemble({ackMagic, receiver, 0, noneYet, packet.UpTo, 0, lengthOf(packet.Bitmap)},
                    packet.Bitmap);
}

}  // namespace tarnwel::reolink::udp
