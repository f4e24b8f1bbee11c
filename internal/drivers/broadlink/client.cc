#include "internal/drivers/broadlink/client.h"

#include "base/cursor.h"
#include "base/text.h"
#include "base/wait.h"
#include "internal/driver/kit/identity.h"
#include "internal/driver/kit/setting.h"
#include "platform/crypto/cipher.h"
#include "platform/net/udp.h"

namespace tarnwel::broadlink {
namespace {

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

// Each exchange has its own socket, so that a late answer is never taken for the next one's.
Exchange UDP(const std::string& ip) {
    return [ip](const Context& context, ByteView request) -> Result<Bytes> {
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
    session.reset();
    TRY(const auto said, Hello(context, send));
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
    const auto withFraction = [&](int whole) { return whole + in.Octet() / (rm4 ? 100.0 : 10.0); };
    Reading reading{.Celsius = withFraction(in.Little<int8_t>())};
    if (rm4) reading.Humidity = withFraction(in.Octet());
    if (in.Failed()) return Error("broadlink: short sensor answer");
    return reading;
}

Result<Bytes> Client::Learn(const Context& context, Duration pollInterval) {
    TRY(remote(context, Verb::EnterLearning));
    for (Ticker ticker(context.Time(), pollInterval); ticker.Wait(context);) {
        auto code = remote(context, Verb::FetchCode);
        // Before it has heard a code, a blaster answers with an error or with nothing.
        const bool notYet =
            code ? code->empty() : As<DeviceError>(code.error()) != nullptr || context.Ended();
        if (!notYet) return code;
    }
    return Error("broadlink: no code heard; point the remote at the blaster and press the button");
}

Result<Bytes> Client::remote(const Context& context, Verb verb, ByteView data) {
    const bool kept = session.has_value();
    if (!kept) TRY(Auth(context));
    const auto answer = roundTrip(context, Command::Remote, RemotePayload(type, verb, data));
    if (answer) return RemoteData(type, *answer);

    const auto* refusal = As<DeviceError>(answer.error());
    if (refusal == nullptr || refusal->EndsSession()) session.reset();
    // A blaster that had lost its session, such as after a power cut, has not run the command yet.
    if (kept && refusal != nullptr && !session) return remote(context, verb, data);
    return answer.error();
}

Result<Bytes> Client::roundTrip(const Context& context, Command command, ByteView payload) {
    counter = static_cast<uint16_t>((counter + 1) | counterTopBit);
    const Header header{.Type = type,
                        .Command = command,
                        .Counter = counter,
                        .MAC = mac,
                        .Session = session ? session->id : 0};
    const auto& cipher = session ? session->cipher : defaultCipher;
    TRY(const auto request, Seal(header, payload, cipher));
    TRY(const auto answer, send(context, request));
    return Open(answer, cipher);
}

}  // namespace tarnwel::broadlink
