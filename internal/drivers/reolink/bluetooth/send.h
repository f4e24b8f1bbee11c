#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "internal/drivers/reolink/bluetooth/provision.h"
#include "platform/bluez/client.h"

// Finds the camera that is waiting for its Wi-Fi, for the wizard and the command line. Everything
// runs on the caller's thread. UIDs are in capitals and without blanks.
namespace tarnwel::reolink::bluetooth {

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
