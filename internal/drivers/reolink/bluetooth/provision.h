#pragma once

#include <chrono>
#include <functional>
#include <string>
#include <string_view>

#include "base/bytes.h"
#include "base/context.h"
#include "base/log.h"
#include "base/result.h"
#include "platform/crypto/random.h"

// Sends the Wi-Fi to a new camera over Bluetooth: a key agreement, then one encrypted command. The
// protocol doesn't authenticate the camera.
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

inline constexpr std::string_view NamePrefix = "Reolink_";

// The Bluetooth name of a waiting camera. The UID must be in capitals and without blanks.
std::string BLEName(std::string_view uid);

// The error is a text for the user.
Result<void> CheckBLEWiFi(const BLEWiFi& wifi);

// Succeeds when the camera reports that it has joined.
Result<void> SendWiFi(const Context& context, const BLELink& link, const BLEWiFi& wifi,
                      crypto::Random& random = crypto::SystemRandom());

}  // namespace tarnwel::reolink::bluetooth
