#include "media/sctp/association.h"

#include <algorithm>

#include "base/cursor.h"
#include "platform/crypto/hash.h"

// A packet has a head and any number of chunks, each padded to a multiple of 4 octets:
//
//     from port(16)   to port(16)   tag(32)   checksum(32)
//     type(8)   flags(8)   length(16)   value
//
// Both sides may begin, and then both handshakes are carried out with the same tags:
//
//     Init           ->
//                    <-   InitAck with a cookie
//     CookieEcho     ->
//                    <-   CookieAck
//
// The cookie lets a server forget strangers until they come back. Over DTLS there are none, so
// nobody reads ours.
namespace tarnwel::sctp {
namespace {

using namespace std::chrono_literals;

namespace chunk {
constexpr uint8_t Data = 0;
constexpr uint8_t Init = 1;
constexpr uint8_t InitAck = 2;
constexpr uint8_t DataAck = 3;
constexpr uint8_t Heartbeat = 4;
constexpr uint8_t HeartbeatAck = 5;
constexpr uint8_t Abort = 6;
constexpr uint8_t Shutdown = 7;
constexpr uint8_t ShutdownAck = 8;
constexpr uint8_t CookieEcho = 10;
constexpr uint8_t CookieAck = 11;
}  // namespace chunk

constexpr uint16_t port = 5000;  // what all peers use
constexpr size_t checksumOffset = 8;
constexpr size_t chunkHeadSize = 4;
constexpr size_t alignment = 4;
constexpr uint32_t window = 128 << 10;
constexpr uint16_t maxStreams = 65535;
constexpr uint16_t cookieParameter = 7;

constexpr uint8_t isFirstPiece = 2;  // flags of a data chunk
constexpr uint8_t isLastPiece = 1;

constexpr uint32_t channelProtocol = 50;
constexpr uint8_t channelOpen = 3;
constexpr uint8_t channelAck = 2;

constexpr Backoff::Rule resends{.First = 1s, .Max = 60s};
constexpr int maxTries = 9;
constexpr size_t maxWaiting = 32;

// The numbers one after another, each in as many octets as its type has.
template <class... Number>
Bytes fields(Number... numbers) {
    Bytes octets;
    (AppendBig(octets, numbers), ...);
    return octets;
}

// The field itself counts as zero.
uint32_t checksumOf(Bytes packet) {
    std::fill_n(packet.begin() + checksumOffset, sizeof(uint32_t), uint8_t{0});
    return crypto::Crc32c(packet);
}

// Takes what follows a type and flags, or the type of a parameter: the length, the value and the
// padding.
ByteView takeValue(Cursor& in) {
    const size_t length = in.Big<uint16_t>();
    if (length < chunkHeadSize) in.Fail();
    const auto value = in.Take(length - chunkHeadSize);
    in.Skip(std::min(in.Left(), (alignment - length % alignment) % alignment));
    return value;
}

// The cookie among the parameters of an InitAck, each with a type(16) and a length(16).
ByteView cookieIn(Cursor parameters) {
    while (!parameters.AtEnd()) {
        const auto type = parameters.Big<uint16_t>();
        const auto value = takeValue(parameters);
        if (type == cookieParameter) return value;
    }
    return {};
}

}  // namespace

Association::Association(const Clock& clock, crypto::Random& random,
                         std::function<void(ByteView)> send)
    : clock(clock),
      send(std::move(send)),
      ownTag(static_cast<uint32_t>(1 + random.Below(UINT32_MAX))),
      nextNumber(static_cast<uint32_t>(random.Number())),
      pauses(resends) {
    sendUntilAnswered({.type = chunk::Init, .value = greeting()});
}

void Association::Receive(ByteView packet) {
    Cursor in(packet);
    in.Skip(4);
    const auto tag = in.Big<uint32_t>();
    const auto checksum = in.Little<uint32_t>();
    if (in.Failed() || checksum != checksumOf(Copy(packet))) return;

    bool hasData = false;
    while (!in.AtEnd()) {
        const auto type = in.Octet();
        const auto flags = in.Octet();
        const auto value = takeValue(in);
        if (in.Failed() || tag != (type == chunk::Init ? 0 : ownTag)) return;
        take(type, flags, value);
        hasData = hasData || type == chunk::Data;
    }
    constexpr uint32_t neitherGapsNorDuplicates = 0;
    if (hasData && isOpen) {
        transmit(chunk::DataAck, fields(lastNumber, window, neitherGapsNorDuplicates));
    }
}

void Association::take(uint8_t type, uint8_t flags, ByteView value) {
    switch (type) {
        case chunk::Init:
        case chunk::InitAck: return takeGreeting(type, value);
        case chunk::CookieEcho: opened(); return transmit(chunk::CookieAck, {});
        case chunk::CookieAck: return opened();
        case chunk::Data: return takeData(flags, value);
        case chunk::DataAck: {
            const auto last = Cursor(value).Big<uint32_t>();
            return dropAnswered([&](const unanswered& one) {
                return one.type == chunk::Data && static_cast<int32_t>(one.number - last) <= 0;
            });
        }
        case chunk::Heartbeat: return transmit(chunk::HeartbeatAck, value);
        case chunk::Shutdown: transmit(chunk::ShutdownAck, {}); return end();
        case chunk::Abort: return end();
        default: return;
    }
}

// tag(32)   window(32)   streams out(16)   streams in(16)   first number(32)   parameters
Bytes Association::greeting() const {
    return fields(ownTag, window, maxStreams, maxStreams, nextNumber);
}

void Association::takeGreeting(uint8_t type, ByteView value) {
    Cursor in(value);
    const auto tag = in.Big<uint32_t>();
    in.Skip(8);
    const auto first = in.Big<uint32_t>();
    if (in.Failed() || tag == 0) return;
    if (!isOpen) {
        theirTag = tag;
        lastNumber = first - 1;
    }
    if (type == chunk::Init) {
        auto answer = greeting();
        constexpr uint16_t cookieLength = chunkHeadSize + sizeof ownTag;
        Append(answer, fields(cookieParameter, cookieLength, ownTag));
        return transmit(chunk::InitAck, answer);
    }
    const auto isInit = [](const unanswered& one) { return one.type == chunk::Init; };
    if (std::ranges::none_of(waiting, isInit)) return;
    dropAnswered(isInit);
    sendUntilAnswered({.type = chunk::CookieEcho, .value = Copy(cookieIn(in))});
}

void Association::opened() {
    isOpen = true;
    dropAnswered([](const unanswered& one) { return one.type != chunk::Data; });
}

void Association::end() {
    isOpen = false;
    dropAnswered([](const unanswered&) { return true; });
}

// number(32)   stream(16)   number in the stream(16)   protocol(32)   message
//
// What comes after a gap, or can't be answered now, isn't acknowledged, so the peer sends it again.
void Association::takeData(uint8_t flags, ByteView value) {
    Cursor in(value);
    const auto number = in.Big<uint32_t>();
    const auto stream = in.Big<uint16_t>();
    in.Skip(2);
    const auto protocol = in.Big<uint32_t>();
    const auto kind = in.Octet();
    if (in.Failed() || !isOpen || number != lastNumber + 1) return;
    if (protocol == channelProtocol && kind == channelOpen && (flags & isFirstPiece) != 0) {
        if (waiting.size() >= maxWaiting) return;
        auto answer = fields(nextNumber, stream, uint16_t{0}, channelProtocol, channelAck);
        sendUntilAnswered(
            {.type = chunk::Data, .number = nextNumber++, .value = std::move(answer)});
    }
    lastNumber = number;
}

void Association::sendUntilAnswered(unanswered chunk) {
    transmit(chunk.type, chunk.value);
    waiting.push_back(std::move(chunk));
    if (resendAt == MonoTime::max()) resendAt = clock.Now().Mono + pauses.Next();
}

void Association::dropAnswered(const std::function<bool(const unanswered&)>& isAnswered) {
    if (std::erase_if(waiting, isAnswered) == 0) return;
    tries = 0;
    pauses.Reset();
    resendAt = waiting.empty() ? MonoTime::max() : clock.Now().Mono + pauses.Next();
}

void Association::Tick() {
    if (clock.Now().Mono < resendAt) return;
    if (++tries >= maxTries) return end();
    for (const auto& one : waiting) transmit(one.type, one.value);
    resendAt = clock.Now().Mono + pauses.Next();
}

void Association::transmit(uint8_t type, ByteView value) {
    const uint32_t tag = type == chunk::Init ? 0 : theirTag;
    const uint8_t flags = type == chunk::Data ? isFirstPiece | isLastPiece : 0;
    const auto length = static_cast<uint16_t>(chunkHeadSize + value.size());
    constexpr uint32_t noChecksumYet = 0;
    auto packet = fields(port, port, tag, noChecksumYet, type, flags, length);
    Append(packet, value);
    packet.resize((packet.size() + alignment - 1) / alignment * alignment);
    Bytes checksum;
    AppendLittle(checksum, checksumOf(packet));
    std::ranges::copy(checksum, packet.begin() + checksumOffset);
    send(packet);
}

}  // namespace tarnwel::sctp
