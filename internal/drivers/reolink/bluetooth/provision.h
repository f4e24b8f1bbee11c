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

// How a new camera takes its Wi-Fi over Bluetooth: a key agreement, then one encrypted command.
// Nothing in it proves who the other side is.
namespace tarnwel::reolink::bluetooth {

// The camera often joins all the same.
inline constexpr ErrorKind ErrNoReply{
    "reolink: the camera didn't answer over Bluetooth after taking the Wi-Fi"};

// The fields of the error of a camera that couldn't join.
struct WiFiError : ErrorFields {
    WiFiError(int64_t code, int64_t result) : Code(code), Result(result) {}
    int64_t Code;
    int64_t Result;
};

struct BLEWiFi {
    std::string SSID;
    std::string Password;
    std::string Country;  // "US"; it decides the channels
    int MTU = 23;         // of the link
    Duration HandshakeWait = std::chrono::seconds(15);
    Duration ReplyWait = std::chrono::seconds(40);
    Logf Trace;  // if set, hears of each step
};

struct BLELink {
    std::function<Result<Bytes>(const Context&)> Read;  // the next notification
    std::function<Result<void>(const Context&, ByteView)> Write;
};

inline constexpr std::string_view NamePrefix = "Reolink_";

// The name under which a camera waits. The UID must be in capitals and without blanks.
std::string BLEName(std::string_view uid);

// The error is for the user.
Result<void> CheckBLEWiFi(const BLEWiFi& wifi);

// Succeeds when the camera says that it has joined.
Result<void> SendWiFi(const Context& context, const BLELink& link, const BLEWiFi& wifi,
                      crypto::Random& random = crypto::SystemRandom());

}  // namespace tarnwel::reolink::bluetooth
