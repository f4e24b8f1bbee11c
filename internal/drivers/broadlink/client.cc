/*
 * Builds and reads the protocol's datagrams and keeps one blaster's session over them. A command
 * goes through remote, which signs in when there is no session, and then roundTrip, which seals
 * the payload, passes it to the Exchange and opens the answer. Auth makes the session: a plain
 * hello checks who is at the address, then a handshake under the default cipher brings the id and
 * the key. A failure that may have ended the session clears it, so that the next command signs in
 * again.
 */
#include "internal/drivers/broadlink/client.h"

#include <algorithm>
#include <array>
#include <numeric>

#include "base/cursor.h"
#include "base/text.h"
#include "base/utf8.h"
#include "base/wait.h"
#include "internal/driver/kit/identity.h"
#include "internal/driver/kit/setting.h"
#include "platform/crypto/cipher.h"
#include "platform/net/udp.h"

namespace tarnwel::broadlink {
namespace {

constexpr std::array<uint8_t, 8> magic = {0x5a, 0xa5, 0xaa, 0x55, 0x5a, 0xa5, 0xaa, 0x55};
constexpr size_t checksumAt = 0x20;
constexpr size_t errorAt = 0x22;
constexpr size_t commandAt = 0x26;
constexpr size_t headerSize = 0x38;
constexpr size_t macSize = 6;

// After these three answers the session is of no more use; deviceError::EndsSession carries that
// to Client::remote.
constexpr int16_t handshakeRefused = -1;
constexpr int16_t signedOut = -2;
constexpr int16_t keyExpired = -7;

// Adds the octets to 0xbeaf and keeps the low 16 bits: 01 02 gives 0xbeb2, and no octets give
// 0xbeaf. Zeros add nothing, so a payload has the same sum with or without its padding.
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

// Of a refused command.
struct deviceError : ErrorFields {
    explicit deviceError(int16_t code)
        : EndsSession(code == handshakeRefused || code == signedOut || code == keyExpired) {}
    const bool EndsSession;
};

// The deviceError goes along so that remote and Learn can tell a blaster's refusal from an
// exchange that failed.
Error refusal(int16_t code) {
    return {code == handshakeRefused
                ? "broadlink: the device refused the handshake (unlock it in the Broadlink app)"
                : Format("broadlink: the device answered error {}", code),
            std::make_shared<deviceError>(code)};
}

constexpr uint16_t port = 80;
constexpr auto exchangeTimeout = std::chrono::seconds(5);
constexpr size_t maxAnswerSize = 2048;
constexpr size_t keySize = crypto::AesBlockSize;
constexpr uint16_t counterTopBit = 0x8000;  // always set

constexpr driver::Setting defaultKey{"TARNWEL_BROADLINK_KEY", "097628343fe99e23765c1513accf8b02"};
constexpr driver::Setting initialVector{"TARNWEL_BROADLINK_IV", "562e17996d093d28ddb3ba695a2e6f58"};

Result<Bytes> octetsOf(const driver::Setting& setting) {
    if (auto key = ParseHex(setting.Get()); key && key->size() == keySize) return std::move(*key);
    return Errorf("{} isn't {} hexadecimal digits", setting.Variable, 2 * keySize);
}

}  // namespace

Bytes HelloPacket(const zone::Civil& localTime, std::chrono::seconds utcOffset) {
    constexpr size_t timeAt = 8;
    constexpr size_t helloSize = 48;
    constexpr uint8_t helloCommand = 6;
    constexpr int sunday = 7;

    Bytes packet(timeAt);
    // Whole hours only, cut towards zero: an offset of 5:30 is sent as 5 and one of -3:30 as -3.
    AppendLittle(packet, static_cast<int32_t>(utcOffset / std::chrono::hours(1)));
    AppendLittle(packet, static_cast<uint16_t>(localTime.Year));
    // Weekday() gives 0 for Sunday, which is sent as 7; the other days keep their numbers.
    const int weekday = localTime.Weekday() == 0 ? sunday : localTime.Weekday();
    for (const int part : {localTime.Minute, localTime.Hour, localTime.Year % 100, weekday,
                           localTime.Day, localTime.Month}) {
        packet.push_back(static_cast<uint8_t>(part));
    }
    packet.resize(helloSize);
    packet[commandAt] = helloCommand;
    return withChecksum(std::move(packet));
}

Result<Identity> ParseHello(ByteView answer) {
    constexpr size_t typeAt = 0x34;
    constexpr size_t macAt = 0x3a;
    constexpr size_t nameAt = 0x40;
    constexpr size_t lockAt = 0x7f;

    // The type and the hardware address end by nameAt, so this one check covers both reads. The
    // name runs to the first zero or else to the end, and may be empty.
    if (answer.size() < nameAt) {
        return Errorf("broadlink: hello answer of {} bytes", answer.size());
    }
    const auto name = AsText(answer.subspan(nameAt));
    return Identity{
        .Type = ReadLittle<uint16_t>(answer.subspan(typeAt)),
        .MAC = Hex(reversed(answer.subspan(macAt, macSize))),
        .Name = OneLine(ToUtf8(name.substr(0, name.find('\0')))),
        .Locked = answer.size() > lockAt && answer[lockAt] != 0,
    };
}

Result<Bytes> Seal(const Header& header, ByteView payload, const Cipher& cipher) {
    auto mac = ParseHex(header.MAC).value_or(Bytes());
    if (mac.size() != macSize) mac.assign(macSize, 0);

    Bytes packet = Copy(magic);
    // The order of the appends alone places the fields: zeros run up to 0x24, where the type
    // begins, and each field ends where the next one starts. The packet's checksum and the error
    // stay zero for now.
    packet.resize(errorAt + sizeof(int16_t));
    AppendLittle(packet, header.Type);
    AppendLittle(packet, header.Command);
    AppendLittle(packet, header.Counter);
    Append(packet, reversed(mac));
    AppendLittle(packet, header.Session);
    AppendLittle(packet, checksum(payload));
    packet.resize(headerSize);

    constexpr size_t block = crypto::AesBlockSize;
    Bytes padded = Copy(payload);
    // Rounds up to whole blocks: 5 octets become 16, 16 stay 16 and none stay none.
    padded.resize((payload.size() + block - 1) / block * block);
    TRY(const auto encrypted, crypto::EncryptCbc(cipher.Key, cipher.IV, padded));
    Append(packet, encrypted);
    return withChecksum(std::move(packet));
}

Result<Bytes> Open(ByteView answer, const Cipher& cipher) {
    if (answer.size() < headerSize) {
        return Errorf("broadlink: answer of {} bytes", answer.size());
    }
    // Looked at before the payload, so a refusal is reported with its code whatever follows the
    // header.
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
    // The length counts the verb and the data but not itself: a code of 3 octets gives 7.
    if (IsRM4(type)) AppendLittle(payload, static_cast<uint16_t>(sizeof verb + data.size()));
    AppendLittle(payload, verb);
    Append(payload, data);
    return payload;
}

// Undoes RemotePayload for an answer. An RM4's length cuts off the padding: with a length of 6,
// end is 8 and the data are the two octets at 6 and 7. Other types give no length, so their data
// keep the padding's zeros.
Result<Bytes> RemoteData(uint16_t type, ByteView payload) {
    const size_t dataAt = (IsRM4(type) ? sizeof(uint16_t) : 0) + sizeof(Verb);
    if (payload.size() < dataAt) return Error("broadlink: short answer");

    const size_t end =
        IsRM4(type) ? sizeof(uint16_t) + ReadLittle<uint16_t>(payload) : payload.size();
    if (end < dataAt || end > payload.size()) {
        return Errorf("broadlink: answer says {} bytes of {}", end, payload.size());
    }
    return Copy(payload.first(end).subspan(dataAt));
}

// Each exchange has its own socket, so that a late answer is never taken for the next one's.
Exchange UDP(const std::string& ip) {
    return [ip](const Context& context, ByteView request) -> Result<Bytes> {
        // Without this, a command whose context has already ended could still make the blaster
        // send.
        if (context.Ended()) return context.Cause();
        TRY(const auto address, net::Address::Parse(ip));
        const net::Endpoint blaster{address, port};
        const auto any = address.Is4() ? net::Address::Any4() : net::Address::Any6();
        TRY(const auto socket, net::UdpSocket::Open({.Bind = {any}, .Peer = blaster}));
        TRY(socket->Send(request, blaster));

        Bytes answer(maxAnswerSize);
        TRY(const auto datagram, socket->Receive(Scope(context, exchangeTimeout), answer));
        answer.resize(datagram.Length);
        return answer;
    };
}

Result<Cipher> DefaultCipher() {
    Cipher cipher;
    TRY(cipher.Key, octetsOf(defaultKey));
    TRY(cipher.IV, octetsOf(initialVector));
    return cipher;
}

Result<Identity> Hello(const Context& context, const Exchange& send) {
    const auto here = zone::Zone::Local();
    const auto now = context.Time().Now().Wall;
    TRY(const auto answer, send(context, HelloPacket(here.At(now), here.OffsetAt(now))));
    return ParseHello(answer);
}

Client::Client(Exchange send, Cipher defaultCipher, uint16_t type, std::string mac)
    : send(std::move(send)),
      defaultCipher(std::move(defaultCipher)),
      type(type),
      mac(std::move(mac)) {}

Result<void> Client::Auth(const Context& context) {
    // From here roundTrip uses the default cipher and session 0, as the handshake needs, and a
    // failure below leaves no old session behind.
    session.reset();
    TRY(const auto said, Hello(context, send));
    // Comes before the handshake, so another blaster at this address gets no more than a hello.
    TRY(driver::CheckIdentity(mac, said.MAC));
    TRY(const auto answer, roundTrip(context, Command::Handshake, HandshakePayload()));
    Cursor in(answer);
    const auto id = in.Little<uint32_t>();
    const auto key = in.Take(keySize);
    if (in.Failed()) return Error("broadlink: short handshake answer");
    session = sessionKeys{id, {.Key = Copy(key), .IV = defaultCipher.IV}};
    return {};
}

Result<void> Client::SendCode(const Context& context, ByteView code) {
    TRY(remote(context, Verb::SendCode, code));
    return {};
}

Result<Reading> Client::Sensors(const Context& context) {
    const bool rm4 = IsRM4(type);
    TRY(const auto data, remote(context, rm4 ? Verb::ReadSensors : Verb::ReadTemperature));

    Cursor in(data);
    // The argument is read before the octet in here, so the whole part comes first. An RM4 counts
    // hundredths, the others tenths: 21 and 50 give 21.5 on an RM4, as 21 and 5 do elsewhere.
    const auto withFraction = [&](int whole) { return whole + in.Octet() / (rm4 ? 100.0 : 10.0); };
    Reading reading{.Celsius = withFraction(in.Little<int8_t>())};
    if (rm4) reading.Humidity = withFraction(in.Octet());
    if (in.Failed()) return Error("broadlink: short sensor answer");
    return reading;
}

Result<Bytes> Client::Learn(const Context& context, Duration pollInterval) {
    TRY(remote(context, Verb::EnterLearning));
    for (Ticker ticker(context.Time(), pollInterval); ticker.Wait(context);) {
        // Other failures, such as a missing answer, end the learning with their own error. One
        // that comes as the context ends counts as no code yet, so that the caller gets the advice
        // below.
        auto code = remote(context, Verb::FetchCode);
        // Before it has heard a code, a blaster answers with an error or with nothing.
        const bool notYet =
            code ? code->empty() : As<deviceError>(code.error()) != nullptr || context.Ended();
        if (!notYet) return code;
    }
    return Error("broadlink: no code heard; point the remote at the blaster and press the button");
}

// Runs one command, signing in first if need be. A refusal such as -7 clears a kept session and
// the command goes out once more; that second call starts without a session, so kept is false and
// it can't repeat again. A failure without a refusal, such as a lost answer, also clears the
// session but isn't repeated, because the blaster may have run the command already.
Result<Bytes> Client::remote(const Context& context, Verb verb, ByteView data) {
    const bool kept = session.has_value();
    if (!kept) TRY(Auth(context));
    const auto answer = roundTrip(context, Command::Remote, RemotePayload(type, verb, data));
    if (answer) return RemoteData(type, *answer);

    const auto* refusal = As<deviceError>(answer.error());
    if (refusal == nullptr || refusal->EndsSession) session.reset();
    // A blaster that had lost its session, such as after a power cut, has not run the command yet.
    if (kept && refusal != nullptr && !session) return remote(context, verb, data);
    return answer.error();
}

Result<Bytes> Client::roundTrip(const Context& context, Command command, ByteView payload) {
    // Keeps the top bit through overflow: the first packet has 0x8001, and 0xffff is followed by
    // 0x8000.
    counter = static_cast<uint16_t>((counter + 1) | counterTopBit);
    const Header header{.Type = type,
                        .Command = command,
                        .Counter = counter,
                        .MAC = mac,
                        .Session = session ? session->id : 0};
    // The answer is opened with the cipher that sealed the request, so the new key in a
    // handshake's answer is still read with the default one. This may refer into session, which
    // must not change before Open is done.
    const auto& cipher = session ? session->cipher : defaultCipher;
    TRY(const auto request, Seal(header, payload, cipher));
    TRY(const auto answer, send(context, request));
    return Open(answer, cipher);
}

}  // namespace tarnwel::broadlink
