/*
 * Builds and reads the blaster's datagrams, without keeping any state between calls. A command's
 * payload is framed by RemotePayload, then encrypted behind a header by Seal; its answer goes back
 * through Open and then RemoteData, with the same type and the session's cipher. Hellos skip the
 * encryption and have their own pair of functions. Malformed answers become errors before their
 * fields are read.
 */
#include "internal/drivers/broadlink/packet.h"

#include <algorithm>
#include <array>
#include <numeric>

#include "base/text.h"
#include "base/utf8.h"
#include "platform/crypto/cipher.h"

namespace tarnwel::broadlink {
namespace {

constexpr std::array<uint8_t, 8> magic = {0x5a, 0xa5, 0xaa, 0x55, 0x5a, 0xa5, 0xaa, 0x55};
constexpr size_t checksumAt = 0x20;
constexpr size_t errorAt = 0x22;
constexpr size_t commandAt = 0x26;
constexpr size_t headerSize = 0x38;
constexpr size_t macSize = 6;

constexpr int16_t handshakeRefused = -1;
constexpr int16_t signedOut = -2;
constexpr int16_t keyExpired = -7;

// Starts at 0xbeaf and keeps the low 16 bits, so an empty payload sums to 0xbeaf.
uint16_t checksum(ByteView octets) {
    return static_cast<uint16_t>(std::accumulate(octets.begin(), octets.end(), 0xbeafU));
}

// The last step for every packet. The sum covers the whole packet, with zeros in place of the sum.
Bytes withChecksum(Bytes packet) {
    const uint16_t sum = checksum(packet);
    packet[checksumAt] = static_cast<uint8_t>(sum);
    packet[checksumAt + 1] = static_cast<uint8_t>(sum >> 8);
    return packet;
}

Bytes reversed(ByteView octets) { return {octets.rbegin(), octets.rend()}; }

// The error carries the code as well as the text, so a caller can ask EndsSession.
Error refusal(int16_t code) {
    return {code == handshakeRefused
                ? "broadlink: the device refused the handshake (unlock it in the Broadlink app)"
                : Format("broadlink: the device answered error {}", code),
            std::make_shared<DeviceError>(code)};
}

}  // namespace

Bytes HelloPacket(const zone::Civil& localTime, std::chrono::seconds utcOffset) {
    constexpr size_t timeAt = 8;
    constexpr size_t helloSize = 48;
    constexpr uint8_t helloCommand = 6;
    constexpr int sunday = 7;

    Bytes packet(timeAt);
    // Whole hours, truncated toward zero: +5:30 is sent as 5 and -3:30 as -3.
    AppendLittle(packet, static_cast<int32_t>(utcOffset / std::chrono::hours(1)));
    AppendLittle(packet, static_cast<uint16_t>(localTime.Year));
    // Weekday counts Sunday as 0, but the packet wants 7.
    const int weekday = localTime.Weekday() == 0 ? sunday : localTime.Weekday();
    for (const int part : {localTime.Minute, localTime.Hour, localTime.Year % 100, weekday,
                           localTime.Day, localTime.Month}) {
        packet.push_back(static_cast<uint8_t>(part));
    }
    // The zeros added here include the checksum field, which must be zero when the sum is taken.
    packet.resize(helloSize);
    packet[commandAt] = helloCommand;
    return withChecksum(std::move(packet));
}

Result<Identity> ParseHello(ByteView answer) {
    constexpr size_t typeAt = 0x34;
    constexpr size_t macAt = 0x3a;
    constexpr size_t nameAt = 0x40;
    constexpr size_t lockAt = 0x7f;

    // The type and the address lie before 0x40, so this check covers both. The name may be empty.
    if (answer.size() < nameAt) {
        return Errorf("broadlink: hello answer of {} bytes", answer.size());
    }
    const auto name = AsText(answer.subspan(nameAt));
    // The name is cut at its first zero before it is converted; without a zero it runs to the end.
    // An answer too short for the lock octet counts as unlocked.
    return Identity{
        .Type = ReadLittle<uint16_t>(answer.subspan(typeAt)),
        .MAC = Hex(reversed(answer.subspan(macAt, macSize))),
        .Name = OneLine(ToUtf8(name.substr(0, name.find('\0')))),
        .Locked = answer.size() > lockAt && answer[lockAt] != 0,
    };
}

bool DeviceError::EndsSession() const {
    return Code == handshakeRefused || Code == signedOut || Code == keyExpired;
}

Result<Bytes> Seal(const Header& header, ByteView payload, const Cipher& cipher) {
    auto mac = ParseHex(header.MAC).value_or(Bytes());
    // An address that isn't six octets of hex is no error; it is sent as zeros.
    if (mac.size() != macSize) mac.assign(macSize, 0);

    Bytes packet = Copy(magic);
    // Leaves the checksum and error fields zero and ends at 0x24, where the type belongs. The
    // appends below must keep the order of the header's fields.
    packet.resize(errorAt + sizeof(int16_t));
    AppendLittle(packet, header.Type);
    AppendLittle(packet, header.Command);
    AppendLittle(packet, header.Counter);
    Append(packet, reversed(mac));
    AppendLittle(packet, header.Session);
    // Taken over the plain payload. The padding wouldn't change it, since zeros add nothing.
    AppendLittle(packet, checksum(payload));
    packet.resize(headerSize);

    constexpr size_t block = crypto::AesBlockSize;
    Bytes padded = Copy(payload);
    // Rounds up to whole blocks: 7 octets become 16, while 16 stay 16 and 0 stay 0.
    padded.resize((payload.size() + block - 1) / block * block);
    TRY(const auto encrypted, crypto::EncryptCbc(cipher.Key, cipher.IV, padded));
    Append(packet, encrypted);
    return withChecksum(std::move(packet));
}

Result<Bytes> Open(ByteView answer, const Cipher& cipher) {
    if (answer.size() < headerSize) {
        return Errorf("broadlink: answer of {} bytes", answer.size());
    }
    // Comes before the look at the payload, because a refusal may carry none.
    if (const auto code = ReadLittle<int16_t>(answer.subspan(errorAt))) return refusal(code);

    const auto encrypted = answer.subspan(headerSize);
    if (encrypted.size() % crypto::AesBlockSize != 0) {
        return Errorf("broadlink: {} bytes isn't whole AES blocks", encrypted.size());
    }
    return crypto::DecryptCbc(cipher.Key, cipher.IV, encrypted);
}

// Describes the phone that signs in. Any description works.
Bytes HandshakePayload() {
    Bytes payload(80);
    std::fill_n(payload.begin() + 0x04, 16, '1');
    payload[0x1e] = 1;
    payload[0x2d] = 1;
    std::ranges::copy(AsBytes("Test 1"), payload.begin() + 0x30);
    return payload;
}

Bytes RemotePayload(uint16_t type, Verb verb, ByteView data) {
    Bytes payload;
    // The length counts the verb and the data but not itself: two octets of code give 6.
    if (IsRM4(type)) AppendLittle(payload, static_cast<uint16_t>(sizeof verb + data.size()));
    AppendLittle(payload, verb);
    Append(payload, data);
    return payload;
}

Result<Bytes> RemoteData(uint16_t type, ByteView payload) {
    const size_t dataAt = (IsRM4(type) ? sizeof(uint16_t) : 0) + sizeof(Verb);
    if (payload.size() < dataAt) return Error("broadlink: short answer");

    // An RM4's length cuts off the padding; older types have none, so their data keeps its
    // trailing zeros. The sum is a size_t, so a length of 0xffff gives 65537 instead of wrapping.
    const size_t end =
        IsRM4(type) ? sizeof(uint16_t) + ReadLittle<uint16_t>(payload) : payload.size();
    // Both bounds are needed: a length of 3 would end at 5, before the data starts at 6.
    if (end < dataAt || end > payload.size()) {
        return Errorf("broadlink: answer says {} bytes of {}", end, payload.size());
    }
    return Copy(payload.first(end).subspan(dataAt));
}

}  // namespace tarnwel::broadlink
