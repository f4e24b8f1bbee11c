#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/bluez/client.h"
#include "platform/crypto/random.h"

// Sends the Wi-Fi to a new camera over Bluetooth, for the wizard and the command line: a key
// agreement, then one encrypted command. The protocol doesn't authenticate the camera.
//
// Everything runs on the caller's thread. UIDs are in capitals and without blanks.
namespace tarnwel::reolink::bluetooth {

// The camera often joins the Wi-Fi anyway.
inline constexpr ErrorKind ErrNoReply{
    "reolink: the camera didn't answer over Bluetooth after taking the Wi-Fi"};

// The fields of the error when the camera couldn't join.
struct WiFiError : ErrorFields {
    WiFiError(int64_t code, int64_t result) : Code(code), Result(result) {}
    int64_t Code;
    int64_t Result;
};

struct BLEWiFi {
    std::string SSID;
    std::string Password;
    std::string Country;  // "US"; determines the channels
    int MTU = 23;         // of the link
    Duration HandshakeWait = std::chrono::seconds(15);
    Duration ReplyWait = std::chrono::seconds(40);
    Logf Trace;  // if set, logs each step
};

struct BLELink {
    std::function<Result<Bytes>(const Context&)> Read;  // the next notification
    std::function<Result<void>(const Context&, ByteView)> Write;
};

// The Bluetooth name of a waiting camera.
std::string BLEName(std::string_view uid);

// The error is a text for the user.
Result<void> CheckBLEWiFi(const BLEWiFi& wifi);

// Succeeds when the camera reports that it has joined.
Result<void> SendWiFi(const Context& context, const BLELink& link, const BLEWiFi& wifi,
                      crypto::Random& random = crypto::SystemRandom());

inline constexpr ErrorKind ErrNoCamera{"reolink: no camera waiting to be set up over Bluetooth"};

// Looks for the camera for up to 20 s, connects and runs SendWiFi, with the link's own MTU. With a
// UID, only the camera with that UID gets the Wi-Fi. Without one, a camera gets it if no other was
// heard for 8 s.
Result<void> Send(const Context& context, std::string_view uid, const BLEWiFi& wifi);
// The same with an open client.
Result<void> SendOver(const Context& context, bluez::Client& client, std::string_view uid,
                      BLEWiFi wifi);

struct Heard {
    std::vector<bluez::Device> Cameras;  // the waiting ones; their names are safe to print
    size_t Devices = 0;                  // of all kinds
};
// Listens for the whole 20 s and sends nothing.
Result<Heard> Scan(const Context& context, bluez::Client& client);

// The web page's advice after a failed Send. Don't call it for ErrNoReply, which users don't see as
// a failure.
Error Problem(const Error& failure);

// The country from TARNWEL_COUNTRY, or "US".
std::string Country();

}  // namespace tarnwel::reolink::bluetooth
