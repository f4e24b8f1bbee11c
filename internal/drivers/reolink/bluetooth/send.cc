/*
 * Finds a waiting camera over Bluetooth, agrees on a key with it and sends it one encrypted Wi-Fi
 * command. Send opens a client for SendOver, which searches, connects, turns on notifications and
 * hands the characteristic to SendWiFi as a read and a write function. SendWiFi checks the Wi-Fi
 * and runs one exchange, whose steps share two buffers: the octets received so far, and the
 * derived key with its IV. The key must be derived before the command is encrypted or an answer is
 * read. Problem turns the errors of these steps into advice for the user.
 */
#include "internal/drivers/reolink/bluetooth/send.h"

#include <algorithm>
#include <cstdlib>
#include <optional>

#include "base/base64.h"
#include "base/cursor.h"
#include "base/join.h"
#include "base/text.h"
#include "base/utf8.h"
#include "platform/crypto/cipher.h"
#include "platform/crypto/hash.h"
#include "platform/crypto/p256.h"
#include "platform/json/record.h"

namespace tarnwel::reolink::bluetooth {
namespace {

using namespace std::chrono_literals;

// The exchange with a camera. Both sides send frames: a length, then records. Numbers have four
// octets and are little-endian:
//
//     | length | type | length | value | type | length | value | …
//
//     to the camera      version, MTU
//     from it            its nonce, its public key
//     to it              our random octets, our public key; then, encrypted, the command
//     from it            its version in the clear, at some time; encrypted, the answer

enum class recordType : uint32_t {
    Version = 1,
    CameraNonce = 2,
    CameraKey = 3,
    OurRandom = 4,
    OurKey = 5,
    Mtu = 6,
    // On the wire this is a1 86 01 00. The command and the answer both travel in a record of this
    // type.
    Json = 100001,
};

constexpr uint32_t protocolVersion = 1;
constexpr int setWiFiCommand = 4;
constexpr size_t numberSize = 4;
// A length of exactly 65536 is still accepted.
constexpr size_t maxFrameSize = 65536;
constexpr size_t randomSize = 64;
constexpr uint32_t keyRounds = 10000;
constexpr size_t keySize = 16;
// This and the next limit count octets, so a letter that takes two in UTF-8 counts twice.
constexpr size_t maxSSIDSize = 32;
constexpr size_t maxPasswordSize = 64;
// Sixteen Base64 characters carry 96 bits, so the name shows the first 12 octets of the digest.
constexpr size_t nameDigestLength = 16;

constexpr ErrorKind errNoHandshake{
    "reolink: the camera didn't answer over Bluetooth; it may already be talking to a phone"};

// The value is only a view. Whoever keeps a record must keep the octets behind it too.
struct record {
    recordType type;
    ByteView value;
};

Bytes number(uint32_t value) {
    Bytes octets;
    AppendLittle(octets, value);
    return octets;
}

// Serves both for a record's value and for a whole frame: three octets of content become 03 00 00
// 00 and then the three.
Bytes withLength(ByteView content) {
    auto octets = number(static_cast<uint32_t>(content.size()));
    Append(octets, content);
    return octets;
}

// The values may be temporaries, such as number(1), because they live until the end of the
// caller's full expression and are copied here.
Bytes encode(std::initializer_list<record> records) {
    Bytes octets;
    for (const auto& [type, value] : records) {
        AppendLittle(octets, static_cast<uint32_t>(type));
        Append(octets, withLength(value));
    }
    return octets;
}

// The complete records of a frame, up to the first that is cut short. They point into the frame.
std::vector<record> recordsOf(ByteView frame) {
    std::vector<record> records;
    for (Cursor in(frame); !in.AtEnd();) {
        const recordType type{in.Little<uint32_t>()};
        const auto value = in.Take(in.Little<uint32_t>());
        // A length beyond the end of the frame fails the cursor, so half a record is left out and
        // the ones before it still count.
        if (!in.Failed()) records.push_back({type, value});
    }
    return records;
}

// Tells the camera's clear version from an encrypted message by its exact form: 12 octets, made of
// type 1, length 4 and a value. The shortest answer that judge accepts has a record header of 8
// octets and a longer JSON text, so it can't be taken for this.
bool isVersionAnswer(ByteView frame) {
    const auto records = recordsOf(frame);
    return frame.size() == 3 * numberSize && !records.empty() &&
           records[0].type == recordType::Version && records[0].value.size() == numberSize;
}

Bytes commandOf(const BLEWiFi& wifi) {
    const auto data =
        json::Value::Object({{"s", wifi.SSID}, {"p", wifi.Password}, {"c", wifi.Country}});
    const auto command = json::Value::Object({{"cmd", setWiFiCommand}, {"id", 1}, {"data", data}});
    // Plain leaves characters such as & and < in a Wi-Fi name as they are, without escapes.
    const auto text = json::Encode(command, json::Compact, json::Markup::Plain);
    return encode({{recordType::Json, AsBytes(text)}});
}

// The code is optional so that judge can tell a missing one from 0. A missing result counts as 0,
// so {"code":0} alone means success.
struct outcome {
    std::optional<int64_t> code;
    int64_t result = 0;
};
void Describe(json::Fields& fields, outcome& data) {
    fields("code", data.code);
    fields("result", data.result);
}

struct answer {
    int64_t rep = 0;
    outcome data;
};
void Describe(json::Fields& fields, answer& said) {
    fields("rep", said.rep);
    fields("data", said.data);
}

// Good for one run, since the buffer and the key belong to a single conversation. It keeps
// references, so the context, the link and the Wi-Fi must outlive it.
class exchange {
public:
    exchange(const Context& context, const BLELink& link, const BLEWiFi& wifi)
        : context(context), link(link), wifi(wifi) {}

    Result<void> run(crypto::Random& random) {
        const auto ourKey = crypto::P256Key::Generate(random);
        const auto ourRandom = random.Octets(randomSize);

        // Both records go in one frame. With an MTU of 23 its content is 24 octets: 12 for the
        // version and 12 for the MTU.
        TRY(send(encode({{recordType::Version, number(protocolVersion)},
                         {recordType::Mtu, number(static_cast<uint32_t>(wifi.MTU))}})));
        trace(Format("sent version {}, MTU {}", protocolVersion, wifi.MTU));
        // Fills keyAndIV, which key() and iv() read below. It comes before our own key is sent, so
        // a camera key that isn't on the curve ends the exchange after one written frame.
        TRY(agreeOnKeys(ourKey, ourRandom));
        TRY(send(
            encode({{recordType::OurRandom, ourRandom}, {recordType::OurKey, ourKey.Public()}})));

        const auto command = commandOf(wifi);
        // The whole record is encrypted, with its type and length. Only the frame's length, which
        // send() puts in front, stays readable.
        TRY(const auto encrypted, crypto::EncryptCfb(key(), iv(), command));
        TRY(send(encrypted));
        trace(Format("sent the Wi-Fi ({} bytes, encrypted)", command.size()));
        return awaitAnswer();
    }

private:
    // Collects the nonce and the public key, whether they come in one frame or two and in whatever
    // order. Other records are skipped, and a repeated one replaces the earlier.
    Result<void> agreeOnKeys(const crypto::P256Key& ourKey, ByteView ourRandom) {
        // One limit for both values together; a new notification doesn't restart it.
        const Scope limited(context, wifi.HandshakeWait);
        std::optional<Bytes> nonce;
        std::optional<Bytes> cameraKey;
        while (!nonce || !cameraKey) {
            TRY(const auto frame, receive(limited, errNoHandshake));
            for (const auto& [type, value] : recordsOf(frame)) {
                trace(Format("handshake: TLV {}, {} bytes", static_cast<uint32_t>(type),
                             value.size()));
                // Copied because the records point into the frame, which is gone in the next round
                // of the loop.
                if (type == recordType::CameraNonce) nonce = Copy(value);
                if (type == recordType::CameraKey) cameraKey = Copy(value);
            }
        }
        const auto secret = ourKey.SharedSecret(*cameraKey);
        if (!secret) return Wrap("reolink: the camera's key", secret.error());

        // Unusually, the secret is the salt, and the values sent in the clear are the password.
        auto password = *std::move(nonce);
        // The order counts: first the camera's nonce, then our 64 octets. The other way round
        // would give a different key.
        Append(password, ourRandom);
        // Derives 32 octets in one go: the first 16 are the AES key and the other 16 the IV.
        keyAndIV =
            crypto::Pbkdf2Sha256(password, *secret, keyRounds, keySize + crypto::AesBlockSize);
        return {};
    }

    Result<void> awaitAnswer() {
        const Scope limited(context, wifi.ReplyWait);
        for (;;) {
            TRY(const auto frame, receive(limited, ErrNoReply));
            // Has to come before the decryption, which would turn these clear octets into noise.
            if (isVersionAnswer(frame)) {
                trace("version answer");
                continue;
            }
            // Decryption starts anew from the same key and IV for each frame, so a message that
            // was passed over doesn't disturb the next one.
            TRY(const auto plain, crypto::DecryptCfb(key(), iv(), frame));
            for (const auto& [type, value] : recordsOf(plain)) {
                if (type == recordType::Json) return judge(AsText(value));
            }
            trace(Format("a message of {} bytes that isn't the answer", frame.size()));
        }
    }

    // Success needs both numbers to be 0: code 0 with result 3 is a failure. Text that can't be
    // decoded, or has no code, is an error of its own, without the WiFiError that Problem looks
    // for.
    Result<void> judge(std::string_view text) const {
        const auto said = json::Decode<answer>(text, {.AnyCase = true});
        if (!said || !said->data.code) {
            return Error("reolink: the camera's Bluetooth answer didn't make sense");
        }
        const int64_t code = *said->data.code;
        const int64_t result = said->data.result;
        trace(Format("answer: rep {}, code {}, result {}", said->rep, code, result));
        if (code == 0 && result == 0) return {};
        return Error(Format("reolink: the camera couldn't join the Wi-Fi (code {}, result {})",
                            code, result),
                     std::make_shared<WiFiError>(code, result));
    }

    // Adds the outer length to clear and encrypted content alike. Writes run under the caller's
    // context, not under the handshake or reply limit.
    Result<void> send(ByteView frame) { return link.Write(context, withLength(frame)); }

    // Returns the next frame, however the notifications divide it. Fails with `silence` at the
    // timeout.
    Result<Bytes> receive(const Context& limited, const ErrorKind& silence) {
        for (;;) {
            Cursor in(received);
            const auto length = in.Little<uint32_t>();
            // Checked as soon as the length is there, so that a wrong one doesn't keep the loop
            // collecting. The octets 01 00 01 00 mean 65537 and fail at once.
            if (length > maxFrameSize) {
                return Error("reolink: the camera sent an oversized message over Bluetooth");
            }
            // Both copies are needed: the cursor points into `received`, which the next assignment
            // replaces. What is left over may be the start of the next frame and stays for the
            // next call, even if that comes from a later step.
            auto frame = Copy(in.Take(length));
            if (!in.Failed()) {
                received = Copy(in.Rest());
                return frame;
            }
            const auto more = link.Read(limited);
            // `silence` is reported only when this step's own limit ran out. If the caller's
            // context has ended too, the caller gets the read's error, so a cancelled run doesn't
            // look like a camera that took the Wi-Fi and kept quiet.
            if (!more) return limited.Ended() && !context.Ended() ? Error(silence) : more.error();
            Append(received, *more);
        }
    }

    // Both views need the 32 octets that agreeOnKeys stores, so call them only after it has
    // succeeded.
    ByteView key() const { return ByteView(keyAndIV).first(keySize); }
    ByteView iv() const { return ByteView(keyAndIV).subspan(keySize); }

    void trace(const std::string& line) const {
        if (wifi.Trace) wifi.Trace(line);
    }

    const Context& context;
    const BLELink& link;
    const BLEWiFi& wifi;
    Bytes received;  // not yet returned as a frame
    Bytes keyAndIV;
};

// The search for the camera.

constexpr std::string_view serviceUUID = "3d24bfff-0bcb-08bd-e5fc-0647025b2dce";
constexpr std::string_view characteristicUUID = "0000aaaa-0000-1000-8000-00805f9b34fb";

constexpr Duration scanTime = 20s;
constexpr Duration minScanForLoneCamera = 8s;  // gives a second camera time to be heard
constexpr Duration connectTimeout = 20s;
constexpr std::string_view namePrefix = "Reolink_";

// Works on its own copy, so the caller can still count all the devices. The names come over the
// air and are printed later, so each is reduced to one line.
std::vector<bluez::Device> waitingCameras(std::vector<bluez::Device> devices) {
    std::erase_if(devices, [](const auto& device) { return !device.Name.starts_with(namePrefix); });
    for (auto& camera : devices) camera.Name = OneLine(camera.Name);
    return devices;
}

// Without a UID, exactly one camera must be waiting; with two there is no telling which is meant,
// so neither is picked. With a UID the whole name must match.
std::optional<bluez::Device> pick(const std::vector<bluez::Device>& cameras, std::string_view uid) {
    if (uid.empty()) return cameras.size() == 1 ? std::optional(cameras.front()) : std::nullopt;
    const auto name = BLEName(uid);
    for (const auto& camera : cameras) {
        if (camera.Name == name) return camera;
    }
    return std::nullopt;
}

Result<bluez::Device> findCamera(const Context& context, bluez::Client& client,
                                 std::string_view uid) {
    const Scope limited(context, scanTime);
    const auto began = context.Time().Now().Mono;
    // With a UID the scan stops as soon as that camera is heard. Without one it goes on for more
    // than 8 s, and if two cameras stay in the list, up to the 20 s limit.
    const auto enough = [&](const std::vector<bluez::Device>& devices) {
        return (!uid.empty() || context.Time().Now().Mono - began > minScanForLoneCamera) &&
               pick(waitingCameras(devices), uid).has_value();
    };
    TRY(const auto devices, client.Scan(limited, enough));
    // The caller's own limit also ends the scan. Without this check a cancelled search could be
    // reported as a missing camera.
    if (context.Ended()) return context.Cause();

    const auto cameras = waitingCameras(devices);
    if (const auto camera = pick(cameras, uid)) return *camera;
    if (cameras.empty()) return ErrNoCamera;
    return Errorf(
        "reolink: {} Reolink cameras are waiting over Bluetooth ({}) and none is the one "
        "with this UID",
        cameras.size(), JoinTexts(cameras, ", ", &bluez::Device::Name));
}

}  // namespace

// The UID 95270000ABCDEFGH gives Reolink_d32nTppG9Jym4aTC. The digest depends on every character,
// so a small letter or a blank would give a name that no longer matches the camera's.
std::string BLEName(std::string_view uid) {
    return std::string(namePrefix) +
           EncodeBase64(crypto::Sha256(AsBytes(uid))).substr(0, nameDigestLength);
}

// An empty password passes, as for an open network.
Result<void> CheckBLEWiFi(const BLEWiFi& wifi) {
    if (wifi.SSID.empty() || wifi.SSID.size() > maxSSIDSize) {
        return Error("the Wi-Fi name needs 1 to 32 characters");
    }
    if (wifi.Password.size() > maxPasswordSize) {
        return Error("that Wi-Fi password is too long for the camera");
    }
    const auto isCapital = [](char c) { return c >= 'A' && c <= 'Z'; };
    if (wifi.Country.size() != 2 || !std::ranges::all_of(wifi.Country, isCapital)) {
        return Error("the country is two capital letters, such as US");
    }
    return {};
}

Result<void> SendWiFi(const Context& context, const BLELink& link, const BLEWiFi& wifi,
                      crypto::Random& random) {
    TRY(CheckBLEWiFi(wifi));
    return exchange(context, link, wifi).run(random);
}

Result<void> Send(const Context& context, std::string_view uid, const BLEWiFi& wifi) {
    TRY(const auto client, bluez::Client::Open(context));
    client->Trace = wifi.Trace;
    return SendOver(context, *client, uid, wifi);
}

Result<void> SendOver(const Context& context, bluez::Client& client, std::string_view uid,
                      BLEWiFi wifi) {
    TRY(const auto camera, findCamera(context, client, uid));
    if (wifi.Trace) {
        wifi.Trace(
            Format("camera {} ({}), signal {} dBm", camera.Name, camera.Address, camera.RSSI));
    }
    // The 20 s apply to connecting only; the steps after it run under the caller's context.
    TRY(const auto characteristic, client.Connect(Scope(context, connectTimeout), camera.Path,
                                                  serviceUUID, characteristicUUID));
    // Must come before the first write, or the camera's reply could arrive while nobody is
    // subscribed.
    TRY(characteristic->Notify(context));

    // Known only once connected. It replaces the default in this function's own copy of the Wi-Fi.
    wifi.MTU = characteristic->MTU();
    // The link borrows the characteristic, which stays alive until SendWiFi has returned.
    const BLELink link{
        .Read = std::bind_front(&bluez::Characteristic::Read, characteristic.get()),
        .Write = std::bind_front(&bluez::Characteristic::Write, characteristic.get()),
    };
    return SendWiFi(context, link, wifi);
}

Result<Heard> Scan(const Context& context, bluez::Client& client) {
    const Scope limited(context, scanTime);
    // The condition is never met, so the scan uses its full time.
    TRY(const auto devices, client.Scan(limited, [](const auto&) { return false; }));
    return Heard{waitingCameras(devices), devices.size()};
}

// Failures without a case here, such as a camera that doesn't start the handshake or several
// waiting at once, reach the last text, which quotes the error itself.
Error Problem(const Error& failure) {
    if (Is(failure, bluez::ErrNoBluetooth)) {
        return Error(
            "This computer has no Bluetooth the helper can use, so it can't send the Wi-Fi that "
            "way.");
    }
    if (Is(failure, bluez::ErrSwitchedOff)) {
        return Error(
            "Bluetooth is switched off on this computer. Switch it on and press Continue again.");
    }
    if (Is(failure, ErrNoCamera)) {
        return Error(
            "The helper can't hear the camera over Bluetooth. Switch it on and wait until it says "
            "it's ready to be set up, or hold its reset button until it speaks. Keep it within a "
            "few metres of this computer, close the Reolink app on any phone nearby, and press "
            "Continue again.");
    }
    if (As<WiFiError>(failure) != nullptr) {
        return Error(
            "The camera got the Wi-Fi over Bluetooth but couldn't join it. Check the Wi-Fi name "
            "and "
            "password, and that the camera is close enough to your router, then start again.");
    }
    if (Is(failure, ErrTimeout) || Is(failure, ErrCancelled)) {
        return Error(
            "That took too long. Keep the camera close to this computer and press Continue again.");
    }
    return Errorf("Sending the Wi-Fi over Bluetooth didn't work ({}). Press Continue to try again.",
                  failure);
}

// Trims and capitalises, so " de " gives DE; an unset variable or "deu" gives US. Only the length
// is checked here, and CheckBLEWiFi refuses two characters that aren't letters.
std::string Country() {
    const char* chosen = std::getenv("TARNWEL_COUNTRY");
    const auto country = UpperCase(Trim(chosen != nullptr ? chosen : ""));
    return country.size() == 2 ? country : "US";
}

}  // namespace tarnwel::reolink::bluetooth
